import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../temporary-folder';
import { Program } from './harness';

const BUILT = 'dist/updates-journey';
const VERSION = '2.0.0';
const FILE = `Quilvane-${VERSION}.AppImage`;

test('a new version is found, downloaded and started in the place of the old one', async () => {
  const entry = resolve(import.meta.dirname, 'updates-entry.ts');
  const build = `import('./scripts/build.mjs').then((build) => build.buildBackEnd({ main: process.argv[1] }, '${BUILT}'))`;
  execFileSync(process.execPath, ['-e', build, entry]);

  const home = temporaryFolder();
  const userData = join(home, 'config/Quilvane');
  const newVersion = `#!/bin/sh\necho started > '${join(home, 'handed-over')}'\n`;
  const asset = {
    file: FILE,
    size: Buffer.byteLength(newVersion),
    sha512: createHash('sha512').update(newVersion).digest('base64'),
  };
  const releaseNotes = '# 更新\n- 时间机器可以只恢复选中的段落。';
  const release = { version: VERSION, releaseNotes, assets: { 'linux-x64-appimage': asset } };
  mkdirSync(userData, { recursive: true });
  const recorded = { 'release-meta.json': JSON.stringify(release), [FILE]: newVersion };
  writeFileSync(join(userData, 'network.json'), JSON.stringify(recorded));
  const running = join(home, 'Quilvane.AppImage');
  writeFileSync(running, '#!/bin/sh\nexit 1\n', { mode: 0o755 });

  const program = Program.start({
    home,
    main: resolve(BUILT, 'main.js'),
    settings: { autoCheckUpdates: true },
    env: { APPIMAGE: running },
  });
  onTestFinished(() => program.stop());
  const page = await program.mainPage();
  const notice = page.getByRole('region', { name: '软件更新提示' });
  await notice.getByText('时间机器可以只恢复选中的段落。').waitFor();
  await notice.getByRole('button', { name: '查看详情' }).click();
  const dialog = page.getByRole('dialog', { name: '创作设置中心' });
  await dialog.getByText(`更新日志 v${VERSION}`).waitFor();
  await page.keyboard.press('Escape');
  await notice.getByRole('button', { name: '立即更新' }).click();
  await notice.getByRole('button', { name: '保存并立即重启更新' }).click();
  await expect.poll(() => existsSync(join(home, 'handed-over')), { timeout: 20_000 }).toBe(true);
});
