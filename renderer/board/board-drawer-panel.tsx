import { Warning } from '#icon/Warning';
import { Loading } from '../controls/loading';
import { ErrorNote } from '../controls/notes';
import { pageInView, useBoardStore } from '../state/board-store';
import { samePathHere } from '../state/workspace-path';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { StorylineCanvas } from './storyline-canvas';

/** The board of the current book, or why there is none to see. */
export function BoardDrawerPanel() {
  const book = useWorkspaceStore(activeBook);
  const { board, bookRoot, loading, error, popoutPageId } = useBoardStore();
  if (!book) return <p className="state">请先打开一部小说作品，即可独立加载本书图形化白板。</p>;

  const isLoaded = board !== null && samePathHere(bookRoot, book.bookRoot);
  if (loading || (!isLoaded && !error)) return <Loading>{`正在读取《${book.title}》的白板…`}</Loading>;
  if (!isLoaded) {
    return (
      <div className="state" role="alert">
        <Warning className="icon" />
        {error || '未能加载当前作品的白板数据'}
        <div>
          <button
            type="button"
            className="button"
            onClick={() => void useBoardStore.getState().loadBoard(book.id, book.bookRoot)}
          >
            重试
          </button>
        </div>
      </div>
    );
  }
  const page = pageInView({ board, popoutPageId });
  if (!page) return <p className="state">当前作品暂无故事线画布页</p>;
  return (
    <div className="board-panel">
      <ErrorNote>{error}</ErrorNote>
      <StorylineCanvas page={page} />
    </div>
  );
}
