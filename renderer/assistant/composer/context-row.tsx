/*
 * Draws three controls in a row: the choice of a role, the permission to edit the manuscript, and
 * the pair of buttons for the knowledge base. Each takes its facts from the assistant or settings
 * store and writes back through store actions, so little is held here beyond what is open. The
 * exception is the count of sources, which the popover can report before the store does; it is
 * kept beside the store's number it was based on. That local state would carry over to another
 * book, hence the need for a fresh instance.
 */
import { useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { Books } from '#icon/Books';
import { CaretDown } from '#icon/CaretDown';
import { LockSimple } from '#icon/LockSimple';
import { PencilSimpleLine } from '#icon/PencilSimpleLine';
import type { WorkspaceBook } from '#shared/records/workspace';
import { BookKbMountPopover } from '../../books/shelf/book-kb-mounts';
import { beside } from '../../controls/menus/places';
import { useAssistantStore } from '../../state/assistant-store';
import { flashStatus } from '../../state/overlay-store';
import { useSettingsStore } from '../../state/settings-store';
import { ManuscriptPermissionModal } from './manuscript-permission-modal';
import { AssistantModeSelector } from './mode-selector';

/** How the assistant works: its role, what it may write, where it looks things up. To be made anew for each book. */
export function ComposerContextRow({ book }: { book: WorkspaceBook | null }) {
  return (
    <div className="composer-context">
      <AssistantModeSelector bookKey={book?.bookRoot ?? null} />
      <ManuscriptPill book={book} />
      <KnowledgePair book={book} />
    </div>
  );
}

function ManuscriptPill({ book }: { book: WorkspaceBook | null }) {
  const [isAsking, setAsking] = useState(false);
  // The selector builds a new object on each call, so it needs the shallow comparison to count as
  // unchanged. Without a runtime the spread adds nothing, `enabled` is undefined and the pill
  // shows read-only.
  const { busy, enabled, bookAllowed, bookTitle } = useAssistantStore(
    useShallow(({ runtime }) => ({
      busy: runtime?.busy ?? false,
      bookTitle: runtime?.bookTitle ?? '',
      ...runtime?.manuscriptEditPermission,
    })),
  );
  const { setManuscriptPermission } = useAssistantStore.getState();

  async function revoke(): Promise<void> {
    if (await setManuscriptPermission(false)) flashStatus('已收回创作助手的正文编辑权限');
  }
  // If the store reports no success, the modal stays open and the writer can try again. On success
  // `isAsking` has to be cleared although the granted button already replaces the modal: left
  // true, it would bring the modal back as soon as the permission is revoked.
  async function grant(scope: 'session' | 'book'): Promise<void> {
    if (!(await setManuscriptPermission(true, scope))) return;
    setAsking(false);
    flashStatus(`已为${scope === 'book' ? '本书' : '本次会话'}开启创作助手编辑正文权限`);
  }

  // Holds for granting and revoking alike: neither is possible without a book folder or while an
  // answer is running.
  const isDisabled = !book?.bookRoot || busy;
  if (enabled) {
    const scope = bookAllowed ? '本书已记住' : '本会话有效';
    return (
      <button
        type="button"
        className="tool is-granted"
        title={`${scope} · 点击立即收回只读`}
        disabled={isDisabled}
        onClick={revoke}
      >
        <PencilSimpleLine className="icon" />
        允许改正文
      </button>
    );
  }
  return (
    <>
      <button
        type="button"
        className="tool"
        title={
          book?.bookRoot ? '当前处于正文只读保护，点击可按需开启编辑正文权限' : '请先打开具体作品后使用正文编辑权限'
        }
        disabled={isDisabled}
        onClick={() => setAsking(true)}
      >
        <LockSimple className="icon" />
        正文只读
      </button>
      {isAsking && (
        <ManuscriptPermissionModal
          bookTitle={book?.title || bookTitle}
          onClose={() => setAsking(false)}
          onConfirm={grant}
        />
      )}
    </>
  );
}

/** Whether answers rest on the knowledge base first, and which of its sources this book uses. */
function KnowledgePair({ book }: { book: WorkspaceBook | null }) {
  // Only an explicit false turns this off; settings that aren't loaded yet count as on.
  const isFirst = useSettingsStore((state) => state.settings?.kbPriorityEnabled !== false);
  const known = useAssistantStore((state) => state.runtime?.activeKbCount ?? 0);
  /** Counted by the assistant, or by the list of sources since then. */
  const [{ count, since }, setCounted] = useState({ count: known, since: known });
  // Setting state while rendering makes React render again at once, before the old count is shown,
  // and it stops because `since` then equals `known`. Example: the store says 0 and the list
  // reports 1, giving count 1 since 0, so 1 is shown. When the store later moves to 1, both become
  // 1, and from there the store leads again.
  if (since !== known) setCounted({ count: known, since: known });
  const [isOpen, setOpen] = useState(false);
  const opener = useRef<HTMLButtonElement>(null);
  return (
    <span className="composer-pair">
      <button
        type="button"
        className="tool"
        aria-pressed={isFirst}
        title={
          isFirst
            ? `已开启知识库优先（当前生效 ${count} 库）：回答优先遵循与引用本地知识库方法论和卡片（点击关闭）`
            : '已暂停知识库优先预检索（点击开启）'
        }
        onClick={() => void useSettingsStore.getState().setKbPriorityEnabled(!isFirst)}
      >
        <Books className="icon" />
        {isFirst ? '知识库优先' : '知识库已关'}
      </button>
      <button
        ref={opener}
        type="button"
        className="tool"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        title="点击勾选当前作品挂载的知识库与参考书架"
        onClick={() => setOpen(!isOpen)}
      >
        · {count}库
        <CaretDown className="icon" weight="bold" />
      </button>
      <BookKbMountPopover
        open={isOpen}
        bookKey={book?.bookRoot ?? null}
        bookTitle={book?.title}
        anchorEl={opener.current}
        place={beside({ gap: 6, isAbove: true })}
        onClose={() => setOpen(false)}
        onChanged={({ totalActiveCount }) => setCounted({ count: totalActiveCount, since: known })}
      />
    </span>
  );
}
