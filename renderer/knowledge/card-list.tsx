/*
 * Turns the props into one of three views and holds no state of its own. With no mount in use it
 * invites the writer to add one, with nothing to list it gives a status line, and otherwise it
 * draws a card for each item. The buttons on a card hand the whole item back to the caller, which
 * reads, copies or quotes it and passes the outcome down again through `copiedId`.
 */
import { Books } from '#icon/Books';
import { Check } from '#icon/Check';
import { DocKindTag } from './doc-kind';
import type { KbListItem } from './list-items';

interface SidebarKbCardListProps {
  activeMountCount: number;
  /** Also counts those that this book does not use. */
  totalPoolMountCount: number;
  /**
   * Seen only while the list is empty: cards that are already there stay, without a spinner.
   */
  loading: boolean;
  query: string;
  /**
   * Takes the place of the general texts for an empty list, but gives way to `loading`.
   */
  searchMessage: string | null;
  items: readonly KbListItem[];
  /**
   * The item whose copy button shows the tick, or null for none.
   */
  copiedId: string | null;
  onPickMount(): void;
  onOpenMountPool(): void;
  onOpenReader(item: KbListItem): void;
  onCopyItem(item: KbListItem): void;
  onQuoteItem(item: KbListItem): void;
}

/** The documents or the passages of the shelf, or why there are none. */
export function SidebarKbCardList({ items, copiedId, ...props }: SidebarKbCardListProps) {
  // Comes before the look at `items`, so that without a mount the invitation appears even during
  // loading.
  if (props.activeMountCount === 0) return <NoShelf {...props} />;
  if (items.length === 0) {
    return (
      <p className="state" role="status">
        {props.loading && <i className="spinner" />}
        {props.loading
          ? '正在检索参考书架…'
          : props.searchMessage || (props.query.trim() ? '未找到匹配的资料' : '当前筛选条件下暂无资料')}
      </p>
    );
  }
  return (
    <ul>
      {items.map((item) => {
        const path = `${item.mountName}/${item.relPath}`;
        return (
          <li key={item.id} className="source-card">
            <header>
              <b className="cut" title={item.title}>
                {item.title}
              </b>
              <DocKindTag kind={item.docKind} />
            </header>
            <p className="source-path cut" title={path}>
              {path}
              {item.chapterTitle && ` · ${item.chapterTitle}`}
            </p>
            {item.snippet && <p className="source-text">{item.snippet}</p>}
            <footer>
              <button type="button" className="tool" onClick={() => props.onOpenReader(item)}>
                打开精读
              </button>
              <button
                type="button"
                className={`tool ${copiedId === item.id ? 'is-done' : ''}`}
                data-for-text
                onClick={() => props.onCopyItem(item)}
              >
                {copiedId === item.id && <Check className="icon" weight="bold" />}
                {copiedId === item.id ? '已复制' : '复制摘录'}
              </button>
              <button type="button" className="tool" onClick={() => props.onQuoteItem(item)}>
                引用到助手
              </button>
            </footer>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * The second button needs something to choose from: with three mounts in the pool and none in use
 * it ends in "(3)", with an empty pool it is left out.
 */
function NoShelf({
  totalPoolMountCount,
  onPickMount,
  onOpenMountPool,
}: Omit<SidebarKbCardListProps, 'items' | 'copiedId'>) {
  return (
    <div className="state">
      <Books className="icon" />
      <b>尚未启用参考书架</b>
      <p>
        拖入或挂载本地参考书、写作技巧或设定资料文件夹（支持 .md / .txt / .epub / .docx / .canvas），绝不改动原文件夹。
      </p>
      <div>
        <button type="button" className="button is-primary" onClick={onPickMount}>
          挂载本地参考书/资料文件夹
        </button>
        {totalPoolMountCount > 0 && (
          <button type="button" className="button is-quiet" onClick={onOpenMountPool}>
            从已有资源池勾选 ({totalPoolMountCount})
          </button>
        )}
      </div>
    </div>
  );
}
