// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { keepDoubleClicksFromButtons, keepHeldKeysFromOthers } from './once';

test('two presses that begin on a button are neither a click nor a double click on what lies there at the second', () => {
  keepDoubleClicksFromButtons();
  document.body.innerHTML = '<button><svg></svg></button><main></main>';
  const main = document.querySelector('main')!;
  const meant = vi.fn();
  for (const type of ['mousedown', 'click', 'dblclick']) main.addEventListener(type, meant);
  const pressTwice = (first: Element) => {
    first.dispatchEvent(new MouseEvent('mousedown', { detail: 1, bubbles: true }));
    meant.mockClear();
    for (const type of ['mousedown', 'click', 'dblclick']) {
      main.dispatchEvent(new MouseEvent(type, { detail: 2, bubbles: true }));
    }
    return meant.mock.calls.length;
  };
  expect(pressTwice(document.querySelector('svg')!)).toBe(0);
  expect(pressTwice(main)).toBe(3);
});

test('an Enter that is held goes on where it was pressed, and does nothing where the focus has gone since', () => {
  keepHeldKeysFromOthers();
  document.body.innerHTML = '<button>删除</button><button>确认删除</button>';
  const [asking, answering] = document.querySelectorAll('button');
  const isHeard = (button: Element | undefined, repeat: boolean, ctrlKey = false) =>
    button!.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Enter', repeat, ctrlKey, bubbles: true, cancelable: true }),
    );
  expect([isHeard(asking, false), isHeard(asking, true), isHeard(answering, true)]).toEqual([true, true, false]);
  expect([isHeard(answering, false), isHeard(answering, true)]).toEqual([true, true]);
  expect([isHeard(asking, false, true), isHeard(asking, true, true)]).toEqual([true, false]);
});
