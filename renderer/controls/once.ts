import type { MouseEvent } from 'react';

/**
 * For a button that makes, deletes or switches something: the second click of a double one must neither undo it nor do it
 * again, least of all to the next entry, which has moved below the pointer.
 */
export const once = (act: () => unknown) => (event: MouseEvent) => event.detail < 2 && void act();

const BUTTONS = 'button, input, [role=button], [role=option], [role^=menuitem]';

/**
 * To be called once for a page. Whoever presses a button twice means the button, though it may have gone or moved by the
 * second press; that is neither a click nor a double click on what lies there then, such as another button, or the board,
 * which makes a card of it.
 */
export function keepDoubleClicksFromButtons(): void {
  let first: Element | null = null;
  const buttonAt = ({ target }: Event) => (target instanceof Element ? target.closest(BUTTONS) : null);
  const pressed = (event: UIEvent) => {
    if (event.detail < 2) first = buttonAt(event);
  };
  const clicked = (event: UIEvent) => {
    if (event.detail < 2 || !first || buttonAt(event) === first) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('mousedown', pressed, true);
  window.addEventListener('click', clicked, true);
  window.addEventListener('dblclick', (event) => first && event.stopImmediatePropagation(), true);
}
