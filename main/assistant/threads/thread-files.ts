import { lstatSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { SandboxError } from '../../errors';
import { isStrictlyInside, realPath } from '../../files';

const THREAD_ID = /^[a-z\d][\w-]{0,79}$/i;

export const isSafeThreadId = (id: unknown): id is string => typeof id === 'string' && THREAD_ID.test(id);

export function assertSafeThreadId(id: unknown): asserts id is string {
  if (!isSafeThreadId(id)) throw new SandboxError('INVALID_THREAD_ID', `对话线程 ID 不合法: ${id ?? ''}`);
}

/**
 * The path of a thread's file. Agents work in the session folder, so a link that one of them has put there must not
 * lead the thread elsewhere.
 */
export function resolveStrictThreadFilePath(sessionDir: string, threadsDir: string, id: string): string {
  assertSafeThreadId(id);
  const refuse = (reason: string) => new SandboxError('PATH_TRAVERSAL', reason);
  const found = (path: string) => lstatSync(path, { throwIfNoEntry: false });
  if (found(sessionDir)?.isSymbolicLink()) throw refuse('会话目录不允许为符号链接');
  if (found(threadsDir)?.isDirectory() === false) throw refuse('线程目录不允许为符号链接或非目录');
  mkdirSync(threadsDir, { recursive: true });
  const realThreadsDir = realPath(threadsDir);
  if (!isStrictlyInside(realPath(sessionDir), realThreadsDir)) throw refuse('线程目录越出所属会话边界');
  const file = join(realThreadsDir, `${id}.json`);
  if (found(file)?.isSymbolicLink()) throw refuse(`线程文件不允许为符号链接: ${id}`);
  return file;
}
