import { BookConfigValidationError } from '../book-validation';
import type { CanvasPage } from '../records/board';
import { isPlainObject } from '../values';

/** The records with one replaced in its place, or added at the end. */
export function upsertById<T extends { id: string }>(records: readonly T[], record: T): T[] {
  const index = records.findIndex(({ id }) => id === record.id);
  return index < 0 ? [...records, record] : records.with(index, record);
}

/** The page without a placement and without the edges that touch it. */
export const removePlacementFromPage = (page: CanvasPage, id: string): CanvasPage => ({
  ...page,
  placements: page.placements.filter((placement) => placement.id !== id),
  edges: page.edges.filter((edge) => edge.source !== id && edge.target !== id),
});

/** What an operation brings along; its fields are checked with the whole board. */
export function carried<T>(record: T): T {
  if (!isPlainObject(record)) throw invalidPatch('Invalid patch operation');
  return record;
}

export const invalidPatch = (message: string) => new BookConfigValidationError('INVALID_BOARD_PATCH', message);
