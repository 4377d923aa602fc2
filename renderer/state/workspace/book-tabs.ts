/*
 * Opens, switches and closes books: the snapshot holds the one workspace that is loaded, while the
 * other books are just tabs. The actions settle unsaved text first and then call the transitions,
 * which load or close the workspace. If text is still unsaved, they pass the wanted action to the
 * prompt and stop. Since loading may be refused or overtaken, success is judged by the root in the
 * snapshot.
 */
import type { BookshelfEntry } from '#shared/records/bookshelf';
import { openWorkspaceTab } from '../dock-tabs';
import { samePathHere } from '../workspace-path';
import type { GetState, SetState } from './slice';
import type { WorkspaceTransitions } from './transitions';
import { findFirstChapterRelPath, resolveBookIdForRelPath } from './tree';
import type { BookTab, BookTabActions, UnsavedAction } from './types';

/**
 * These don't ask about unsaved text, except for what was typed while they were waiting. The dialog for unsaved text
 * calls them when the writer has decided.
 */
export interface BookTabTransitions {
  /**
   * True if the book is the open one when all is done, false if it was not loaded or another took
   * its place.
   */
  performOpenBookshelfBook(entry: BookshelfEntry): Promise<boolean>;
  performSwitchBookTab(bookRoot: string): Promise<boolean>;
  /** With `abandon`, unsaved text is thrown away: the folder of the book may already be gone. */
  performCloseBookTab(bookRoot: string, options?: { abandon: boolean }): Promise<void>;
  performCloseBookToHome(): Promise<void>;
}

export function createBookTabTransitions(
  set: SetState,
  get: GetState,
  workspace: WorkspaceTransitions,
): BookTabTransitions {
  async function open(tab: Partial<BookTab> & { bookRoot: string }, action: UnsavedAction): Promise<boolean> {
    // The callback gets the files that hold the opening up, and the prompt gets the action with
    // them.
    await workspace.openWorkspace(tab.bookRoot, (files) => get().openUnsavedPromptForAction(action, files));
    if (!isOpenBook(get, tab.bookRoot)) return false;
    await showBook(set, get, tab);
    set({ searchQuery: '', searchResults: [] });
    // Asks again, because `showBook` waits for a document and the workspace may change meanwhile.
    return isOpenBook(get, tab.bookRoot);
  }

  // A book without a tab passes only its root, so `showBook` takes the title from the workspace
  // name.
  const performSwitchBookTab = (bookRoot: string) =>
    open(
      { ...get().openBookTabs.find((tab) => samePathHere(tab.bookRoot, bookRoot)), bookRoot },
      {
        kind: 'switch-book-tab',
        bookRoot,
      },
    );

  async function performCloseBookToHome() {
    // If the workspace does not close, the tabs and the view stay as they are.
    if (!(await workspace.closeWorkspace())) return;
    set({ openBookTabs: [], viewMode: 'home' });
    void get().loadBookshelfCatalog();
  }

  return {
    performSwitchBookTab,
    performCloseBookToHome,

    performOpenBookshelfBook: (entry) => open(entryTab(entry), { kind: 'open-bookshelf-book', entry }),

    async performCloseBookTab(bookRoot, { abandon } = { abandon: false }) {
      const tabs = get().openBookTabs;
      const closed = tabs.findIndex((tab) => samePathHere(tab.bookRoot, bookRoot));
      const remaining = tabs.filter((_, index) => index !== closed);
      // A book that is not loaded has no open documents here, so only its tab goes.
      if (!isOpenBook(get, bookRoot)) return set({ openBookTabs: remaining });
      // Empties the buffers before the switch, so that it finds no unsaved text to ask about.
      if (abandon) set({ openFiles: {} });

      // Shows the book whose tab takes the place of the closed one. A book whose folder is gone is skipped.
      for (let candidates = remaining; candidates.length > 0; ) {
        // The right neighbour has moved to the index of the closed tab. Of A, B, C, closing B (1)
        // tries C, then A; closing C (2) finds nothing at 2 and takes the last, B.
        const next = (closed >= 0 ? candidates[closed] : undefined) ?? candidates.at(-1)!;
        // Storing the candidates removes the closed tab and also those that failed to open.
        if (await performSwitchBookTab(next.bookRoot)) return set({ openBookTabs: candidates });
        // An open prompt means the switch waits for the writer, not that the folder is gone, so no
        // other book is tried.
        if (get().unsavedModal) return;
        candidates = candidates.filter((tab) => tab !== next);
      }
      await performCloseBookToHome();
    },
  };
}

