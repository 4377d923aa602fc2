import type { ReactNode } from 'react';

interface QuoteProps {
  text: string;
  title?: string;
  /** Shown instead of the bare text. */
  children?: ReactNode;
}

/** A passage between quotation marks. A line of dialogue has its own. */
export const Quote = ({ text, title, children = text }: QuoteProps) => (
  <q title={title}>{/^“.*”$/s.test(text) ? children : <>“{children}”</>}</q>
);
