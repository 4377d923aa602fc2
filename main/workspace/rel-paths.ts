import { isAbsolute } from 'node:path';
import { SandboxError } from '../errors';
import { assertSafePathInput } from './path-guards';

/** Folders of other programs and of this one, which are neither listed nor reached as documents. */
export const FORBIDDEN_SYSTEM_SEGMENTS: readonly string[] = [
  '.git',
  '.obsidian',
  '.trash',
  '.quilvane',
  'node_modules',
];

/** The segments of a path from the workspace root, as windows name their documents; hidden places are refused. */
export function assertValidWorkspaceRelParts(relPath: unknown): string[] {
  assertSafePathInput(relPath, '工作区文件');
  if (isAbsolute(relPath) || /^([/\\]|[a-z]:)/i.test(relPath)) {
    throw new SandboxError('INVALID_PATH', '工作区路径必须为相对路径');
  }
  const parts = relPath.split(/[/\\]+/).filter(Boolean);
  if (parts.length === 0 || parts.includes('.')) {
    throw new SandboxError('PATH_TRAVERSAL', '工作区路径包含非法跳转');
  }
  if (parts.some((part) => part.startsWith('.') || FORBIDDEN_SYSTEM_SEGMENTS.includes(part))) {
    throw new SandboxError('FORBIDDEN_PATH', '禁止访问隐藏目录或系统目录');
  }
  return parts;
}

/** The one form of such a path, with "/" between its segments. */
export const normalizeWorkspaceRelPath = (relPath: unknown): string => assertValidWorkspaceRelParts(relPath).join('/');
