import type { MouseEvent } from 'react';

/**
 * For a button that makes, deletes or switches something: the second click of a double one must neither undo it nor do it
 * again, least of all to the next entry, which has moved below the pointer.
 */
export const once = (act: () => unknown) => (event: MouseEvent) => event.detail < 2 && void act();

const BUTTONS = 'button, input, [role=button], [role=option], [role^=menuitem]';

/**
 * To be called once for a page. Whoever presses a button twice means the button, though it may have gone or moved by the
 * second press; that is no double click on what lies there then, such as the board, which makes a card of it.
 */
export function keepDoubleClicksFromButtons(): void {
  let isButton = false;
  const pressed = ({ detail, target }: UIEvent) => {
    if (detail < 2) isButton = target instanceof Element && target.closest(BUTTONS) !== null;
  };
  window.addEventListener('mousedown', pressed, true);
  window.addEventListener('dblclick', (event) => isButton && event.stopImmediatePropagation(), true);
}
