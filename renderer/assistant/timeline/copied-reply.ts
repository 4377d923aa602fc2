import { useCallback, useEffect, useRef, useState } from 'react';
import { copyTextToClipboard } from '../../controls/clipboard';

const MARKED_MS = 1800;

/** The reply that was copied last counts as copied for a moment. */
export function useCopiedReply() {
  const [copiedId, setCopiedId] = useState<string | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  /** Copies the reply's Markdown. */
  const copyReply = useCallback(async (id: string, text: string) => {
    if (!(await copyTextToClipboard(text))) return;
    clearTimeout(timer.current);
    setCopiedId(id);
    timer.current = setTimeout(() => setCopiedId(null), MARKED_MS);
  }, []);
  return { copiedId, copyReply };
}
