import { useRef } from 'react';
import type { AssistantMessage, BookRuntimeState } from '#shared/records/assistant';

/** The answer that is being written, as a message. */
export const liveReply = (runtime: BookRuntimeState): AssistantMessage => ({
  id: '',
  kind: 'chat',
  role: 'assistant',
  createdAt: '',
  text: runtime.partial,
  thought: runtime.partialThought,
  toolSteps: runtime.liveToolSteps,
  fileChanges: runtime.liveFileChanges,
});

/**
 * Gives each message its React key. A finished answer keeps the key of the live one, so it stays on the page as it is
 * instead of being parsed and drawn anew.
 */
export function useMessageKeys({ activeThread: { messages }, busy, requestId }: BookRuntimeState) {
  const keys = useRef(new Map<string, string>());
  const live = useRef<{ key: string; after?: string }>(undefined);
  const last = messages.at(-1);
  if (busy) {
    live.current = { key: `live ${requestId}`, after: last?.id };
  } else if (live.current) {
    // A command may end without an answer.
    const isAnswer = last?.kind === 'chat' && last.role === 'assistant' && last.id !== live.current.after;
    if (isAnswer) keys.current.set(last.id, live.current.key);
    live.current = undefined;
  }
  return ({ id }: AssistantMessage) => (id === '' ? live.current?.key : keys.current.get(id)) ?? id;
}
