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
  const live = useRef<string>(undefined);
  if (busy) {
    live.current = `live ${requestId}`;
  } else if (live.current) {
    const answer = messages.at(-1);
    if (answer?.kind === 'chat' && answer.role === 'assistant') keys.current.set(answer.id, live.current);
    live.current = undefined;
  }
  return ({ id }: AssistantMessage) => (id === '' ? live.current : keys.current.get(id)) ?? id;
}
