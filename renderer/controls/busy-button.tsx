import type { Icon } from '@phosphor-icons/react';
import { type ComponentProps, useState } from 'react';

interface BusyButtonProps extends ComponentProps<'button'> {
  busy: boolean;
  icon?: Icon;
}

/**
 * For what takes a while: meanwhile the button is disabled, a spinner stands in the place of its icon, and with a shorter
 * text it keeps its width, so that nothing beside it moves.
 */
export function BusyButton({ busy, icon: Icon, disabled, children, ...button }: BusyButtonProps) {
  const [width, setWidth] = useState<number>();
  return (
    <button
      type="button"
      {...button}
      style={{ minWidth: busy ? width : undefined }}
      disabled={busy || disabled}
      aria-busy={busy}
      onClickCapture={({ currentTarget }) => setWidth(currentTarget.offsetWidth)}
    >
      {busy ? <i className="spinner" /> : Icon && <Icon className="icon" />}
      {children}
    </button>
  );
}
