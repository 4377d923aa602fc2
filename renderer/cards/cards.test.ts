import { expect, test } from 'vitest';
import { applyUncheckedPatch } from '#shared/board/patch';
import type { BoardDocument } from '#shared/records/board';
import type { BookCard, CardOrigin } from '#shared/records/cards';
import type { WorkspaceSnapshot, WorkspaceTreeNode } from '#shared/records/workspace';
import { filterCards, sortCards } from './card-filter';
import { buildSparklinePath, formatOriginLabel } from './card-origin';
import { withoutCard } from './delete-card';
import { collectExportableBookDirectories, pickDefaultExportDirectory } from './export-folders';
import { parseTagsInput } from './tags-field';

test('tags are words between blanks and commas, each once, twelve at most', () => {
  expect(parseTagsInput('甲, 乙，丙　　甲 ')).toEqual(['甲', '乙', '丙']);
  expect(parseTagsInput('a b c d e f g h i j k l m n')).toHaveLength(12);
});

test.each<[CardOrigin, string]>([
  [{ kind: 'manual' }, ''],
  [{ kind: 'doc-excerpt', relPath: '正文/第一卷/第三章.md', anchorSnippet: '', createdAtLine: 42 }, '第三章:42'],
  [{ kind: 'doc-excerpt', relPath: '正文/第一卷/第三章.md', anchorSnippet: '' }, '第三章'],
  [{ kind: 'storyline-export', pageId: '', pageName: '主线', nodeIds: [] }, '故事线 · 主线'],
])('a card from %j is labelled %j', (origin, label) => {
  expect(formatOriginLabel(origin)).toBe(label);
});

test('a sparkline stays in its box, and needs two points', () => {
  expect(buildSparklinePath([{ x: 0, y: 0 }])).toBe('');
  expect(buildSparklinePath([{ x: -1, y: 0 }, { x: 1, y: 7 }])).toBe('M0.0,15.0 L52.0,1.0'); // biome-ignore format: a pair
});

const card = (id: string, fields: Partial<BookCard> = {}): BookCard => ({
  id,
  title: id,
  content: '',
  color: 'yellow',
  tags: [],
  origin: { kind: 'manual' },
  createdAt: '',
  updatedAt: '',
  ...fields,
});
const ALL = { query: ' ', color: 'all', origin: 'all' };

test('floating cards come first, then those kept on top, then the latest edited', () => {
  const cards = [
    card('old', { updatedAt: '1' }),
    card('new', { updatedAt: '2' }),
    card('top', { updatedAt: '1', pinnedTop: true }),
    card('floating', { updatedAt: '0' }),
  ];
  expect(sortCards(cards, ['floating']).map(({ id }) => id)).toEqual(['floating', 'top', 'new', 'old']);
});

test.each([
  [{ query: 'LAMP' }, ['tagged']],
  [{ query: '#lamp' }, []],
  [{ color: 'blue' }, ['blue']],
  [{ origin: 'doc-whole' }, ['whole']],
])('of the cards %j finds %j', (filter, found) => {
  const origin = { kind: 'doc-whole', relPath: 'a.md' } as const;
  const cards = [card('tagged', { tags: ['lamp'] }), card('blue', { color: 'blue' }), card('whole', { origin })];
  expect(filterCards(cards, { ...ALL, ...filter }).map(({ id }) => id)).toEqual(found);
});

test('a deleted card leaves every page with the lines that led to it, and nothing else changes', () => {
  const place = (id: string, cardId: string) => ({ id, cardId, position: { x: 0, y: 0 } });
  const line = (source: string, target: string) => ({ id: source + target, source, target });
  const page = { name: '页', edgeStyle: 'smooth' as const, frames: [] };
  const board: BoardDocument = {
    version: 3,
    updatedAt: '',
    activePageId: '1',
    pages: [
      {
        ...page,
        id: '1',
        placements: [place('a', 'gone'), place('b', 'gone'), place('c', 'kept'), place('d', 'kept')],
        edges: [line('a', 'c'), line('c', 'd'), line('d', 'b')],
      },
      { ...page, id: '2', placements: [place('e', 'kept')], edges: [] },
    ],
  };
  const [first, second] = board.pages;
  expect(applyUncheckedPatch(board, withoutCard(board, 'gone')).pages).toEqual([
    { ...first, placements: [place('c', 'kept'), place('d', 'kept')], edges: [line('c', 'd')] },
    second,
  ]);
});

test('cards become documents among the notes of their own book, never in the manuscript or hidden folders', () => {
  const folder = (relPath: string, ...children: WorkspaceTreeNode[]): WorkspaceTreeNode => ({
    id: relPath,
    relPath,
    name: relPath.slice(relPath.lastIndexOf('/') + 1),
    kind: 'folder',
    children,
  });
  const book = { id: '甲', title: '甲', bookRoot: '/v/甲', workspaceMode: 'vault' as const };
  const snapshot: WorkspaceSnapshot = {
    workspaceRoot: '/v',
    workspaceName: 'v',
    mode: 'vault',
    books: [book],
    tree: [
      folder(
        '甲',
        folder('甲/正文', folder('甲/正文/设定')),
        folder('甲/人物', folder('甲/人物/配角')),
        folder('甲/设定', folder('甲/设定/.archive')),
        folder('甲/草稿'),
      ),
      folder('乙', folder('乙/世界观')),
    ],
  };
  const folders = collectExportableBookDirectories(snapshot, book);
  expect(folders).toEqual(['大纲', '人物', '人物/配角', '设定']);
  expect(pickDefaultExportDirectory(folders)).toBe('大纲');
  expect(pickDefaultExportDirectory([...folders, '大纲/卷纲一'])).toBe('大纲/卷纲一');
});
