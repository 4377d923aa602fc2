import { cutText } from '#shared/text/cut';
import { joinPieces } from '../../join-pieces';
import type { Emit, RunningTurn } from '../entry';
import { showActivity } from '../entry-state';
import type { StreamCallbacks } from '../given';

const MAX_STREAMED_CHARS = 512_000;
/** About what an event grows by with each step. */
const CHARS_PER_STEP = 100;

/**
 * Puts what a model says into the turn, and tells the window. What comes quickly is told together. Nothing is told
 * any more after `end`.
 */
export function buildStreamCallbacks(turn: RunningTurn, emit: Emit): StreamCallbacks & { end(): void } {
  const { bookKey, requestId } = turn;
  let hasEnded = false;
  /** A tool has begun since the last text. */
  let isNewParagraph = false;
  const tellText = (delta: string) => emit({ bookKey, type: 'delta', requestId, delta, partial: turn.partial });
  const text = joinPieces(tellText);
  const thought = joinPieces((delta) =>
    emit({ bookKey, type: 'thought', requestId, delta, partialThought: turn.partialThought }),
  );
  const news = joinPieces(() => showActivity(turn, emit, turn.activity));
  return {
    onDelta(piece) {
      if (hasEnded || !piece) return;
      // Glued to what was said before the tool, a heading or a list would be none.
      const gap = isNewParagraph && turn.partial && !piece.startsWith('\n') ? '\n\n' : '';
      isNewParagraph = false;
      turn.partial = append(turn.partial, gap + piece);
      text.add(gap + piece, turn.partial.length);
    },
    onThought(piece) {
      if (hasEnded) return;
      turn.partialThought = append(turn.partialThought, piece);
      thought.add(piece, turn.partialThought.length);
    },
    onTakenBack(piece) {
      if (hasEnded) return;
      turn.partial = turn.partial.slice(0, -piece.length);
      text.drop();
      tellText('');
    },
    onToolStep(step) {
      if (hasEnded) return;
      const steps = turn.toolSteps;
      const known = steps.findIndex(({ id }) => id === step.id);
      if (known < 0) isNewParagraph = true;
      steps[known < 0 ? steps.length : known] = step;
      turn.activity = step.label;
      // The event carries all steps, so any piece will do here.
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
