import { GLOBAL_BOOK_KEY } from '#shared/records/assistant';
import { SandboxError } from '../errors';
import { assertStoredDirUnredirected, isSameOrInside, resolveExistingDir, samePathString } from '../files';
import type { AppSettingsStore } from '../settings';
import type { SenderScopes } from '../windows';
import { assertRegisteredBookshelfBook } from '../workspace';
import type { Source } from './book-scopes';

const BOOK = '作品根目录';

/** What a window may see of the sources, and ask about them. */
export function createKbSenderAuth(windows: SenderScopes, settings: AppSettingsStore) {
  return {
    /** What was chosen for other books is no business of a pop-out. */
    shownTo: <Shown extends Pick<Source, 'bookScopes'>>(pageId: number, sources: Shown[]): Shown[] =>
      windows.isMainWindowSender(pageId) ? sources : sources.map((source) => ({ ...source, bookScopes: {} })),

    /** The book that a window asks about. Null means no book. Throws when it may not ask. */
    resolveBookForSender(pageId: number, rawBookKey: unknown): string | null {
      const isMain = windows.isMainWindowSender(pageId);
      const bound = isMain ? null : windows.getPopoutBinding(pageId)?.bookRoot;
      if (!isMain && !bound) throw new SandboxError('FORBIDDEN_BOOK_SCOPE', '未绑定作品的副窗口禁止访问知识库作用域');
      const boundBook = bound ? assertStoredDirUnredirected(bound, BOOK) : null;
      const bookKey = typeof rawBookKey === 'string' ? rawBookKey.trim() : '';
      if (!bookKey || bookKey === GLOBAL_BOOK_KEY) return boundBook;
      if (bookKey.includes('\0')) throw new SandboxError('INVALID_ARGUMENT', '作品路径无效');
      if (boundBook) {
        if (samePathString(resolveExistingDir(bookKey, BOOK), boundBook)) return boundBook;
        throw new SandboxError('PATH_TRAVERSAL', '副窗口仅允许访问所属作品的知识库');
      }
      const workspace = windows.getWorkspaceRootForSender(pageId);
      if (workspace) {
        const root = resolveExistingDir(workspace, '工作区根目录');
        const book = resolveExistingDir(bookKey, BOOK);
        if (isSameOrInside(root, book)) return book;
      }
      return assertRegisteredBookshelfBook(settings, bookKey);
    },
  };
}

export type KbSenderAuth = ReturnType<typeof createKbSenderAuth>;
