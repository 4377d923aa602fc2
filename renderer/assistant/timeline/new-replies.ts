import { useEffect, useRef } from 'react';
import type { BookRuntimeState } from '#shared/records/assistant';
import { announce } from '../../controls/announce';

/** A screen reader says each new message of the assistant once, when it is whole. */
export function useAnnouncedReplies({ activeThreadId, activeThread, busy }: BookRuntimeState): void {
  const latest = activeThread.messages.at(-1);
  const known = useRef({ activeThreadId, id: latest?.id });
  useEffect(() => {
    if (busy) return;
    const isNew = known.current.activeThreadId === activeThreadId && known.current.id !== latest?.id;
    known.current = { activeThreadId, id: latest?.id };
    if (isNew && latest && latest.role !== 'user') announce(latest.text.replace(/[*_`#>|~]+/g, ''));
  }, [activeThreadId, latest, busy]);
}
