import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { IpcResult } from '#shared/ipc';
import type { NumberedParagraph } from '#shared/records/reference';

/** What both readers get of a text: some of its paragraphs, and whether there are more. */
export interface Passage {
  /** In rising order. */
  paragraphs: NumberedParagraph[];
  startOrdinal: number;
  endOrdinal: number;
  totalParagraphs: number;
  hasMoreBefore: boolean;
  hasMoreAfter: boolean;
}

type ReadPassage<P> = (startOrdinal: number, endOrdinal: number) => Promise<IpcResult<P>>;

interface PagedText<P extends Passage> {
  /** Reads what is shown first; null when that is nothing to page through. */
  open(): Promise<IpcResult<P | null>>;
  read: ReadPassage<P>;
  /** How many paragraphs are read at a time. */
  pageSize: number;
  /** The paragraph that is in the middle at first. */
  startOrdinal?: number;
}

const EDGE_PX = 48;

/**
 * A long text around the place that was asked for. More of it is read whenever the writer comes near its beginning or
 * its end. To read another text, its component gets another key.
 */
export function usePagedReading<P extends Passage>({ open, read, pageSize, startOrdinal }: PagedText<P>) {
  const [passage, setPassage] = useState<P | null>(null);
  const [loading, setLoading] = useState(true);
  const [loadingEdge, setLoadingEdge] = useState<'before' | 'after' | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [selectedOrdinals, setSelectedOrdinals] = useState<ReadonlySet<number>>(new Set());
  const scrollArea = useRef<HTMLDivElement>(null);
  const isBusy = useRef(false);
  /** Off until the first place is in view, because the way there leads past an edge. */
  const pagesByScrolling = useRef(false);

  const openText = useEffectEvent(open);
  const show = useEffectEvent((answer: IpcResult<P | null>) => {
    flushSync(() => {
      setLoading(false);
      if (answer.ok) setPassage(answer.data);
      else setError(answer.error);
    });
    const area = scrollArea.current;
    const first = area?.querySelector<HTMLElement>(`[data-ordinal="${startOrdinal}"]`);
    // What is taller than the page is read from its beginning.
    first?.scrollIntoView({ block: first.offsetHeight > area!.clientHeight ? 'start' : 'center' });
    // The scroll event comes before the next frame.
    requestAnimationFrame(() => {
      pagesByScrolling.current = true;
    });
  });
  useEffect(() => {
    let isOpen = true;
    void openText().then((answer) => isOpen && show(answer));
    return () => {
      isOpen = false;
    };
  }, []);

  /** Reads one page at a time. */
  async function loadMore(edge: 'before' | 'after', from: number, to: number, add: (page: P) => void): Promise<void> {
    isBusy.current = true;
    setLoadingEdge(edge);
    const answer = await readWhole(read, from, to);
    isBusy.current = false;
    setLoadingEdge(null);
    if (answer.ok) add(answer.data);
    else setError(answer.error);
  }

  async function loadMoreBefore(): Promise<void> {
    if (!passage?.hasMoreBefore || isBusy.current) return;
    const { startOrdinal: start } = passage;
    await loadMore('before', Math.max(1, start - pageSize), start - 1, (page) => {
      const area = scrollArea.current;
      if (!area) return;
      const { scrollTop, scrollHeight } = area;
      flushSync(() => setPassage(joined(page, passage)));
      // What was in view stays where it is.
      area.scrollTop = scrollTop + area.scrollHeight - scrollHeight;
    });
  }

  async function loadMoreAfter(): Promise<void> {
    if (!passage?.hasMoreAfter || isBusy.current) return;
    const { endOrdinal: end, totalParagraphs } = passage;
    await loadMore('after', end + 1, Math.min(totalParagraphs, end + pageSize), (page) =>
      setPassage(joined(passage, page)),
    );
  }

  function handleScroll(): void {
    if (!pagesByScrolling.current || !scrollArea.current) return;
    const { scrollTop, scrollHeight, clientHeight } = scrollArea.current;
    if (scrollTop < EDGE_PX && passage?.hasMoreBefore) void loadMoreBefore();
    else if (scrollHeight - scrollTop - clientHeight < EDGE_PX) void loadMoreAfter();
  }

  const toggleParagraphSelection = useCallback((ordinal: number): void => {
    setSelectedOrdinals((selected) => {
      const next = new Set(selected);
      if (!next.delete(ordinal)) next.add(ordinal);
      return next;
    });
  }, []);

  return {
    passage,
    loading,
    loadingEdge,
    error,
    selectedOrdinals,
    scrollArea,
    loadMoreBefore,
    loadMoreAfter,
    handleScroll,
    toggleParagraphSelection,
  };
}

export type PagedReading<P extends Passage> = ReturnType<typeof usePagedReading<P>>;

/** An answer may end early, because a single one is limited in length. Then the rest is asked for too. */
async function readWhole<P extends Passage>(read: ReadPassage<P>, from: number, to: number): Promise<IpcResult<P>> {
  const answer = await read(from, to);
  if (!answer.ok) return answer;
  let { data } = answer;
  while (data.endOrdinal < to) {
    const rest = await read(data.endOrdinal + 1, to);
    if (!rest.ok) return rest;
    if (rest.data.endOrdinal <= data.endOrdinal) break;
    data = joined(data, rest.data);
  }
  return { ok: true, data };
}

/** Two passages of which the second goes on where the first ends. */
const joined = <P extends Passage>(first: P, second: P): P => ({
  ...second,
  paragraphs: [...first.paragraphs, ...second.paragraphs.filter(({ ordinal }) => ordinal > first.endOrdinal)],
  startOrdinal: first.startOrdinal,
  hasMoreBefore: first.hasMoreBefore,
});

/** What a quote takes: the selected paragraphs, else those from `start` to `end`, else the first ones. */
export function quotedParagraphs(
  paragraphs: readonly NumberedParagraph[],
  selected: ReadonlySet<number>,
  { start, end, otherwise }: { start: number; end: number; otherwise: number },
): readonly NumberedParagraph[] {
  const chosen = paragraphs.filter(({ ordinal }) => selected.has(ordinal));
  if (chosen.length > 0) return chosen;
  const found = paragraphs.filter(({ ordinal }) => ordinal >= start && ordinal <= end);
  return found.length > 0 ? found : paragraphs.slice(0, otherwise);
}
