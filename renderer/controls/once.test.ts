// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { keepDoubleClicksFromButtons } from './once';

test('two presses that begin on a button are neither a click nor a double click on what lies there at the second', () => {
  keepDoubleClicksFromButtons();
  document.body.innerHTML = '<button><svg></svg></button><main></main>';
  const main = document.querySelector('main')!;
  const [clicked, doubled] = [vi.fn(), vi.fn()];
  main.addEventListener('click', clicked);
  main.addEventListener('dblclick', doubled);
  const pressTwice = (first: Element) => {
    first.dispatchEvent(new MouseEvent('mousedown', { detail: 1, bubbles: true }));
    for (const type of ['mousedown', 'click']) main.dispatchEvent(new MouseEvent(type, { detail: 2, bubbles: true }));
    main.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
  };
  pressTwice(document.querySelector('svg')!);
  expect([clicked, doubled].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
  pressTwice(main);
  expect([clicked, doubled].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});
