import { type CSSProperties, useId } from 'react';
import { BOOK_CARD_COLORS, type BookCardColor } from '#shared/records/cards';

interface ColorDotsProps {
  /** The accessible name of the group. */
  label: string;
  value: BookCardColor;
  /** Also called for the colour that is chosen already. */
  onPick: (color: BookCardColor) => void;
  nameOf: (color: BookCardColor) => string;
}

/** The colours of cards and frames in a row, one of them chosen. */
export function ColorDots({ label, value, onPick, nameOf }: ColorDotsProps) {
  const group = useId();
  return (
    // Whoever gives a card its colour while writing on it, or in the chapter, writes on there.
    <div className="colours" role="radiogroup" aria-label={label} onMouseDown={(event) => event.preventDefault()}>
      {BOOK_CARD_COLORS.map((color) => (
        <input
          key={color}
          type="radio"
          name={group}
          className="colour"
          checked={color === value}
          readOnly
          aria-label={nameOf(color)}
          title={nameOf(color)}
          style={{ '--colour': `var(--note-${color})` } as CSSProperties}
          onClick={() => onPick(color)}
        />
      ))}
    </div>
  );
}
