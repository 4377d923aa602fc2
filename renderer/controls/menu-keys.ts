import type { KeyboardEvent } from 'react';

const ITEM = '[role^=menuitem]';

/** The chosen entry of a menu, else its first one. */
export const firstMenuItem = (menu: Element | null): HTMLElement | null | undefined =>
  menu?.querySelector<HTMLElement>(`${ITEM}[aria-checked=true]`) ?? menu?.querySelector<HTMLElement>(ITEM);

/** Moves the focus through the entries of the menu that got the key; Tab leaves it. */
export function moveInMenu(event: KeyboardEvent, leave: () => void): void {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(ITEM)];
  const at = items.indexOf(document.activeElement as HTMLElement);
  const next = {
    ArrowDown: (at + 1) % items.length,
    ArrowUp: (at <= 0 ? items.length : at) - 1,
    Home: 0,
    End: items.length - 1,
  }[event.key];
  if (next === undefined && event.key !== 'Tab') return;
  event.preventDefault();
  if (next === undefined) leave();
  else items[next]?.focus();
}
