// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { keepDoubleClicksFromButtons } from './once';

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
