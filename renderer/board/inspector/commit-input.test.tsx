// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { saveHeldBackEdits } from '../../state/held-back-edits';
import { CommitInput } from './commit-input';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * The arrows name `press` and `root` before either is set, which works because they run only
 * inside a test.
 */
const leave = {
  Enter: (field: HTMLInputElement) => void press(field, 'Enter'),
  Escape: (field: HTMLInputElement) => void press(field, 'Escape'),
  'a press elsewhere': (field: HTMLInputElement) => field.blur(),
  'the end of the page': () => root.render(null),
  'the close of the window': () => saveHeldBackEdits(),
};
let root: ReturnType<typeof createRoot>;

/**
 * React listens at the root container, so a key event that did not bubble would never reach
 * `onKeyDown`.
 */
const press = (field: HTMLInputElement, key: string) =>
  field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));

test.each([
  ['Enter', '因果', ['因果']],
  ['Enter', '旧', []],
  ['Escape', '因果', []],
  ['a press elsewhere', '因果', ['因果']],
  ['the end of the page', '因果', ['因果']],
  ['the close of the window', '因果', ['因果']],
] as const)('a field that is left by %s with %j saves %j', async (way, text, saved) => {
  root = createRoot(document.body.appendChild(document.createElement('div')));
  const onCommit = vi.fn();
  await act(async () => root.render(<CommitInput value="旧" onCommit={onCommit} placeholder="" ariaLabel="" />));
  const field = document.querySelector('input')!;
  field.focus();
  // React wraps the `value` setter on the element itself. After a plain assignment it would take
  // the following input event for no change, and `onChange` would not run.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text);
  await act(async () => void field.dispatchEvent(new Event('input', { bubbles: true })));
  await act(async () => leave[way](field));
  // The unmount commits once more, so this also shows that a text saved at Enter is not saved a
  // second time.
  await act(async () => root.render(null));
  expect(onCommit.mock.calls.flat()).toEqual(saved);
});
