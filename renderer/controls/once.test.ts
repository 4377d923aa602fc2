// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { keepDoubleClicksFromButtons } from './once';

test('two presses that begin on a button are no double click on what lies there at the second', () => {
  keepDoubleClicksFromButtons();
  document.body.innerHTML = '<button><svg></svg></button><main></main>';
  const main = document.querySelector('main')!;
  const doubled = vi.fn();
  main.addEventListener('dblclick', doubled);
  const pressTwice = (first: Element) => {
    first.dispatchEvent(new MouseEvent('mousedown', { detail: 1, bubbles: true }));
    main.dispatchEvent(new MouseEvent('mousedown', { detail: 2, bubbles: true }));
    main.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
  };
  pressTwice(document.querySelector('svg')!);
  expect(doubled).not.toHaveBeenCalled();
  pressTwice(main);
  expect(doubled).toHaveBeenCalledOnce();
});
