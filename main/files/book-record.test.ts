import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { BookRecord } from './book-record';

test('a record is parsed and checked again only when another program has written it', () => {
  const book = temporaryFolder();
  const validate = vi.fn((stored: unknown) => stored as { cards: { id: string }[] });
  const cards = new BookRecord('cards.json', validate);
  expect(cards.read(book)).toBeUndefined();

  const written = { cards: [{ id: 'a' }] };
  expect(cards.write(book, written)).toMatchObject({ relPath: '.quilvane/cards.json', existedBefore: false });
  expect(cards.read(book)).toBe(written);
  expect(() => (written.cards[0]!.id = 'b')).toThrow('read only');
  expect(validate).not.toHaveBeenCalled();

  writeFileSync(join(book, '.quilvane/cards.json'), '{"cards":[]}');
  expect(cards.read(book)).toEqual({ cards: [] });
  expect(cards.read(book)).toBe(cards.read(book));
  expect(validate).toHaveBeenCalledOnce();
});
