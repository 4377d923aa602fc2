import { cutText } from '#shared/text/cut';
import type { BookEntry, Emit } from '../entry';
import type { StreamCallbacks } from '../given';

const MAX_STREAMED_CHARS = 512_000;
const MIN_PAUSE_MS = 30;
/** Each event carries all that came so far, so the pauses between them grow with it. */
const CHARS_PER_MS = 200;
const CHARS_PER_STEP = 100;

/**
 * Puts what a model says into the entry, and tells the window. What comes quickly is told together. Nothing is told
 * any more after `end`.
 */
export function buildStreamCallbacks(
  entry: BookEntry,
  requestId: string,
  emit: Emit,
): StreamCallbacks & { end(): void } {
  const { bookKey } = entry;
  let hasEnded = false;
  /** A tool has begun since the last text. */
  let isNewParagraph = false;
  const text = joinPieces((delta) => emit({ bookKey, type: 'delta', requestId, delta, partial: entry.partial }));
  const thought = joinPieces((delta) =>
    emit({ bookKey, type: 'thought', requestId, delta, partialThought: entry.partialThought }),
  );
  const news = joinPieces(() => {
    const { activity, liveToolSteps } = entry;
    emit({ bookKey, type: 'tool_step', requestId, activity, steps: [...liveToolSteps] });
  });
  return {
    onDelta(piece) {
      if (hasEnded || !piece) return;
      // Glued to what was said before the tool, a heading or a list would be none.
      const gap = isNewParagraph && entry.partial && !piece.startsWith('\n') ? '\n\n' : '';
      isNewParagraph = false;
      entry.partial = append(entry.partial, gap + piece);
      text.add(gap + piece, entry.partial.length);
    },
    onThought(piece) {
      if (hasEnded) return;
      entry.partialThought = append(entry.partialThought, piece);
      thought.add(piece, entry.partialThought.length);
    },
    onToolStep(step) {
      if (hasEnded) return;
      const steps = entry.liveToolSteps;
      const known = steps.findIndex(({ id }) => id === step.id);
      if (known < 0) isNewParagraph = true;
      steps[known < 0 ? steps.length : known] = step;
      entry.activity = step.label;
      // The events carry no pieces, only the steps.
      news.add('.', steps.length * CHARS_PER_STEP);
    },
    end() {
      hasEnded = true;
      text.drop();
      thought.drop();
      news.drop();
    },
  };
}

const append = (text: string, piece: string) => text + cutText(piece, MAX_STREAMED_CHARS - text.length);

function joinPieces(send: (delta: string) => void) {
  let waiting = '';
  let lastSent = Number.NEGATIVE_INFINITY;
  let timer: NodeJS.Timeout | undefined;
  const drop = () => {
    clearTimeout(timer);
    timer = undefined;
    waiting = '';
  };
  const flush = () => {
    const delta = waiting;
    drop();
    if (!delta) return;
    lastSent = performance.now();
    send(delta);
  };
  return {
    add(piece: string, lengthSoFar: number) {
      waiting += piece;
      const rest = lastSent + MIN_PAUSE_MS + lengthSoFar / CHARS_PER_MS - performance.now();
      if (rest <= 0) flush();
      else timer ??= setTimeout(flush, rest);
    },
    flush,
    drop,
  };
}
