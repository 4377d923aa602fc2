// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { InlineExpansion } from './inline-expansion';
import { followReviewKeys } from './review-keys';

const commit = vi.fn();
const onEscape = vi.fn();
let stop = () => {};

/** Presses both keys where `at` is, and those of focus mode, while a draft of the editor "#here" is in review. */
function press(page: string, at: string): string {
  document.body.innerHTML = page;
  const view = { dom: document.querySelector('#here') };
  const state = () => ({ session: { status: 'ready' }, dialog: null });
  stop = followReviewKeys({ pane: () => ({ view }), state, commit, escape: onEscape } as unknown as InlineExpansion);
  for (const init of [
    { key: 'Escape' },
    { key: 'Enter', ctrlKey: true },
    { key: 'Enter', ctrlKey: true, shiftKey: true },
  ]) {
    document.querySelector(at)!.dispatchEvent(new KeyboardEvent('keydown', { ...init, bubbles: true }));
  }
  return [...onEscape.mock.calls.map(() => 'escape'), ...commit.mock.calls.map(() => 'commit')].join(' ');
}

afterEach(() => {
  stop();
  vi.clearAllMocks();
});

const EDITOR =
  '<div id="here"><div class="cm-content"><textarea class="qv-inline-preview-editor"></textarea></div></div>';

test.each([
  ['in the text', EDITOR, '.cm-content', true],
  ['in the draft', EDITOR, 'textarea', true],
  ['on a button elsewhere', `${EDITOR}<button></button>`, 'button', true],
  ['in the dialog that contains the editor', `<dialog open><button></button>${EDITOR}</dialog>`, 'button', true],
  ['in a field elsewhere', `${EDITOR}<input>`, 'input', false],
  ['in another editor', `${EDITOR}<div class="cm-content" id="other"></div>`, '#other', false],
  ['on its own bar', `<div>${EDITOR}<p class="review-bar"></p></div>`, '.review-bar', true],
  ['on the bar of another editor', `${EDITOR}<div><p class="review-bar"></p></div>`, '.review-bar', false],
  ['below a dialog', `${EDITOR}<dialog open></dialog>`, '.cm-content', false],
  ['below a menu', `${EDITOR}<div data-floating></div>`, 'body', false],
])('keys pressed %s', (_, page, at, isMeant) => {
  expect(press(page, at)).toBe(isMeant ? 'escape commit' : '');
});

test.each([
  ['the earlier versions of the chapter', '<aside class="drawer" data-floating></aside>'],
  ['the names for a link', '<div class="cm-tooltip-autocomplete"></div>'],
])('beside %s, Escape closes these, and Ctrl+Enter keeps the draft', (_, open) => {
  expect(press(EDITOR + open, '.cm-content')).toBe('commit');
});
