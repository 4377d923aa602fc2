const END = '</think>';

/**
 * Many servers on the writer's own computer send a model's thoughts as the beginning of its text, between tags. This
 * tells them apart: `add` takes the text as it comes, and `end` passes on what was held back.
 */
export function tellThoughtsApart(onText: (text: string) => void, onThought: (text: string) => void) {
  let phase: 'start' | 'thoughts' | 'after thoughts' | 'text' = 'start';
  /** What may still become a tag. */
  let held = '';

  function add(piece: string): void {
    held += piece;
    if (phase === 'start') {
      if (/^\s{0,9}(<t?h?i?n?k?)?$/.test(held)) return;
      const [begin = ''] = /^\s*<think>/.exec(held) ?? [];
      phase = begin ? 'thoughts' : 'text';
      held = held.slice(begin.length);
    }
    if (phase === 'thoughts') {
      const [thought = ''] = held.split(/<\/think>|<\/?t?h?i?n?k?$/, 1);
      if (thought) onThought(thought);
      held = held.slice(thought.length);
      if (!held.startsWith(END)) return;
      held = held.slice(END.length);
      phase = 'after thoughts';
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
