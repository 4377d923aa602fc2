/*
 * Draws the row that switches between conversation threads, adds one or deletes the current one.
 * It reads a small slice of the runtime from the assistant store and hands each choice back to the
 * store's own actions. No control works while there is no runtime or while it is busy.
 */
import { useShallow } from 'zustand/react/shallow';
import { Plus } from '#icon/Plus';
import { Trash } from '#icon/Trash';
import { FlatSelect } from '../controls/fields/flat-select';
import { IconButton } from '../controls/icon-button';
import { focusMessage } from '../state/assistant-draft-store';
import { useAssistantStore } from '../state/assistant-store';

/** Chooses among the conversations about the book. */
export function ThreadBar() {
  // The selector builds a new object at each call, so without the shallow comparison every change
  // of the store would count as a change here.
  const { threads, activeThreadId, isIdle } = useAssistantStore(
    useShallow(({ runtime }) => ({
      threads: runtime?.threads,
      activeThreadId: runtime?.activeThreadId ?? '',
      isIdle: runtime !== null && !runtime.busy,
    })),
  );
  const { newThread, selectThread, deleteThread } = useAssistantStore.getState();
  /** The next keys are for a question. On a button here, their blanks would press it again. */
  const turnTo = (conversation: Promise<void>) => {
    // The action has already begun here, since its promise is the argument; the focus does not
    // wait for it to end.
    focusMessage();
    void conversation;
  };
  // A single thread with 0 messages cannot be deleted, but a single one with 3 can.
  const isOnlyEmptyOne = threads?.length === 1 && threads[0]!.messageCount === 0;
  return (
    <div className="thread-bar">
      <FlatSelect
        compact
        ariaLabel="切换助手对话线程"
        placeholder="对话线程…"
        value={activeThreadId}
        options={threads?.map(({ id, title, messageCount }) => ({ value: id, label: `${title} (${messageCount})` }))}
        disabled={!isIdle}
        onChange={(id) => turnTo(selectThread(id))}
      />
      <IconButton icon={Plus} title="新建对话线程" disabled={!isIdle} onClick={() => turnTo(newThread())} />
      <IconButton
        icon={Trash}
        title="删除当前对话线程"
        disabled={!isIdle || isOnlyEmptyOne}
        onClick={() => turnTo(deleteThread(activeThreadId))}
      />
    </div>
  );
}
