import './left-sidebar.css';
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react';
import { ArrowsClockwise } from '#icon/ArrowsClockwise';
import { ArrowsInLineVertical } from '#icon/ArrowsInLineVertical';
import { CaretLeft } from '#icon/CaretLeft';
import { CrosshairSimple } from '#icon/CrosshairSimple';
import { MagnifyingGlass } from '#icon/MagnifyingGlass';
import { X } from '#icon/X';
import { useWorkspaceStore } from '../state/workspace-store';
import { useSidebarResize } from './sidebar-resize';
import { type FilesTreeHandle, SidebarFilesTree, SidebarSearchPanel } from './slots';

interface LeftSidebarProps {
  shown: boolean;
  /** Over the centre instead of beside it. */
  floating: boolean;
  searchInput: RefObject<HTMLInputElement | null>;
  onCollapse: () => void;
}

/** The book's documents, or what a search finds in them. Hidden, it stays mounted and keeps the tree's open folders. */
export function LeftSidebar({ shown, floating, searchInput, onCollapse }: LeftSidebarProps) {
  const width = useWorkspaceStore((state) => state.leftSidebarWidth);
  const isSearching = useWorkspaceStore((state) => state.searchQuery.trim() !== '');
  const hasDocument = useWorkspaceStore((state) => state.activeRelPath !== null);
  const { setLeftSidebarWidth, refreshWorkspace } = useWorkspaceStore.getState();
  const { isResizing, handlePointerDown, handleKeyDown } = useSidebarResize({
    side: 'left',
    width,
    setWidth: setLeftSidebarWidth,
    onAutoCollapse: onCollapse,
  });
  const { tree, reveal, collapse } = useTreeActions();

  return (
    <aside
      className={`sidebar ${floating ? 'is-floating' : ''} ${isResizing ? 'is-resizing' : ''}`}
      aria-label="左侧作品目录与全书搜索"
      inert={!shown}
      style={{ width: shown ? width : 0 }}
    >
      <div className="sidebar-body" style={{ width }}>
        <div className="sidebar-head">
          <SearchField input={searchInput} />
          <button
            type="button"
            className="tool"
            title="定位当前文档"
            aria-label="定位当前文档"
            disabled={!hasDocument}
            onClick={reveal}
          >
            <CrosshairSimple className="icon" />
          </button>
          <button type="button" className="tool" title="一键全部折叠" aria-label="一键全部折叠" onClick={collapse}>
            <ArrowsInLineVertical className="icon" />
          </button>
          <button
            type="button"
            className="tool"
            title="刷新本书目录"
            aria-label="刷新本书目录"
            onClick={() => void refreshWorkspace()}
          >
            <ArrowsClockwise className="icon" />
          </button>
        </div>
        {isSearching && <SidebarSearchPanel hideHeaderInput />}
        {/* After a search, the tree is as it was left. */}
        <div style={{ display: isSearching ? 'none' : 'contents' }}>
          <SidebarFilesTree ref={tree} />
        </div>
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a rule that can be moved. */}
      <div
        role="separator"
        className="sash"
        tabIndex={0}
        title="左右拖拽调节左侧栏宽度"
        aria-orientation="vertical"
        aria-valuenow={width}
        onPointerDown={handlePointerDown}
        onKeyDown={handleKeyDown}
      />
      <button
        type="button"
        className="sash-button"
        title="收起左侧目录栏"
        aria-label="收起左侧目录栏"
        onClick={onCollapse}
      >
        <CaretLeft className="icon" weight="bold" />
      </button>
    </aside>
  );
}

function SearchField({ input }: { input: RefObject<HTMLInputElement | null> }) {
  const query = useWorkspaceStore((state) => state.searchQuery);
  const clearOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !query || event.nativeEvent.isComposing) return;
    event.preventDefault();
    search('');
  };
  return (
    <label className="search">
      <MagnifyingGlass className="icon" />
      <input
        ref={input}
        value={query}
        placeholder="搜索本书…"
        aria-label="搜索本书章节、大纲、人物与设定"
        onChange={(event) => search(event.target.value)}
        onKeyDown={clearOnEscape}
      />
      {query && (
        <button
          type="button"
          className="tab-close is-shown"
          title="清空本书搜索"
          aria-label="清空本书搜索"
          onClick={() => search('')}
        >
          <X className="icon" weight="bold" />
        </button>
      )}
    </label>
  );
}

function search(text: string): void {
  const { setSearchQuery, setSidebarTab } = useWorkspaceStore.getState();
  setSearchQuery(text);
  setSidebarTab(text.trim() ? 'search' : 'files');
}

/** While a search shows, the tree is hidden: what is asked of it then ends the search and waits for the tree. */
function useTreeActions() {
  const tree = useRef<FilesTreeHandle>(null);
  const pending = useRef<keyof FilesTreeHandle | null>(null);
  const query = useWorkspaceStore((state) => state.searchQuery);

  useEffect(() => {
    const action = pending.current;
    if (query.trim() || !action) return;
    pending.current = null;
    const frame = requestAnimationFrame(() => tree.current?.[action]());
    return () => cancelAnimationFrame(frame);
  }, [query]);

  const run = (action: keyof FilesTreeHandle) => () => {
    if (!query.trim()) return tree.current?.[action]();
    pending.current = action;
    search('');
  };
  return { tree, reveal: run('revealActiveFile'), collapse: run('collapseAll') };
}
