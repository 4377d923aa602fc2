import { existsSync, lstatSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { BookRequest, WorkspaceMode } from '#shared/records/workspace';
import type { PopoutBinding } from '../../app';
import { attempt } from '../../attempt';
import { SandboxError } from '../../errors';
import type { Sender } from '../../ipc';
import { listWorkspaceBooks, resolveExistingDir } from '../modes';
import { assertExistingAncestorsInside } from './path-guards';
import { isSameOrInside, realPath, sameCanonicalPath, samePathString } from './paths';
import { assertValidWorkspaceRelParts, normalizeWorkspaceRelPath } from './rel-paths';
import { assertInBook } from './targets';

/** The book that a request is about. */
export interface ScopedBook {
  workspaceRoot: string;
  /** The workspace root in a single-book workspace. */
  bookRoot: string;
  /** "." in a single-book workspace. */
  bookId: string;
  mode: WorkspaceMode;
  /** The vault that holds the book, if one does. */
  vaultDir: string | null;
}

/** A path from the book's folder as windows know it: from the workspace. */
export const fromWorkspace = ({ vaultDir, bookId }: ScopedBook, bookRelPath: string) =>
  vaultDir ? `${bookId}/${bookRelPath}` : bookRelPath;

export type FileAccessMode = 'read' | 'write' | 'rename' | 'open-popout';

export interface FileAccess {
  workspaceRoot: string;
  /** The folder that the file must stay inside. */
  restrictToDir?: string;
}

/** What the window manager knows of the window that asks, by its page id. */
export interface SenderScopes {
  isMainWindowSender(pageId: number): boolean;
  getPopoutBinding(pageId: number): PopoutBinding | null;
  getWorkspaceRootForSender(pageId: number): string | null;
}

/**
 * Where the asking window may do something to a file: the main window anywhere in its workspace, a
 * document's window to that document alone, a board's window inside its book, and only reading.
 * `requestedWorkspaceRoot` is the workspace that the page believes open.
 */
export function resolveAuthorizedFileAccess(options: {
  relPath: string;
  mode?: FileAccessMode;
  requestedWorkspaceRoot?: string;
  isMainWindow: boolean;
  binding: PopoutBinding | null;
  requireActiveRoot(): string;
}): FileAccess {
  const { mode = 'read', requestedWorkspaceRoot, binding } = options;
  const relPath = normalizeWorkspaceRelPath(options.relPath);
  if (options.isMainWindow) {
    const workspaceRoot = options.requireActiveRoot();
    assertExpectedRoot(requestedWorkspaceRoot, workspaceRoot, '工作区已切换，请求已过期');
    return { workspaceRoot };
  }
  if (!binding) throw new SandboxError('FORBIDDEN_WINDOW', '未授权窗口禁止访问工作区文件');

  const workspaceRoot = assertStoredDirUnredirected(binding.workspaceRoot, '工作区根目录');
  if (requestedWorkspaceRoot?.trim() && !sameCanonicalPath(requestedWorkspaceRoot, workspaceRoot)) {
    throw new SandboxError('STALE_WORKSPACE', '工作区已切换，请求已过期');
  }
  const { bookRoot } = binding;
  if (!bookRoot) throw new SandboxError('FORBIDDEN_BOOK_SCOPE', '副窗口缺少有效作品绑定，已拒绝访问');
  const opens = mode === 'open-popout';
  let outside: string;
  if (binding.kind === 'file') {
    if (!opens && relPath !== binding.relPath) {
      throw new SandboxError('FORBIDDEN_PATH', '副窗口仅允许访问绑定的文件');
    }
    outside = opens ? '副窗口仅允许弹出其绑定作品内的文档' : '副窗口目标文件超出绑定作品边界';
  } else {
    if (mode === 'write' || mode === 'rename') {
      throw new SandboxError('FORBIDDEN_WINDOW', '白板副窗口禁止修改或重命名工作区文件');
    }
    outside = opens ? '白板副窗口仅允许弹出其绑定作品内的文档' : '白板副窗口仅允许读取其绑定作品内的文件';
  }
  assertRelPathInsideBook(workspaceRoot, bookRoot, relPath, outside);
  return { workspaceRoot, restrictToDir: bookRoot };
}

/**
 * Makes handlers of what is done with the book that a request names, once it is clear that the asking
 * window may see it.
 */
export const handlersOfBooks =
  (windows: SenderScopes) =>
  <Request extends BookRequest, Answer>(run: (book: ScopedBook, request: Request, sender: Sender) => Answer) =>
  (request: Request, sender: Sender): Answer =>
    run(resolveAuthorizedScopedBook(windows, sender.pageId, request), request, sender);

/** The book a window names, which for a pop-out must be its own. */
export function resolveAuthorizedScopedBook(windows: SenderScopes, pageId: number, payload?: BookRequest): ScopedBook {
  const boundBook = windows.getPopoutBinding(pageId)?.bookRoot;
  if (!boundBook && !windows.isMainWindowSender(pageId)) {
    throw new SandboxError('FORBIDDEN_BOOK_SCOPE', '未绑定作品的副窗口禁止访问作品数据');
  }
  if (boundBook) assertStoredDirUnredirected(boundBook, '作品根目录');
  const book = resolveScopedBook(() => windows.getWorkspaceRootForSender(pageId), payload);
  if (boundBook && !samePathString(book.bookRoot, boundBook)) {
    throw new SandboxError('FORBIDDEN_BOOK_SCOPE', '副窗口仅允许访问其绑定的作品数据');
  }
  return book;
}

/** A vault needs the id or the root of one of its books; a single-book workspace is the book. */
export function resolveScopedBook(getActiveRoot: () => string | null, payload: BookRequest = {}): ScopedBook {
  const activeRoot = getActiveRoot();
  if (!activeRoot) throw new SandboxError('NO_WORKSPACE_OPEN', '请先打开一个小说工作区文件夹');
  const workspaceRoot = resolveExistingDir(activeRoot, '工作区根目录');
  const { mode, books } = listWorkspaceBooks(workspaceRoot);
  const namedId = payload.bookId?.trim();
  const id = namedId === '.' ? '' : namedId;
  const root = payload.bookRoot?.trim() && resolveExistingDir(payload.bookRoot.trim(), '作品根目录');

  if (mode === 'single-book') {
    if (id) throw new SandboxError('BOOK_NOT_FOUND', `单书工作区不存在作品标识: ${id}`);
    if (root && !samePathString(root, workspaceRoot)) {
      throw new SandboxError('PATH_TRAVERSAL', '单书模式下作品目录必须为当前工作区根目录');
    }
    return { workspaceRoot, bookRoot: workspaceRoot, bookId: '.', mode, vaultDir: null };
  }
  const byId = books.find((book) => book.id === id);
  if (id && !byId) throw new SandboxError('BOOK_NOT_FOUND', `当前工作区不存在合法作品: ${id}`);
  const byRoot = root ? books.find((book) => samePathString(book.bookRoot, root)) : undefined;
  if (root && !byRoot) {
    throw new SandboxError('PATH_TRAVERSAL', '作品目录必须为当前书库中已注册的顶层作品目录');
  }
  if (byId && byRoot && byId !== byRoot) throw new SandboxError('PATH_TRAVERSAL', '传入的 bookId 与 bookRoot 不匹配');
  const book = byRoot ?? byId;
  if (!book) throw new SandboxError('NO_BOOK_SELECTED', '当前多书总书库尚未选择具体作品目录');
  return { workspaceRoot, bookRoot: book.bookRoot, bookId: book.id, mode, vaultDir: workspaceRoot };
}

/** Refuses a page that still believes another workspace open. A blank root means it doesn't say. */
export function assertExpectedRoot(expected: string | undefined, root: string, message: string): void {
  if (!expected?.trim()) return;
  if (!sameCanonicalPath(resolveExistingDir(expected.trim(), '工作区根目录'), root)) {
    throw new SandboxError('STALE_WORKSPACE', message);
  }
}

/** Answers the folder of a binding, as long as it is still the real folder it was. */
export function assertStoredDirUnredirected(storedDir: string, label = '目录'): string {
  const status = lstatSync(storedDir, { throwIfNoEntry: false });
  if (!status) throw new SandboxError('STALE_BINDING', `绑定的${label}已失效或不存在`);
  if (!status.isDirectory()) throw new SandboxError('SYMLINK_FORBIDDEN', `绑定的${label}已被重定向为符号链接或非目录`);
  if (!samePathString(realPath(storedDir), storedDir)) {
    throw new SandboxError('STALE_BINDING', `绑定的${label}路径身份已发生偏移`);
  }
  return storedDir;
}

/** The real path of a folder that no link leads to; none for anything else. */
export const verifyUnredirectedDir = (path: string): string | null =>
  attempt(() => realPath(assertStoredDirUnredirected(resolve(path)))) ?? null;

/** Answers the path in its normal form, as long as it and what it links to lie in the stored book. */
export function assertRelPathInsideBook(
  storedWorkspaceRoot: string,
  storedBookRoot: string,
  relPath: string,
  forbiddenMessage = '副窗口仅允许访问其绑定作品内的文件',
): string {
  const normalized = normalizeWorkspaceRelPath(relPath);
  const workspace = assertStoredDirUnredirected(storedWorkspaceRoot, '工作区根目录');
  const book = assertStoredDirUnredirected(storedBookRoot, '作品根目录');
  if (!isSameOrInside(workspace, book)) {
    throw new SandboxError('STALE_BINDING', '绑定的作品目录不在绑定工作区内');
  }
  assertInsideBook(workspace, book, normalized, forbiddenMessage);
  return normalized;
}

/** Both folders are real paths. `linkMessage` is for a file that links out of the book. */
export function assertInsideBook(
  workspaceRoot: string,
  bookRoot: string,
  relPath: string,
  message: string,
  linkMessage = message,
): void {
  const target = join(workspaceRoot, ...assertValidWorkspaceRelParts(relPath));
  assertInBook(bookRoot, target, message);
  assertExistingAncestorsInside(bookRoot, target);
  if (existsSync(target)) assertInBook(bookRoot, realPath(target), linkMessage);
}
