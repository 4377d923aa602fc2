// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { pressOnce, pressWhatMoved } from './presses';

pressOnce();
pressWhatMoved();
document.body.innerHTML = `
  <button id="delete"><svg id="icon"></svg></button>
  <button id="next"></button>
  <label id="words"></label><input id="switch" type="checkbox" />
  <button id="larger" data-repeats></button>
  <input id="field" />
  <textarea id="text"></textarea>
  <main id="board"></main>`;
const element = (id: string) => document.getElementById(id)!;

test.each([
  // The button itself, though the press lies on its sign; whatever has taken its place.
  ['icon', 'delete', []],
  ['delete', 'next', []],
  ['delete', 'board', []],
  ['board', 'delete', []],
  // The browser clicks a switch for its words.
  ['words', 'switch', []],
  ['larger', 'larger', ['mousedown', 'click', 'dblclick']],
  ['field', 'field', ['mousedown']],
  ['board', 'board', ['mousedown', 'click', 'dblclick']],
])('of a double click on #%s, whose second press lies on #%s, that one gets %j', (first, second, expected) => {
  const press = (id: string, detail: number) =>
    ['mousedown', 'click', ...(detail > 1 ? ['dblclick'] : [])].filter((type) =>
      element(id).dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true })),
    );
  expect(press(first, 1)).toEqual(['mousedown', 'click']);
  expect(press(second, 2)).toEqual(expected);
});

test.each([
  ['text', 'text', {}, true],
  ['larger', 'larger', {}, true],
  ['delete', 'delete', {}, false],
  ['delete', 'text', {}, false],
  ['text', 'delete', {}, false],
  ['text', 'text', { ctrlKey: true }, false],
  ['text', 'text', { key: 'Escape' }, false],
  ['field', 'field', { key: 'Backspace', ctrlKey: true }, true],
  ['delete', 'next', { key: 'Delete' }, false],
])('a key that is held on #%s, and by then on #%s with %j, goes on: %j', (first, then, keys, goesOn) => {
  const isHeard = (id: string, repeat: boolean) =>
    element(id).dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Enter', repeat, bubbles: true, cancelable: true, ...keys }),
    );
  expect([isHeard(first, false), isHeard(then, true)]).toEqual([true, goesOn]);
});

test.each([
  ['Backspace', true],
  // It would send the message whose last word it has just ended.
  ['Enter', false],
])('%s that is held when an input method has nothing more to do with it goes on: %j', (code, goesOn) => {
  const press = (keys: KeyboardEventInit) =>
    element('text').dispatchEvent(new KeyboardEvent('keydown', { code, cancelable: true, bubbles: true, ...keys }));
  press({ key: 'Escape' });
  press({ key: 'Process', isComposing: true });
  expect(press({ key: code, repeat: true })).toBe(goesOn);
});

test('words that are typed at a button press nothing, those of a field and a pause later do', () => {
  const isHeard = (id: string, ...keys: string[]) =>
    keys.map((key) => {
      const press = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
      return element(id).dispatchEvent(press);
    });
  expect(isHeard('delete', ' ', 'n', 'i', ' ', 'Enter')).toEqual([true, true, true, false, false]);
  // Whatever has the focus by then.
  expect([isHeard('next', 'Enter'), isHeard('field', ' '), isHeard('text', 'n', ' ')]).toEqual([
    [false],
    [true],
    [true, true],
  ]);
  vi.spyOn(KeyboardEvent.prototype, 'timeStamp', 'get').mockReturnValueOnce(performance.now() + 2500);
  expect(isHeard('delete', ' ')).toEqual([true]);
});

test('what was pressed gets the click though it has moved, unless the hand has left it', () => {
  const clicked = vi.fn();
  element('next').onclick = clicked;
  for (const clientX of [2, 40]) {
    element('next').dispatchEvent(new MouseEvent('mousedown', { detail: 1, bubbles: true }));
    // Below the pointer lies another button now.
    document.body.dispatchEvent(new MouseEvent('click', { detail: 1, clientX, bubbles: true }));
  }
  expect(clicked).toHaveBeenCalledOnce();
});
