import { useEffect } from 'react';
import type { NovelApi } from '#shared/bridge';
import type { CloseCheckRequest } from '#shared/records/window';
import type { WorkspaceChangeEvent } from '#shared/records/workspace';
import { useAssistantStore } from '../state/assistant-store';
import { useBoardStore } from '../state/board-store';
import { answered } from '../state/bridge';
import { useCardStore } from '../state/card-store';
import { useForeshadowStore } from '../state/foreshadow-store';
import { openWorkspaceTab } from '../state/tab-bridge';
import { activeBook, buildUnsavedFilesList, useWorkspaceStore } from '../state/workspace-store';
import { useUpdaterStore } from '../updater/updater-store';

/** Starts the stores of the main window and connects it to what the back end tells and asks unasked. */
export function useWorkbenchIpcSubscriptions(): void {
  useEffect(() => {
    const store = useWorkspaceStore.getState();
    void store.init();
    const subscriptions = [
      useAssistantStore.getState().initSubscription(),
      useBoardStore.getState().initBoardSubscription(),
      useCardStore.getState().initCardsSubscription(),
      useForeshadowStore.getState().initSubscription(),
      useUpdaterStore.getState().initSubscription(),
    ];
    const api = globalThis.novelApi;
    if (api) {
      subscriptions.push(
        api.onWorkspaceChanged(followWorkspace),
        api.onThemeChanged(store.applyThemeLocal),
        api.onOpenFileInMain((relPath) => {
          store.returnToActiveBook();
          void openWorkspaceTab(relPath);
        }),
        api.onWindowCloseCheck((request) => void answerCloseCheck(api, request)),
        api.onQuitCancelled(() => store.setQuittingLocked(false)),
      );
    }
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, []);
}

function followWorkspace(events: WorkspaceChangeEvent[]): void {
  const state = useWorkspaceStore.getState();
  void state.handleWorkspaceChanged(events);
  const book = activeBook(state);
  if (!book) return;
  const paths = events.map(({ relPath }) => relPath.replaceAll('\\', '/').toLowerCase());

  const { board, loadOutlinePresetData } = useBoardStore.getState();
  const isBoardInUse = state.bottomDrawerOpen || board;
  if (isBoardInUse && paths.some((path) => path.endsWith('.md') && !path.includes('/.quilvane/'))) {
    void loadOutlinePresetData(book.id, book.bookRoot);
  }
  if (paths.some((path) => path.endsWith('.quilvane/cards.json'))) {
    void useCardStore.getState().loadCards(book.id, book.bookRoot);
  }
}

/** May this window close? The back end is told at once that somebody answers, and gets the answer when it is known. */
async function answerCloseCheck({ window }: NovelApi, { requestId, reason }: CloseCheckRequest): Promise<void> {
  void answered(window.ackCloseCheck({ requestId }));
  const store = useWorkspaceStore.getState();
  if (store.unsavedModal) return void answered(window.confirmClose({ requestId, allow: false }));
  if (askAboutUnsavedText()) return;

  if (reason === 'quit') store.setQuittingLocked(true);
  await store.saveWorkspaceSessionNow();
  // The writer may have gone on typing until here.
  if (askAboutUnsavedText()) return store.setQuittingLocked(false);
  await answered(window.confirmClose({ requestId, allow: true }));

  function askAboutUnsavedText(): boolean {
    const files = buildUnsavedFilesList(useWorkspaceStore.getState());
    if (files.length > 0) store.openUnsavedPromptForAction({ kind: 'close-window', reason, requestId }, files);
    return files.length > 0;
  }
}
