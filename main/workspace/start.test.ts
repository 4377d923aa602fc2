import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scriptedGround } from '../../tests/scripted-ground';
import { temporaryFolder } from '../../tests/temporary-folder';
import { createBookScans } from '../book/scans';
import { startWorkspace } from './start';

test('an imported book that is renamed in the tree of its folder stays on the shelf', async () => {
  const folder = temporaryFolder();
  const works = join(folder, '作品');
  mkdirSync(join(works, '甲/正文'), { recursive: true });
  const ground = scriptedGround(folder, () => runtime.getActiveRoot());
  const { runtime, stop } = startWorkspace(ground, createBookScans(join(folder, 'facts')), []);
  const ask = (operation: string, sent: unknown) => ground.host.request(ground.main, operation, sent);
  await ask('bookshelf:importLocalBook', join(works, '甲'));
  await ask('workspace:open', works);
  await ask('file:rename', { relPath: '甲', newName: '乙', workspaceRoot: works });
  expect(ground.settings.load().standaloneBookPaths).toEqual([join(works, '乙')]);
  await stop!();
});
