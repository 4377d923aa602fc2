import { beforeEach, describe, expect, test } from 'vitest';
import type { BoardDocument, CanvasPage, OutlinePresetData } from '#shared/records/board';
import { HeldBridge } from '../../tests/held-bridge';
import { useBoardStore } from './board-store';

const page = (id: string, name = id): CanvasPage => ({
  id,
  name,
  edgeStyle: 'smooth',
  frames: [],
  placements: [],
  edges: [],
});
const boardOf = (...pages: CanvasPage[]): BoardDocument => ({
  version: 3,
  updatedAt: '2026-01-01T00:00:00.000Z',
  activePageId: pages[0]!.id,
  pages,
});
const outline = (summariesByRelPath: Record<string, string>): OutlinePresetData => ({
  sourceDir: '大纲',
  tree: [],
  summariesByRelPath,
});

const store = useBoardStore.getState;
const names = () => store().board?.pages.map(({ name }) => name);
const add = (id: string) => store().patchBoard([{ op: 'upsertPage', page: page(id) }]);

let bridge: HeldBridge;
beforeEach(async () => {
  bridge = new HeldBridge();
  store().clearBoard();
  store().initBoardSubscription();
  void store().loadBoard('a', '/a');
  await bridge.answer('board:read', boardOf(page('1')));
  await bridge.answer('board:getOutlinePresetData', outline({ 甲: '旧', 乙: '乙' }));
});

describe('two changes under way', () => {
  const [one, both] = [boardOf(page('1'), page('2')), boardOf(page('1'), page('2'), page('3'))];

  test('both stay in view while the back end tells of the first', async () => {
    const changes = [add('2'), add('3')];
    expect(names()).toEqual(['1', '2', '3']);
    await bridge.push('board:changed', { bookId: 'a', bookRoot: '/a', board: one });
    await bridge.answer('board:patch', one);
    expect(names()).toEqual(['1', '2', '3']);
    expect(store().saveStatus).toBe('saving');
    const theirs = boardOf(page('1'), page('2'), page('3'), page('4'));
    await bridge.push('board:changed', { bookId: 'a', bookRoot: '/a', board: both });
    await bridge.push('board:changed', { bookId: 'a', bookRoot: '/a', board: theirs });
    await bridge.answer('board:patch', both);
    expect(await Promise.all(changes)).toEqual([true, true]);
    expect(store()).toMatchObject({ board: theirs, saveStatus: 'saved' });
  });

  test('the newest answer is shown, also when it comes first', async () => {
    void add('2');
    void add('3');
    await bridge.answer('board:patch', both, 1);
    await bridge.answer('board:patch', one);
    expect(store().board).toEqual(both);
  });

  test('a refused one is taken back and told, and the other stays', async () => {
    const refused = add('2');
    void add('3');
    await bridge.refuse('board:patch', '磁盘已满');
    expect(await refused).toBe(false);
    await bridge.answer('board:patch', boardOf(page('1'), page('3')));
    expect(names()).toEqual(['1', '3']);
    expect(store()).toMatchObject({ saveStatus: 'error', error: '磁盘已满' });
    await bridge.push('board:changed', { bookId: 'a', bookRoot: '/a', board: both });
    expect(store()).toMatchObject({ saveStatus: 'idle', error: null });
  });
});

test('another book shows nothing of the one before, and takes no changes until its board is there', async () => {
  const late = add('2');
  void store().loadBoard('b', '/b');
  expect(store()).toMatchObject({ board: null, loading: true, summariesByRelPath: {} });
  expect(await add('3')).toBe(false);
  await bridge.answer('board:patch', boardOf(page('1'), page('2')));
  expect(await late).toBe(false);
  await bridge.push('board:changed', { bookId: 'a', bookRoot: '/a', board: boardOf(page('1')) });
  expect(store().board).toBeNull();
  await bridge.answer('board:read', boardOf(page('b')));
  expect(store()).toMatchObject({ bookRoot: '/b', loading: false });
  expect(names()).toEqual(['b']);
});

test('the book in view keeps its board while it is read again', async () => {
  void store().loadBoard('a', '/a/');
  expect(store()).toMatchObject({ loading: false, board: { pages: [{ id: '1' }] } });
  await bridge.refuse('board:read', '读取失败');
  expect(names()).toEqual(['1']);
});

test('summaries gather from every outline that is read', async () => {
  void store().loadOutlinePresetData('a', '/a');
  await bridge.answer('board:getOutlinePresetData', outline({ 甲: '新' }));
  expect(store().summariesByRelPath).toEqual({ 甲: '新', 乙: '乙' });
});

test('a focused node brings its page forward, when the board has it', async () => {
  void add('2');
  await bridge.answer('board:patch', boardOf(page('1'), page('2')));
  store().focusBoardTarget('gone', ['n']);
  expect(store().pendingFocusTarget).toMatchObject({ pageId: 'gone', nodeIds: ['n'] });
  expect(bridge.waiting('board:patch')).toEqual([]);
  store().focusBoardTarget('2', ['n']);
  expect(store().board?.activePageId).toBe('2');
  expect(bridge.waiting('board:patch')).toMatchObject([{ ops: [{ op: 'setActivePage', id: '2' }] }]);
});
