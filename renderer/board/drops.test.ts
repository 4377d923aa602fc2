/*
 * Drops made-up files on the canvas and checks what is then asked of the bridge: one new card for
 * a document of the open book, nothing for other payloads. The stores outlive a single test, so
 * the book, the empty board and the one known summary are set anew before each, together with a
 * fresh bridge.
 */
import type { DragEvent } from 'react';
import { beforeEach, expect, test } from 'vitest';
import { createEmptyBoard } from '#shared/board/document';
import type { WorkspaceSnapshot } from '#shared/records/workspace';
import { allSettled, HeldBridge } from '../../tests/held-bridge';
import { FILE_DND_MIME, type FileDragPayload } from '../books/tree/file-drag';
import { useBoardStore } from '../state/board-store';
import { useCardStore } from '../state/card-store';
import { useWorkspaceStore } from '../state/workspace-store';
import { useStorylineCanvasState } from './canvas-state';
import { handleDrop } from './canvas-transfer';

let bridge: HeldBridge;

/**
 * Answers with an empty string for other types, as a browser does for data that a drag does not
 * carry. The wait lets requests made after `handleDrop` has returned be seen too.
 */
async function drop(payload: unknown): Promise<void> {
  const getData = (type: string) => (type === FILE_DND_MIME ? JSON.stringify(payload) : '');
  handleDrop({ dataTransfer: { getData }, preventDefault() {}, clientX: 0, clientY: 0 } as unknown as DragEvent);
  await allSettled();
}
const file = (book: string, name = '总纲.md'): FileDragPayload => ({
  bookRoot: `/库/${book}`,
  bookRelPath: `大纲/${name}`,
  name,
});

beforeEach(() => {
  bridge = new HeldBridge();
  const book = { bookId: '甲', bookRoot: '/库/甲' };
  const board = createEmptyBoard('1');
  useWorkspaceStore.setState({
    activeBookId: '甲',
    snapshot: { mode: 'vault', books: [{ id: '甲', bookRoot: '/库/甲' }] } as unknown as WorkspaceSnapshot,
  });
  useCardStore.setState({ ...book, cards: [] });
  // The summary's key equals the path that `file` gives by default; the card's content in the
  // first test comes from here.
  useBoardStore.setState({
    ...book,
    board,
    summariesByRelPath: { '大纲/总纲.md': '灯又亮了' },
  });
  const flow = { screenToFlowPosition: () => ({ x: 10.4, y: 20 }) };
  useStorylineCanvasState.setState({ pageId: board.activePageId, flow: flow as never });
});

test('a document of the book becomes a card with its summary', async () => {
  await drop(file('甲'));
  expect(bridge.waiting('cards:upsert').map(({ input }) => input)).toEqual([
    { title: '总纲', content: '灯又亮了', color: 'yellow', origin: { kind: 'doc-whole', relPath: '大纲/总纲.md' } },
  ]);
});

// The first payload differs from the accepted one in `bookRoot` alone, so the relative path cannot
// be what turns it away.
test.each([
  ['a document of another book, at the same place', file('乙')],
  ['what is no document', file('甲', '图.canvas')],
  ['what makes no sense', { bookRelPath: 7 }],
])('%s is left alone', async (_, payload) => {
  await drop(payload);
  expect(bridge.asked).toEqual([]);
});
