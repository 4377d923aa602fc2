import { Warning } from '#icon/Warning';
import type { WorkspaceBook, WorkspaceSnapshot } from '#shared/records/workspace';
import { Loading } from '../controls/loading';
import { ErrorNote } from '../controls/notes';
import { useBoardStore } from '../state/board-store';
import { samePathHere } from '../state/workspace-path';
import { StorylineCanvas } from './storyline-canvas';

interface BoardDrawerPanelProps {
  /** The board's active page is shown when there is none with this id. */
  activePageId?: string;
  snapshot: WorkspaceSnapshot | null;
  activeBook: WorkspaceBook | null;
  activeRelPath: string | null;
  isPopout?: boolean;
  isMaximized?: boolean;
}

/** The board of the current book, or why there is none to see. */
export function BoardDrawerPanel({ snapshot, activeBook: book, activePageId, ...place }: BoardDrawerPanelProps) {
  const { board, loadedBookRoot, loading, error } = useBoardStore();
  if (!snapshot || !book) return <p className="state">请先打开一部小说作品，即可独立加载本书图形化白板。</p>;

  const isLoaded = board !== null && samePathHere(loadedBookRoot, book.bookRoot);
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
  const pageWith = (wanted?: string) => board.pages.find(({ id }) => id === wanted);
  const page = pageWith(activePageId) ?? pageWith(board.activePageId) ?? board.pages[0];
  if (!page) return <p className="state">当前作品暂无故事线画布页</p>;

  const { activeRelPath, isPopout = false, isMaximized = false } = place;
  return (
    <div className="board-panel">
      <ErrorNote>{error}</ErrorNote>
      <StorylineCanvas page={page} activeRelPath={activeRelPath} isPopout={isPopout} isMaximized={isMaximized} />
    </div>
  );
}