export function createBookTabActions(
  set: SetState,
  get: GetState,
  transitions: WorkspaceTransitions & BookTabTransitions,
): BookTabActions {
  // When true, the prompt is already open and the caller must stop.
  async function isStillUnsaved(action: UnsavedAction): Promise<boolean> {
    const files = await transitions.flushDirtyIfAutoSaveEnabled();
    if (files.length > 0) get().openUnsavedPromptForAction(action, files);
    return files.length > 0;
  }

  // Without `confirmUnsaved` nothing is asked, and unsaved text of the open book is thrown away.
  const closeBookTab: BookTabActions['closeBookTab'] = async (bookRoot, { confirmUnsaved = false } = {}) => {
    const mustAsk = confirmUnsaved && isOpenBook(get, bookRoot);
    if (mustAsk && (await isStillUnsaved({ kind: 'close-book-tab', bookRoot }))) return;
    await transitions.performCloseBookTab(bookRoot, { abandon: !confirmUnsaved });
  };

  return {
    closeBookTab,

    async openBookFromBookshelf(entry) {
      if (isOpenBook(get, entry.bookRoot)) {
        await showBook(set, get, entryTab(entry));
        return true;
      }
      if (await isStillUnsaved({ kind: 'open-bookshelf-book', entry })) return false;
      return transitions.performOpenBookshelfBook(entry);
    },

    async switchBookTab(bookRoot) {
      if (isOpenBook(get, bookRoot)) {
        set({ viewMode: 'workbench' });
        return true;
      }
      if (await isStillUnsaved({ kind: 'switch-book-tab', bookRoot })) return false;
      return transitions.performSwitchBookTab(bookRoot);
    },

    async closeActiveBookToHome(options) {
      const root = get().snapshot?.workspaceRoot;
      // Closing the tab shows a neighbouring book if one can be opened; home comes only after the
      // last.
      await (root ? closeBookTab(root, options) : transitions.performCloseBookToHome());
    },
  };
}

const entryTab = ({ bookRoot, title, coverColorIndex }: BookshelfEntry): BookTab => ({
  bookRoot,
  title,
  coverColorIndex,
});

const isOpenBook = (get: GetState, bookRoot: string) => samePathHere(bookRoot, get().snapshot?.workspaceRoot);

/** Adds or updates the tab of the book that is open now, and shows the book with one of its documents. */
async function showBook(set: SetState, get: GetState, tab: Partial<BookTab> & { bookRoot: string }): Promise<void> {
  const { snapshot, openBookTabs } = get();
  if (!snapshot) return;
  const title = tab.title || snapshot.workspaceName;
  const known = openBookTabs.findIndex((other) => samePathHere(other.bookRoot, tab.bookRoot));
  // A snapshot that lists no books uses '.' as the id.
  const bookId = snapshot.books[0]?.id ?? '.';
  set({
    openBookTabs:
      known < 0
        ? [...openBookTabs, { ...tab, title }]
        : openBookTabs.with(known, { ...openBookTabs[known], ...tab, title }),
    activeBookId: bookId,
    viewMode: 'workbench',
  });

  // Reads the open files anew at each call, but keeps to the snapshot taken at the start.
  const isOfBook = (relPath: string | null) =>
    relPath !== null && relPath in get().openFiles && resolveBookIdForRelPath(snapshot, relPath) === bookId;
  // Keeps the active document if it belongs to the book; otherwise another open one is preferred
  // to the first chapter.
  if (isOfBook(get().activeRelPath)) return;
  const relPath = Object.keys(get().openFiles).find(isOfBook) ?? findFirstChapterRelPath(snapshot, bookId);
  if (relPath) await openWorkspaceTab(relPath);
}
