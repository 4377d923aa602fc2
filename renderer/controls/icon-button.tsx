import type { Icon, IconWeight } from '@phosphor-icons/react';
import type { ComponentProps } from 'react';

interface IconButtonProps extends ComponentProps<'button'> {
  icon: Icon;
  weight?: IconWeight;
  /** Also the accessible name, unless `aria-label` gives another. */
  title: string;
}

/** A button of a bar or a list that shows only its icon. */
export const IconButton = ({ icon: Icon, weight, ...button }: IconButtonProps) => (
  <button type="button" className="tool" aria-label={button.title} {...button}>
    <Icon className="icon" weight={weight} />
  </button>
);
