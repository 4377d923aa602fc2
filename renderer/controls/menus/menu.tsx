import { type ComponentProps, type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { Check } from '#icon/Check';
import { moveThrough } from '../arrow-keys';
import { formatShortcut } from '../shortcut';
import { Floating, type FloatingProps } from './floating';

interface MenuProps extends Omit<FloatingProps, 'ref'> {
  /** False leaves the focus where it is. */
  takesFocus?: boolean;
}

/**
 * A menu of `MenuItem`s, used with the arrow keys. It also closes when the writer goes to another window, and without
 * a button when the window changes its size. `back` gets the focus however it closes, unless something else has taken it
 * from the menu.
 */
export function Menu({ takesFocus = true, className = '', back, ...props }: MenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(props.onClose);
  const giveBack = useEffectEvent(() => (back ?? props.opener)?.focus({ preventScroll: true }));
  useLayoutEffect(() => {
    const element = menu.current!;
    const item = (state = '') => element.querySelector<HTMLElement>(`.menu-item${state}`);
    if (takesFocus) (item('[aria-checked=true]') ?? item())?.focus();
    return () => {
      if (element.contains(document.activeElement)) giveBack();
    };
  }, [takesFocus]);
  const hasButton = props.opener !== undefined;
  useEffect(() => {
    const listening = new AbortController();
    for (const event of hasButton ? ['blur'] : ['blur', 'resize'])
      window.addEventListener(event, () => close(), listening);
    return () => listening.abort();
  }, [hasButton]);
  return (
    <Floating
      ref={menu}
      role="menu"
      tabIndex={-1}
      className={`menu ${className}`}
      onContextMenu={(event) => event.preventDefault()}
      onKeyDown={(event) => {
        moveThrough('[role^=menuitem]', event);
        if (event.key !== 'Tab') return;
        event.preventDefault();
        props.onClose();
      }}
      {...props}
    />
  );
}

export interface MenuItemProps extends ComponentProps<'button'> {
  icon: ReactNode;
  label: string;
  shortcut?: string;
  isPrimary?: boolean;
  danger?: boolean;
  /** Given only for entries of which one is chosen. */
  checked?: boolean;
}

export const MenuItem = ({ icon, label, shortcut, isPrimary, danger, checked, ...button }: MenuItemProps) => (
  <button
    type="button"
    {...(checked === undefined ? { role: 'menuitem' } : { role: 'menuitemradio', 'aria-checked': checked })}
    tabIndex={-1}
    className={`menu-item ${isPrimary ? 'is-primary' : ''} ${danger ? 'is-danger' : ''}`}
    {...button}
  >
    {icon}
    <span className="cut">{label}</span>
    {shortcut && <kbd>{formatShortcut(shortcut)}</kbd>}
    {checked && <Check className="icon" />}
  </button>
);
