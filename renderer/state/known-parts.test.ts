import { expect, test } from 'vitest';
import { withKnownParts } from './known-parts';

test('only what has changed is new', () => {
  const known = {
    pages: [
      { id: 'a', at: { x: 1 } },
      { id: 'b', at: { x: 2 } },
    ],
    name: '旧',
  };
  expect(withKnownParts(known, structuredClone(known))).toBe(known);

  const sent = { pages: [{ id: 'a', at: { x: 1 } }, { id: 'b', at: { x: 3 } }, { id: 'c' }] };
  const shown = withKnownParts(known, sent);
  expect(shown).toEqual(sent);
  expect(shown.pages[0]).toBe(known.pages[0]);
  expect(shown.pages[1]).not.toBe(known.pages[1]);
});
