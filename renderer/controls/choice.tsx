import './choices.css';
import type { ReactNode } from 'react';

interface ChoiceProps {
  isChosen: boolean;
  onChoose: () => unknown;
  title?: string;
  className?: string;
  /** Paints the swatch in the colours of this theme. */
  themePreview?: string;
  children: ReactNode;
}

/** One of several in a radio group. */
export const Choice = ({ isChosen, onChoose, title, className = '', themePreview, children }: ChoiceProps) => (
  // biome-ignore lint/a11y/useSemanticElements: it is drawn.
  <button
    type="button"
    role="radio"
    className={`choice ${className}`}
    title={title}
    data-theme-preview={themePreview}
    aria-checked={isChosen}
    onClick={onChoose}
  >
    {children}
  </button>
);
