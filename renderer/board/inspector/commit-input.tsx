import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { onLeaving } from '../../state/held-back-edits';

interface CommitInputProps {
  value: string;
  /** Called with a changed text when the field is left in any way but by Escape. */
  onCommit: (text: string) => void;
  /** Called after Enter and Escape, when the field no longer has the focus. */
  onDone?: () => void;
  placeholder: string;
  ariaLabel: string;
}

/** A field whose text counts once it is left, or at Enter. */
export function CommitInput({ value, onCommit, onDone, placeholder, ariaLabel }: CommitInputProps) {
  /** Null while nothing is typed; then the field shows `value`. */
  const [draft, setDraft] = useState<string | null>(null);
  const latest = useRef(draft);
  const type = (text: string | null) => {
    latest.current = text;
    setDraft(text);
  };
  const commit = () => {
    const text = latest.current;
    type(null);
    if (text !== null && text !== value) onCommit(text);
  };

  // The field may also vanish with the text in it, together with its page or its window.
  const commitAtEnd = useEffectEvent(commit);
  useEffect(() => {
    const forget = onLeaving(async () => commitAtEnd());
    return () => {
      forget();
      commitAtEnd();
    };
  }, []);

  const pressed = (event: KeyboardEvent<HTMLInputElement>) => {
    // No key reaches the canvas or the shortcuts of the window.
    event.stopPropagation();
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    if (event.key === 'Escape') type(null);
    event.currentTarget.blur();
    onDone?.();
  };
  return (
    <input
      className="input"
      value={draft ?? value}
      placeholder={placeholder}
      aria-label={ariaLabel}
      onChange={({ target }) => type(target.value)}
      onBlur={commit}
      onKeyDown={pressed}
    />
  );
}
