const BEGIN = '<think>';
const END = '</think>';

export interface AnswerListeners {
  onText(text: string): void;
  onThought(text: string): void;
  /** All text so far was thoughts, and is told once more as such. */
  onTakenBack(text: string): void;
}

/**
 * Many servers on the writer's own computer send a model's thoughts as the beginning of its text, between tags. Where the
 * first tag was the end of the question, only the second comes. This tells them apart: `add` takes the text as it comes,
 * and `end` passes on what was held back.
 */
export function tellThoughtsApart({ onText, onThought, onTakenBack }: AnswerListeners) {
  let phase: 'start' | 'thoughts' | 'text or thoughts' | 'after thoughts' | 'text' = 'start';
  /** What may still become a tag. */
  let held = '';
  let doubtful = '';

  function add(piece: string): void {
    held += piece;
    if (phase === 'start') {
      if (/^\s{0,9}(<t?h?i?n?k?)?$/.test(held)) return;
      const [begin = ''] = /^\s*<think>/.exec(held) ?? [];
      phase = begin ? 'thoughts' : 'text or thoughts';
      held = held.slice(begin.length);
    }
    // A text about the tags has both.
    if (phase === 'text or thoughts' && held.includes(BEGIN)) phase = 'text';
    if (phase === 'thoughts' || phase === 'text or thoughts') {
      const [written = ''] = held.split(/<\/think>|<\/?t?h?i?n?k?$/, 1);
      held = held.slice(written.length);
      if (written) (phase === 'thoughts' ? onThought : onText)(written);
      if (phase === 'text or thoughts') doubtful += written;
      if (!held.startsWith(END)) return;
      held = held.slice(END.length);
      phase = 'after thoughts';
      if (doubtful) {
        onTakenBack(doubtful);
        onThought(doubtful);
      }
    }
    if (phase === 'after thoughts') held = held.trimStart();
    if (!held) return;
    phase = 'text';
    onText(held);
    held = '';
  }

  function end(): void {
    if (held) (phase === 'thoughts' ? onThought : onText)(held);
  }

  return { add, end };
}
