import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { type BigIntStats, constants } from 'node:fs';
import { chmod, copyFile, lstat, rename, rm } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import type { VerifiedAsset } from './check';
import { verifyFileIntegrity } from './integrity';

/** What ends this program in favour of the new one. */
export interface Handover {
  platform: string;
  env: NodeJS.ProcessEnv;
  /** Starts this executable as soon as the program has ended. */
  relaunchAs(executable: string): void;
  quit(): void;
}

/**
 * Hands over to the installer. It is checked once more here, because the windows were asked in between, and minutes may
 * have passed.
 */
export async function launchVerifiedInstaller(
  filePath: string,
  asset: VerifiedAsset,
  { platform, env, relaunchAs, quit }: Handover,
): Promise<void> {
  if (platform === 'win32') {
    await verifyFileIntegrity(filePath, asset.size, asset.sha512);
    const installer = spawn(filePath, ['/S', '--updated', '--force-run'], {
      detached: true,
      stdio: 'ignore',
      windowsHide: true,
    });
    await new Promise((resolve, reject) => installer.once('spawn', () => resolve(null)).once('error', reject));
    installer.unref();
  } else if (platform === 'linux') {
    relaunchAs(await replaceAppImage(filePath, asset, env.APPIMAGE));
  } else {
    throw new Error(`当前平台 (${platform}) 不支持应用内静默安装。`);
  }
  quit();
}

/** Puts the new version in the place of the running one. Until the last step the old file stays as it is. */
async function replaceAppImage(installer: string, asset: VerifiedAsset, target = ''): Promise<string> {
  if (!isAbsolute(target)) throw new Error('未检测到合法的 APPIMAGE 绝对路径，无法原子替换当前 AppImage。');
  const before = await lstat(target, { bigint: true });
  if (!before.isFile()) throw new Error('APPIMAGE 目标不是普通文件（拒绝覆盖符号链接或目录）。');
  const staged = join(dirname(target), `.${basename(target)}.${randomUUID()}.tmp`);
  try {
    await copyFile(installer, staged, constants.COPYFILE_EXCL);
    await chmod(staged, (Number(before.mode) & 0o777) | 0o100);
    await verifyFileIntegrity(staged, asset.size, asset.sha512);
    if (!isSameFile(before, await lstat(target, { bigint: true }))) {
      throw new Error('APPIMAGE 目标文件在安装期间发生变化，已中止替换。');
    }
    await rename(staged, target);
    return target;
  } catch (error) {
    await rm(staged, { force: true }).catch(() => {});
    throw error;
  }
}

const isSameFile = (a: BigIntStats, b: BigIntStats) => b.isFile() && a.dev === b.dev && a.ino === b.ino;
