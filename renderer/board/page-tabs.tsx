/*
 * Shows the board's pages as a row of tabs and turns choices, new pages, names and deletions into
 * calls of the board store. The store holds the pages and the one in view; only the page being
 * renamed is local state, and its tab is replaced by a `NameField` until that closes. Changes go
 * out as patches, and the row renders again from the store. Callbacks that may run long after
 * their render, such as the answer to a question, read the pages from the store again.
 */
import './page-tabs.css';
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { Plus } from '#icon/Plus';
import { Presentation } from '#icon/Presentation';
import { X } from '#icon/X';
import { createEmptyPage } from '#shared/board/document';
import type { CanvasPage } from '#shared/records/board';
import { moveThrough } from '../controls/arrow-keys';
import { IconButton } from '../controls/icon-button';
import { pageInView, useBoardStore } from '../state/board-store';
import { askWriter } from '../state/overlay-store';
import { createBoardItemId } from './geometry';
import { NameField } from './name-field';

/** The pages of the board: to choose, add, rename and delete. */
export function BoardPageTabs() {
  const pages = useBoardStore((state) => state.board?.pages);
  const shownId = useBoardStore((state) => pageInView(state)?.id);
  // `byKey` is true after F2 and decides whether the focus goes back to the tab. It is false after
  // a double click and absent for a new page.
  const [renaming, setRenaming] = useState<{ id: string; byKey?: boolean } | null>(null);
  const row = useRef<HTMLDivElement>(null);
  const id = useId();
  const { patchBoard, turnToPage } = useBoardStore.getState();
  if (!pages || !shownId) {
    return (
      <div className="page-tabs">
        <span className="page-tab" aria-current="page">
          <Presentation className="icon" />
          故事线画布
        </span>
      </div>
    );
  }

  // The page and its activation go out in one patch. Only then does this window turn to it and
  // open the field for its name. With two pages present, the new one starts as "支线画布 3".
  const add = () => {
    const page = createEmptyPage(createBoardItemId('page'), `支线画布 ${pages.length + 1}`);
    void patchBoard([
      { op: 'upsertPage', page },
      { op: 'setActivePage', id: page.id },
    ]);
    turnToPage(page.id);
    setRenaming({ id: page.id });
  };
  // Counts the pages at the time of the call, since others may have gone while the dialog was
  // open. If no other page would be left, nothing is deleted.
  const remove = (id: string) => {
    const rest = useBoardStore.getState().board?.pages.filter((page) => page.id !== id) ?? [];
    if (rest.length === 0) return;
    void patchBoard([{ op: 'deletePage', id }]);
    if (id === shownId) turnToPage(rest[0]!.id);
  };
  // Only placements and frames make a page worth a question; without both it is removed at once.
  const askToRemove = ({ id, name, placements, frames }: CanvasPage) => {
    if (placements.length === 0 && frames.length === 0) return remove(id);
    askWriter({
      kind: 'confirm',
      title: '删除故事线画布',
      message: `确定删除画布「${name}」吗？该页内的 ${placements.length} 张卡片排布、${frames.length} 个画框与连线将被移除（卡片盒原件不受影响）。`,
      confirmLabel: '删除画布',
      danger: true,
      onConfirm: () => remove(id),
    });
  };
  // Runs however the field is left. After Escape the written name equals the old one, so no patch
  // is sent, and neither is one for a name of nothing but spaces.
  const rename = (page: CanvasPage, written: string) => {
    setRenaming(null);
    // Waits a frame, as the tab has to take the place of the field again first. With no field left
    // in the row, the index among the pages is also the index among the tabs.
    if (renaming?.byKey) requestAnimationFrame(() => returnToTab(pages.indexOf(page)));
    const name = written.trim();
    if (!name || name === page.name) return;
    // The page may have changed while its name was typed.
    const now = useBoardStore.getState().board?.pages.find(({ id }) => id === page.id);
    // A page deleted in the meantime is not found, and so the upsert cannot bring it back.
    if (now) void patchBoard([{ op: 'upsertPage', page: { ...now, name } }]);
  };

  // The body has the focus when the field went away and nothing else took it. If the writer has
  // clicked into another control, the focus stays there.
  const returnToTab = (index: number) => {
    const isFree = document.activeElement === document.body;
    if (isFree) row.current?.querySelectorAll<HTMLElement>('[role=tab]')[index]?.focus();
  };

  // The page being renamed is left out, because its tab is not in the document and `aria-owns`
  // would point to nothing. If it is the only page, the list is empty and no tablist is drawn.
  const tabs = pages.filter((page) => page.id !== renaming?.id).map((page) => id + page.id);
  return (
    <div className="page-tabs">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the tabs inside are what is pressed. */}
      <div ref={row} className="page-row" onKeyDown={(event) => moveThrough('[role=tab]', event)}>
        {/* A list of tabs may hold nothing else, so the field of a name stands beside it, among the tabs that it owns. */}
        {tabs.length > 0 && <span role="tablist" aria-label="故事线画布页签" aria-owns={tabs.join(' ')} />}
        {pages.map((page) =>
          page.id === renaming?.id ? (
            <NameField
              key={page.id}
              className="input page-name"
              // It also brings the field into sight, which may be behind many tabs.
              autoFocus
              name={page.name}
              aria-label="重命名画布"
              onClose={(written) => rename(page, written)}
            />
          ) : (
            <PageTab
              key={page.id}
              id={id + page.id}
              name={page.name}
              isShown={page.id === shownId}
              onSelect={() => turnToPage(page.id)}
              onRename={(byKey) => setRenaming({ id: page.id, byKey })}
              onRemove={pages.length > 1 ? () => askToRemove(page) : undefined}
            />
          ),
        )}
      </div>
      <IconButton icon={Plus} title="新建支线故事线画布" aria-label="新建支线画布" onClick={add} />
    </div>
  );
}

