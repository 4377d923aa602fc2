import { isDeepStrictEqual } from 'node:util';
import { createEmptyBoard, validateBoardV3 } from '#shared/board/document';
import type { BoardDocument, CanvasPage } from '#shared/records/board';
import type { CardCollection } from '#shared/records/cards';
import { isPlainObject } from '#shared/values';
import { attempt } from '../../attempt';
import { BOARD_REL_PATH, CARDS_REL_PATH } from '../../book';
import type { CheckpointRecord } from './record';

/**
 * What the text of the file would be now had this write not happened: null when there was no file before, undefined
 * when somebody has changed since what was written. The board and the cards of a book are one file each. Of these only
 * what the write has changed goes back, and all else stays as it is now.
 */
export function textWithout(write: CheckpointRecord, now: string): string | null | undefined {
  const { relPath, existedBefore, beforeContent, afterContent } = write;
  if (now === afterContent) return existedBefore ? beforeContent : null;
  const takeOut = { [BOARD_REL_PATH]: boardWithout, [CARDS_REL_PATH]: cardsWithout }[relPath];
  if (!takeOut) return undefined;
  const before = existedBefore ? beforeContent : 'null';
  return attempt(() => JSON.stringify(takeOut(JSON.parse(before), JSON.parse(afterContent), JSON.parse(now))));
}

const cardsWithout = (before: CardCollection | null, after: CardCollection, now: CardCollection) => ({
  ...now,
  cards: without(before?.cards ?? [], after.cards, now.cards),
});

function boardWithout(before: BoardDocument | null, after: BoardDocument, now: BoardDocument): BoardDocument {
  const pages = without((before ?? createEmptyBoard()).pages, after.pages, now.pages);
  const edgesNow = new Set(now.pages.flatMap(({ edges }) => edges));
  const losesEdge = ({ placements, edges }: CanvasPage) => {
    const ends = new Set(placements.map(({ id }) => id));
    return edges.some((edge) => edgesNow.has(edge) && !(ends.has(edge.source) && ends.has(edge.target)));
  };
  if (pages.some(losesEdge)) throw new Error('an edge was drawn to what would go');
  const shown = pages.find(({ id }) => id === now.activePageId) ?? pages[0];
  return validateBoardV3({ ...now, activePageId: shown?.id, pages });
}

/** Takes the step from `before` to `after` out of `now`. Throws when what it changed was changed again since. */
function without<T>(before: T, after: T, now: T): T {
  if (isDeepStrictEqual(now, after)) return before;
  if (isDeepStrictEqual(before, after)) return now;
  const [old, written, current] = [partsOf(before), partsOf(after), partsOf(now)];
  const keys = [...current.keys()];
  // What was removed returns to its place.
  for (const [place, key] of [...old.keys()].entries()) if (!current.has(key)) keys.splice(place, 0, key);
  const parts = [...new Set([...keys, ...written.keys()])]
    .map((key) => [key, without(old.get(key), written.get(key), current.get(key))] as const)
    .filter(([, part]) => part !== undefined);
  return (Array.isArray(now) ? parts.map(([, part]) => part) : Object.fromEntries(parts)) as T;
}

/** The records of a list by their ids, and the fields of a record. Anything else is changed only as a whole. */
function partsOf(value: unknown): Map<string, unknown> {
  if (Array.isArray(value) && value.every(isRecord)) return new Map(value.map((each) => [each.id, each]));
  if (isRecord(value)) return new Map(Object.entries(value));
  throw new Error('changed since');
}

const isRecord = (value: unknown): value is { id: string } => isPlainObject(value) && typeof value.id === 'string';
