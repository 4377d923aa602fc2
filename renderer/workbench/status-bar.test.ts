import { expect, test } from 'vitest';
import { formatTotal } from './status-bar';

test.each([
  [9999, '9,999'],
  [10_000, '1.0万'],
  [12_345, '1.2万'],
])('a book of %i words', (words, text) => expect(formatTotal(words)).toBe(text));
