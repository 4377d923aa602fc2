/** Also switches, short fields, and the folders of the tree. */
const BUTTONS = 'button, input, [role=button], [role=option], [role^=menuitem], [role=treeitem][aria-expanded]';

/** What is meant to be pressed fast, or held: buttons that go on by a step each time, and the search in a chapter. */
const REPEATING = '[data-repeats], .cm-search :is([name=search], [name=replace], [name=next], [name=prev])';

/** Where the second press selects a word or begins to drag. */
const GRASPED = 'input, [draggable=true]';

const TEXT = 'textarea, [contenteditable=true]';

/** So long (ms) after a letter, somebody is still writing. */
const PAUSE = 2000;

function refuse(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/**
 * To be called once for a page, so that no button has to care for hands that press twice, or a moment too long.
 *
 * The second click of a double one does nothing. It would undo what the first has done, or do it again, even to the next
 * entry, which has moved below the pointer. Nor does it reach what lies there when the button has gone, such as the board,
 * which makes a card of it, or a chapter, which selects a word that the next key replaces.
 *
 * A key that is held does nothing where the focus has gone since: Enter would answer the question that it has just asked,
 * or write blank lines into the chapter that it has opened, and Delete would close every tab. Outside of a text, Enter is
 * meant once; so it is with Ctrl, for it may keep a passage, and so is Escape, of which a second one throws the passage
 * away.
 *
 * Whoever types letters where no text is believes to write. The blank behind them, Enter and Backspace then neither press
 * the button that has the focus nor close its tab.
 *
 * Keys that choose or give up a word of an input method do nothing else in a field. On a Mac the page hears of them by name.
 */
export function pressOnce(): void {
  let first: Element | null = null;
  const pressed = (event: MouseEvent) => {
    const { type, detail, target } = event;
    const button = target instanceof Element ? target.closest(BUTTONS) : null;
    if (detail < 2) {
      if (type === 'mousedown') first = button;
      return;
    }
    const isMeant = !button || button.matches(REPEATING) || (type === 'mousedown' && button.matches(GRASPED));
    if (button !== first || !isMeant) refuse(event);
  };
  for (const type of ['mousedown', 'click', 'dblclick'] as const) window.addEventListener(type, pressed, true);

  let goesOnIn: EventTarget | null = null;
  const keyPressed = (event: KeyboardEvent) => {
    const { target, repeat, isComposing, ctrlKey, metaKey } = event;
    // As long as an input method takes the key, it has no other name.
    const key = event.key === 'Process' ? event.code : event.key;
    if (!['Enter', 'Escape', 'Delete', 'Backspace'].includes(key)) return;
    const isCommand = isComposing || ctrlKey || metaKey || !(target as Element).matches(`${TEXT}, ${REPEATING}`);
    if (!repeat) goesOnIn = key === 'Escape' || (key === 'Enter' && isCommand) ? null : target;
    else if (target !== goesOnIn) refuse(event);
  };

  let lostLetterAt = -PAUSE;
  const written = (event: KeyboardEvent) => {
    const { target, key, timeStamp, ctrlKey, metaKey, altKey } = event;
    const isInText = (target as Element).matches(`${TEXT}, input:not([type=checkbox], [type=radio])`);
    if (isInText || ctrlKey || metaKey || altKey) return;
    if (/^\p{L}$/u.test(key)) lostLetterAt = timeStamp;
    else if ([' ', 'Enter', 'Backspace', 'Delete'].includes(key) && timeStamp - lostLetterAt < PAUSE) refuse(event);
  };

  const composed = (event: KeyboardEvent) => {
    const isTaken = event.isComposing || event.keyCode === 229;
    if (isTaken && (event.target as Element).matches('input, textarea')) event.stopImmediatePropagation();
  };
  for (const heard of [keyPressed, written, composed]) window.addEventListener('keydown', heard, true);
}

/**
 * To be called once for a page. What was pressed gets the click also when it has moved below the pointer by then, such as a
 * row or a tab whose place changes because the press has ended the writing of a name elsewhere.
 */
export function pressWhatMoved(): void {
  let down: MouseEvent | null = null;
  const pressed = (event: MouseEvent) => {
    down = event;
  };
  // The browser clicks on whatever holds both the pressed element and the one that lies there now.
  const clicked = (event: MouseEvent) => {
    const button = down?.target instanceof Element && down.target.closest(`${BUTTONS}, [role=tab], [role=treeitem]`);
    if (!down || !button || event.detail === 0 || !(event.target as Element).contains(button.parentElement)) return;
    if (Math.hypot(event.clientX - down.clientX, event.clientY - down.clientY) > STILL) return;
    refuse(event);
    button.dispatchEvent(new MouseEvent('click', event));
  };
  window.addEventListener('mousedown', pressed, true);
  window.addEventListener('click', clicked, true);
}

/** How far (px) a hand may tremble between press and release. */
const STILL = 4;
