import { existsSync } from 'node:fs';
import { canonicalizePath, listWorkspaceBooks } from '../files';
import type { AppSettingsStore } from '../settings';
import { listBookshelfBookRoots } from '../workspace';

/**
 * Runs once for each store, at the first start of a version that enables sources for each book: whatever was enabled
 * for all books is then enabled for every known book. When that fails, the next start tries again.
 */
export async function migrateGlobalScopes(
  settings: AppSettingsStore,
  done: 'kbMountsScopeMigrated' | 'kbConnectorsScopeMigrated',
  store: { spreadOverBooks(bookRoots: string[]): unknown },
): Promise<void> {
  const stored = settings.load();
  if (stored[done] ?? stored.kbBookScopeMigrated) return;
  try {
    const books = knownBookRoots(settings);
    // Without its settings the program knows no book, and would switch everything off.
    if (books.length > 0) await store.spreadOverBooks(books);
    const { kbMountsScopeMigrated, kbConnectorsScopeMigrated } = settings.update({ [done]: true });
    if (kbMountsScopeMigrated && kbConnectorsScopeMigrated) settings.update({ kbBookScopeMigrated: true });
  } catch (error) {
    console.error(`[Quilvane] ${done} failed:`, error);
  }
}

/** The books of the shelf and of the workspaces that were open lately. Books that are gone are skipped. */
function knownBookRoots(settings: AppSettingsStore): string[] {
  const { lastWorkspacePath, recentWorkspaces } = settings.load();
  const roots = new Set(listBookshelfBookRoots(settings).books.map(({ bookRoot }) => canonicalizePath(bookRoot)));
  for (const path of [lastWorkspacePath, ...recentWorkspaces.map((recent) => recent.path)]) {
    if (!path || !existsSync(path)) continue;
    try {
      for (const { bookRoot } of listWorkspaceBooks(canonicalizePath(path)).books)
        roots.add(canonicalizePath(bookRoot));
    } catch {}
  }
  return [...roots];
}
