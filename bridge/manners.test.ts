// @vitest-environment happy-dom
import { beforeAll, expect, test, vi } from 'vitest';
import { keepBrowserOut } from './manners';

const hasFocus = vi.spyOn(document, 'hasFocus');
beforeAll(() => keepBrowserOut('linux', { openWindow: () => {}, edit: () => {} }));

const isRefused = (event: Event) => !window.dispatchEvent(event);
const key = (key: string) => new KeyboardEvent('keydown', { key, ctrlKey: true, cancelable: true });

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
