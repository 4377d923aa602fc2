/*
 * Checks that an announcement carries what the book holds when it is sent: the assistant's changes
 * are announced first, the writer's follow at once, and the payloads must show both.
 */
import { expect, test, vi } from 'vitest';
import { createEmptyPage } from '#shared/board/document';
import { temporaryFolder } from '../../tests/temporary-folder';
import { VaultBookAdapter } from '../book';
import type { MainWindowManager } from '../windows';
import { announceChange } from './book-changes';

test('what the writer does before the windows hear of a change stays in sight', async () => {
  const adapter = new VaultBookAdapter(temporaryFolder());
  const broadcastToBookWindows = vi.fn();
  const windows = { broadcastToBookWindows } as unknown as MainWindowManager;
  const addPage = (id: string) => adapter.patchBoard([{ op: 'upsertPage', page: createEmptyPage(id, id) }]);

  for (const { snapshot } of [addPage('助手'), adapter.upsertCard({ title: '助手' })]) {
    announceChange(windows, { adapter, bookId: '书' }, snapshot.relPath);
  }
  // These run in the same turn as the loop, before a setImmediate callback can, so the board and
  // cards that the callbacks read already hold the writer's page and card.
  addPage('作者');
  adapter.upsertCard({ title: '作者' });

  await vi.waitFor(() => expect(broadcastToBookWindows).toHaveBeenCalledTimes(2));
  const [board, cards] = broadcastToBookWindows.mock.calls.map(([, , payload]) => payload);
  expect(board).toMatchObject({ board: { pages: [{}, { id: '助手' }, { id: '作者' }] } });
  expect(cards).toMatchObject({ collection: { cards: [{ title: '作者' }, { title: '助手' }] } });
});
