import { useLayoutEffect, useState } from 'react';
import type { IpcResult } from '#shared/ipc';
import { newestOnly } from '../../state/bridge';

export type Overview<Answer> = ReturnType<typeof useOverview<Answer>>;

/**
 * What one section lists for the current book, with its messages. Most answers of the back end bring the whole
 * overview again: they are given to `show`.
 */
export function useOverview<Answer>(
  bookKey: string | null,
  request: (bookKey: string | null) => Promise<IpcResult<Answer>>,
) {
  const [shown, setShown] = useState<{ bookKey: string | null; overview: Answer } | null>(null);
  const [isLoading, setLoading] = useState(false);
  const [status, setStatus] = useState('');
  const [error, setError] = useState('');
  const [newestLoad] = useState(newestOnly);

  const show = (overview: Answer) => setShown({ bookKey, overview });

  async function load(): Promise<void> {
    const isNewest = newestLoad();
    setLoading(true);
    const answer = await request(bookKey);
    if (!isNewest()) return;
    setLoading(false);
    if (answer.ok) show(answer.data);
    else setError(answer.error);
  }

  // Another book was opened, or an answer about the one before came late. Asked before anything is painted, the answer
  // is mostly there in the first picture.
  const isOfBook = shown?.bookKey === bookKey;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a load that failed is not repeated by itself.
  useLayoutEffect(() => {
    if (!isOfBook) void load();
  }, [bookKey, isOfBook]);

  return {
    overview: shown?.overview,
    /** Until then an empty list means nothing. */
    isRead: shown !== null,
    isLoading,
    status,
    error,
    load,
    show,
    setStatus,
    setError,
    clearMessages() {
      setStatus('');
      setError('');
    },
    /** Resolves to what was answered. A refusal is shown, and gives undefined. */
    async ask<T>(request: Promise<IpcResult<T>>): Promise<T | undefined> {
      const answer = await request;
      if (answer.ok) return answer.data;
      setError(answer.error);
      return undefined;
    },
  };
}
