import { useCallback, useEffect, useRef, useState } from 'react';
import { copyTextToClipboard } from './clipboard';

const MARKED_MS = 1800;

/** For a list of texts that can be copied: the one that was copied last counts as copied for a moment. */
export function useCopied() {
  const [copiedId, setCopiedId] = useState<string | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  /** Resolves to whether the text was copied. */
  const copy = useCallback(async (id: string, text: string): Promise<boolean> => {
    const isCopied = await copyTextToClipboard(text);
    if (isCopied) {
      clearTimeout(timer.current);
      setCopiedId(id);
      timer.current = setTimeout(() => setCopiedId(null), MARKED_MS);
    }
    return isCopied;
  }, []);
  return { copiedId, copy };
}
