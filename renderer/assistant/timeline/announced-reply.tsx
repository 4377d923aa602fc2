/*
 * Puts the assistant's last message, without its Markdown marks, into a status line as soon as the
 * runtime is no longer busy.
 */
import { useEffect, useRef, useState } from 'react';
import type { BookRuntimeState } from '#shared/records/assistant';

/** Tells a screen reader each new message of the assistant once, when it is whole. */
export function AnnouncedReply({ activeThreadId, activeThread, busy }: BookRuntimeState) {
  const latest = activeThread.messages.at(-1);
  // What is there at the first render counts as known and is not read out.
  const known = useRef({ activeThreadId, id: latest?.id });
  const [text, setText] = useState('');
  useEffect(() => {
    if (busy) return;
    // Another thread also brings another last message, which is not news.
    const isNew = known.current.activeThreadId === activeThreadId && known.current.id !== latest?.id;
    known.current = { activeThreadId, id: latest?.id };
    if (isNew && latest && latest.role !== 'user') setText(latest.text.replace(/[*_`#>|~]+/g, ''));
  }, [activeThreadId, latest, busy]);
  return (
    <p className="only-heard" role="status">
      {text}
    </p>
  );
}
