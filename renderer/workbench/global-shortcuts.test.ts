import { expect, test } from 'vitest';
import { matchGlobalWorkbenchShortcut } from './global-shortcuts';

const NO_KEYS = { ctrlKey: false, metaKey: false, shiftKey: false, altKey: false, defaultPrevented: false };
const ctrlKey = true;
const metaKey = true;
const shiftKey = true;
const altKey = true;

test.each([
  ['p', { ctrlKey }, 'command-palette'],
  ['P', { metaKey }, 'command-palette'],
  ['P', { ctrlKey, shiftKey }, null],
  ['p', { ctrlKey, altKey }, null],
  ['p', { altKey }, null],
  ['F', { ctrlKey, shiftKey }, 'sidebar-search'],
  ['K', { ctrlKey, shiftKey }, 'sidebar-kb'],
  ['b', { altKey }, 'toggle-board'],
  ['∫', { altKey }, null],
  ['F11', {}, 'toggle-focus'],
  ['F11', { ctrlKey, shiftKey }, 'toggle-focus'],
  ['Enter', { metaKey, shiftKey }, 'toggle-focus'],
  ['s', { ctrlKey }, 'save-active'],
  ['s', { ctrlKey, defaultPrevented: true }, null],
  ['Escape', {}, 'escape'],
  ['Escape', { shiftKey }, null],
])('%s with %j', (key, modifiers, action) =>
  expect(matchGlobalWorkbenchShortcut({ ...NO_KEYS, ...modifiers, key })).toBe(action),
);
