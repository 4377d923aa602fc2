import type { KeyboardEvent, ReactNode } from 'react';
import { moveThrough } from '../arrow-keys';

interface ChoiceGroupProps {
  label: string;
  className: string;
  /** Each a `Choice`. */
  children: ReactNode;
}

export const ChoiceGroup = ({ label, className, children }: ChoiceGroupProps) => (
  <div className={className} role="radiogroup" aria-label={label} onKeyDown={chooseByArrows}>
    {children}
  </div>
);

/** Here the arrow keys choose at once, as in every radio group. */
function chooseByArrows(event: KeyboardEvent): void {
  moveThrough('[role=radio]', event);
  if (event.isDefaultPrevented()) (document.activeElement as HTMLElement).click();
}

interface ChoiceProps {
  isChosen: boolean;
  onChoose: () => unknown;
  title?: string;
  className?: string;
  /** Paints the swatch in the colours of this theme. */
  themePreview?: string;
  children: ReactNode;
}

/** One of several in a `ChoiceGroup`. */
export const Choice = ({ isChosen, onChoose, title, className = '', themePreview, children }: ChoiceProps) => (
  // biome-ignore lint/a11y/useSemanticElements: it is drawn.
  <button
    type="button"
    role="radio"
    className={`choice ${className}`}
    title={title}
    data-theme-preview={themePreview}
    aria-checked={isChosen}
    tabIndex={isChosen ? 0 : -1}
    onClick={onChoose}
  >
    {children}
  </button>
);

interface ChoiceRowProps<Id extends string> {
  label: string;
  options: readonly { id: Id; label: string }[];
  chosen: Id;
  onChoose: (id: Id) => void;
  disabled?: boolean;
  className?: string;
}

/** A few values side by side, of which one holds. */
export const ChoiceRow = <Id extends string>({ label, options, chosen, onChoose, ...props }: ChoiceRowProps<Id>) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset would draw its own frame.
  <div className={`segmented ${props.className ?? ''}`} role="group" aria-label={label}>
    {options.map((option) => (
      <button
        key={option.id}
        type="button"
        className="segment"
        aria-pressed={option.id === chosen}
        disabled={props.disabled}
        onClick={() => onChoose(option.id)}
      >
        {option.label}
      </button>
    ))}
  </div>
);