interface PageTabProps {
  id: string;
  name: string;
  isShown: boolean;
  onSelect: () => void;
  onRename: (byKey: boolean) => void;
  /** Absent for the only page. */
  onRemove?: () => void;
}

/**
 * Only the shown tab can be reached with Tab; the others have `tabIndex` -1, and the arrow keys
 * are handled by the row.
 */
function PageTab({ id, name, isShown, onSelect, onRename, onRemove }: PageTabProps) {
  const tab = useRef<HTMLDivElement>(null);
  // Runs whenever the tab becomes the shown one, also when the page was turned from elsewhere.
  // With `nearest`, a tab already in sight does not move.
  useEffect(() => {
    if (isShown) tab.current!.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [isShown]);
  const pressed = (event: KeyboardEvent) => {
    // For the only page `onRemove` is undefined, so Delete is treated like a key that is not in
    // the table: nothing runs and its default is kept.
    const act = { Enter: onSelect, ' ': onSelect, F2: () => onRename(true), Delete: onRemove }[event.key];
    if (!act) return;
    event.preventDefault();
    act();
  };
  return (
    <div
      ref={tab}
      id={id}
      className="page-tab"
      role="tab"
      aria-selected={isShown}
      tabIndex={isShown ? 0 : -1}
      title="单击切换画布 · 双击重命名"
      onClick={onSelect}
      onDoubleClick={() => onRename(false)}
      onKeyDown={pressed}
    >
      <Presentation className="icon" />
      <span className="cut">{name}</span>
      {onRemove && (
        // biome-ignore lint/a11y: nothing inside a tab may take the focus; for the keyboard there is Delete.
        <span
          role="button"
          className="tab-close"
          title={`删除画布「${name}」`}
          aria-label={`删除画布 ${name}`}
          // The focus stays where it is, such as in the text.
          onMouseDown={(event) => event.preventDefault()}
          onClick={(event) => {
            // Otherwise the click would reach the tab as well and turn to the page that is being
            // removed.
            event.stopPropagation();
            onRemove();
          }}
        >
          <X className="icon" weight="bold" />
        </span>
      )}
    </div>
  );
}
