import type { MouseEvent } from 'react';

/**
 * For a button that makes, deletes or switches something: the second click of a double one must neither undo it nor do it
 * again, least of all to the next entry, which has moved below the pointer.
 */
export const once = (act: () => unknown) => (event: MouseEvent) => event.detail < 2 && void act();

const BUTTONS = 'button, input, [role=button], [role=option], [role^=menuitem]';

/**
 * To be called once for a page. Whoever presses a button twice means the button, though it may have gone or moved by the
 * second press. That one does nothing to what lies there then, such as another button, the board, which makes a card of
 * it, or a chapter, which selects a word that the next key replaces.
 */
export function keepDoubleClicksFromButtons(): void {
  let first: Element | null = null;
  const buttonAt = ({ target }: Event) => (target instanceof Element ? target.closest(BUTTONS) : null);
  const keepFromOthers = (event: UIEvent) => {
    if (event.detail < 2 || !first || buttonAt(event) === first) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const pressed = (event: UIEvent) => {
    if (event.detail < 2) first = buttonAt(event);
    keepFromOthers(event);
  };
  window.addEventListener('mousedown', pressed, true);
  window.addEventListener('click', keepFromOthers, true);
  window.addEventListener('dblclick', (event) => first && event.stopImmediatePropagation(), true);
}

/**
 * To be called once for a page. An Enter that is still held when the focus has moved does nothing there: it would answer
 * the question that it has just asked, or write blank lines into the chapter that it has opened. With Ctrl it is a
 * command, such as to keep a passage, and meant once. So is Escape, of which a second one throws the passage away.
 */
export function keepHeldKeysFromOthers(): void {
  let first: EventTarget | null = null;
  const pressed = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    const isMeantOnce = event.key === 'Escape' || event.ctrlKey || event.metaKey;
    if (!event.repeat) first = isMeantOnce ? null : event.target;
    else if (event.target !== first) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  window.addEventListener('keydown', pressed, true);
}
