/*
 * Decides what stands in the board panel: a hint, a loading note, an error with a retry button, or
 * the canvas. It joins three stores, for the book, its board and the cards, and checks them in
 * that order, since each step relies on the one before.
 */
import { Warning } from '#icon/Warning';
import { Loading } from '../controls/loading';
import { ErrorNote } from '../controls/notes';
import { pageInView, useBoardStore } from '../state/board-store';
import { useCardStore } from '../state/card-store';
import { samePathHere } from '../state/workspace-path';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { StorylineCanvas } from './storyline-canvas';

/** The board of the current book, or why there is none to see. */
export function BoardDrawerPanel() {
  // All hooks stand above the first return, as React needs the same calls at each render.
  const book = useWorkspaceStore(activeBook);
  const { board, bookRoot, loading, error, popoutPageId } = useBoardStore();
  // Reading again while cards are there does not count, so the canvas stays in view.
  const isReadingCards = useCardStore(({ cards, loading }) => loading && cards.length === 0);
  const cardsError = useCardStore(({ cards, error }) => (cards.length === 0 ? error : null));
  if (!book) return <p className="state">请先打开一部小说作品，即可独立加载本书图形化白板。</p>;

  // The store may still hold the board of the book that was open before.
  const isLoaded = board !== null && samePathHere(bookRoot, book.bookRoot);
  if (loading || (!isLoaded && !error)) return <Loading>{`正在读取《${book.title}》的白板…`}</Loading>;
  if (!isLoaded) {
    const reread = () => useBoardStore.getState().loadBoard(book.id, book.bookRoot);
    return <Unread error={error || '未能加载当前作品的白板数据'} onReread={reread} />;
  }
  // A loaded board can still have no page to show.
  const page = pageInView({ board, popoutPageId });
  if (!page) return <p className="state">当前作品暂无故事线画布页</p>;
  // Without the card box, every card on the page would look deleted.
  const hasCards = page.placements.length > 0;
  if (hasCards && isReadingCards) return <Loading>{`正在读取《${book.title}》的白板…`}</Loading>;
  if (hasCards && cardsError) {
    const reread = () => useCardStore.getState().loadCards(book.id, book.bookRoot);
    return <Unread error={cardsError} onReread={reread} />;
  }
  // An error beside a loaded board is shown above the canvas instead of replacing it.
  return (
    <div className="board-panel">
      <ErrorNote>{error}</ErrorNote>
      <StorylineCanvas page={page} />
    </div>
  );
}

const Unread = ({ error, onReread }: { error: string; onReread: () => Promise<void> }) => (
  <div className="state" role="alert">
    <Warning className="icon" />
    {error}
    <div>
      <button type="button" className="button" onClick={() => void onReread()}>
        重试
      </button>
    </div>
  </div>
);
