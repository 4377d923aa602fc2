// @vitest-environment happy-dom
import { beforeAll, expect, test, vi } from 'vitest';
import { isBrowserShortcut, keepBrowserOut } from './manners';

const hasFocus = vi.spyOn(document, 'hasFocus');
beforeAll(() => keepBrowserOut('linux', { openWindow: () => {}, edit: () => {}, quit: () => {} }));

const isRefused = (event: Event) => !window.dispatchEvent(event);
const key = (key: string, modifier = 'ctrlKey') =>
  new KeyboardEvent('keydown', { key, [modifier]: true, cancelable: true });

function turnedWheel(): WheelEvent {
  const event = new WheelEvent('wheel', { cancelable: true });
  Object.defineProperty(event, 'ctrlKey', { value: true });
  return event;
}

test('the first turn of the wheel enlarges nothing, even when Control was pressed in another window', () => {
  hasFocus.mockReturnValue(false);
  window.dispatchEvent(new Event('blur'));
  expect(isRefused(turnedWheel())).toBe(true);
});

test('Control and 0 bring a page back to its size; the other keys for that do nothing', () => {
  expect(['0', '+', '-'].map((name) => isRefused(key(name)))).toEqual([false, true, true]);
});

test('Shift and F10 open the menu of the page, F10 alone or with Control nothing', () => {
  expect(['shiftKey', 'ctrlKey', ''].map((modifier) => isRefused(key('F10', modifier)))).toEqual([false, true, true]);
});

test.each([
  ['⌘Q, which ends all windows', 'q', {}, true],
  ['⌘H', 'h', {}, false],
  ['⌘←', 'ArrowLeft', {}, false],
  ['⌃⌘F, which fills the screen', 'f', { ctrlKey: true }, false],
  ["⌥⌘I, which opens the browser's tools", 'ˆ', { altKey: true, code: 'KeyI' }, true],
  ['⌘Y, which opens its history', 'y', {}, true],
  ['⌥⌘H', '˙', { altKey: true, code: 'KeyH' }, false],
])('on macOS, %s', (_, name, more, refused) => {
  expect(isBrowserShortcut(new KeyboardEvent('keydown', { key: name, metaKey: true, ...more }), true)).toBe(refused);
});
