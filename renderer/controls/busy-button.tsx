import type { Icon } from '@phosphor-icons/react';
import type { ComponentProps } from 'react';

interface BusyButtonProps extends ComponentProps<'button'> {
  busy: boolean;
  icon?: Icon;
}

/** For what takes a while: meanwhile the button is disabled, and a spinner stands in the place of its icon. */
export const BusyButton = ({ busy, icon: Icon, disabled, children, ...button }: BusyButtonProps) => (
  <button type="button" {...button} disabled={busy || disabled} aria-busy={busy}>
    {busy ? <i className="spinner" /> : Icon && <Icon className="icon" />}
    {children}
  </button>
);
