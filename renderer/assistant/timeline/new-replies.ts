import { useEffect, useRef } from 'react';
import type { BookRuntimeState } from '#shared/records/assistant';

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

let region: HTMLElement | undefined;

/** Lets a screen reader say this when it has finished its sentence. Nothing appears on the page. */
function announce(text: string): void {
  const page: Document & { ariaNotify?(text: string): void } = document;
  if (page.ariaNotify) {
    page.ariaNotify(text);
    return;
  }
  // Older browsers only read what changes in an element that is marked for it.
  region ??= document.body.appendChild(document.createElement('p'));
  region.role = 'status';
  region.className = 'only-heard';
  region.textContent = text;
}
