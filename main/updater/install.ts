import { spawn } from 'node:child_process';
import { createHash, randomUUID, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { type BigIntStats, constants, createReadStream } from 'node:fs';
import { chmod, copyFile, lstat, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import type { Installer, Machine } from './releases';

/** What ends this program in favour of the new one. */
export interface Handover {
  /** Asks every window whether the program may end. */
  prepareForInstallQuit(): Promise<boolean>;
  /** Starts this executable as soon as the program has ended. */
  relaunchAs(executable: string): void;
  quit(): void;
}

/** Hands over to the installer, when every window agrees. */
export async function runInstaller(
  path: string,
  installer: Installer,
  { platform, env }: Machine,
  { prepareForInstallQuit, relaunchAs, quit }: Handover,
): Promise<boolean> {
  await assertUnchanged(path, installer);
  if (!(await prepareForInstallQuit())) return false;
  if (platform === 'win32') {
    // The windows may have taken minutes to answer.
    await assertUnchanged(path, installer);
    const started = spawn(path, ['/S', '--updated', '--force-run'], {
      detached: true,
      stdio: 'ignore',
      windowsHide: true,
    });
    await once(started, 'spawn');
    started.unref();
  } else relaunchAs(await replaceAppImage(path, installer, env.APPIMAGE));
  quit();
  return true;
}

/** Puts the new version in the place of the running one. Until the last step the old file stays as it is. */
async function replaceAppImage(path: string, installer: Installer, target = ''): Promise<string> {
  if (!isAbsolute(target)) throw new Error('未检测到合法的 APPIMAGE 绝对路径，无法原子替换当前 AppImage。');
  const before = await lstat(target, { bigint: true });
  if (!before.isFile()) throw new Error('APPIMAGE 目标不是普通文件（拒绝覆盖符号链接或目录）。');
  const staged = join(dirname(target), `.${basename(target)}.${randomUUID()}.tmp`);
  try {
    await copyFile(path, staged, constants.COPYFILE_EXCL);
    await chmod(staged, (Number(before.mode) & 0o777) | 0o100);
    await assertUnchanged(staged, installer);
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

/** Throws unless the file is the one that the authoritative source described. */
async function assertUnchanged(path: string, { size, sha512 }: Installer): Promise<void> {
  const found = await stat(path);
  if (found.size !== size) throw new Error(`安装包体积不匹配（期望 ${size} 字节，实际 ${found.size} 字节）。`);
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  if (!timingSafeEqual(hash.digest(), Buffer.from(sha512, 'base64'))) {
    throw new Error('安装包 SHA-512 校验不匹配，文件可能已被损坏或篡改。');
  }
}
