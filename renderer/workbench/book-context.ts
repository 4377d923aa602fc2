import { useEffect } from 'react';
import { useAssistantStore } from '../state/assistant-store';
import { useBoardStore } from '../state/board-store';
import { useCardStore } from '../state/card-store';
import { useEditorPrefsStore } from '../state/editor-prefs';
import { useForeshadowStore } from '../state/foreshadow-store';

type Text = string | null;

/** Has the stores of a single book follow the current one. */
export function useActiveBookContextSync(bookId: Text, bookRoot: Text, bookTitle: Text): void {
  useEffect(() => {
    const prefs = useEditorPrefsStore.getState();
    const board = useBoardStore.getState();
    const cards = useCardStore.getState();
    const foreshadows = useForeshadowStore.getState();
    const assistant = useAssistantStore.getState();
    if (!bookId || !bookRoot) {
      prefs.clearBookCaches();
      board.clearBoard();
      cards.clearCards();
      foreshadows.clearForeshadows();
      void assistant.syncBookScope({});
      return;
    }
    void prefs.loadBookContextData(bookId, bookRoot);
    void board.loadBoard(bookId, bookRoot);
    void cards.loadCards(bookId, bookRoot);
    void foreshadows.loadForeshadows(bookId, bookRoot);
    void assistant.syncBookScope({ bookId, bookRoot, bookTitle: bookTitle ?? undefined });
  }, [bookId, bookRoot, bookTitle]);
}
