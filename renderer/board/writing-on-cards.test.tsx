// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { BoardDocument } from '#shared/records/board';
import type { BookCard } from '#shared/records/cards';
import { HeldBridge } from '../../tests/held-bridge';
import { useBoardStore } from '../state/board-store';
import { useCardStore } from '../state/card-store';
import { saveHeldBackEdits } from '../state/held-back-edits';
import { useOverlayStore } from '../state/overlay-store';
import { useWorkspaceStore } from '../state/workspace-store';
import { BoardDrawerPanel } from './board-drawer-panel';
import { handleChangeCardColor, handleStartInlineEdit } from './card-actions';
import { StorylineCanvas } from './storyline-canvas';

const card = (fields: Partial<BookCard> = {}): BookCard => ({
  id: 'card-1',
  title: '借火',
  content: '台风前夜。',
  color: 'yellow',
  tags: [],
  origin: { kind: 'manual' },
  createdAt: '',
  updatedAt: '',
  ...fields,
});
const page = (id: string) => ({ id, name: id, edgeStyle: 'polyline' as const, frames: [], placements: [], edges: [] });
const placement = { id: 'pl-1', cardId: 'card-1', position: { x: 0, y: 0 } };
const board: BoardDocument = {
  version: 3,
  updatedAt: '1',
  activePageId: 'page-1',
  pages: [{ ...page('page-1'), placements: [placement] }, page('page-2')],
};

let bridge: HeldBridge;
let root: Root;
const show = (index: number) => act(async () => root.render(<StorylineCanvas page={board.pages[index]!} />));
const area = () => document.querySelector<HTMLTextAreaElement>('[aria-label=卡片内容]');
const saves = () => bridge.waiting('cards:upsert').map(({ bookRoot, input }) => ({ bookRoot, ...input }));
const saved = (fields: Partial<BookCard>) =>
  act(() =>
    bridge.answer('cards:upsert', {
      card: card(fields),
      collection: { version: 1, updatedAt: '', cards: [card(fields)] },
    }),
  );

async function write(text: string): Promise<void> {
  if (!area()) await act(async () => handleStartInlineEdit('pl-1'));
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(area(), text);
  await act(async () => void area()!.dispatchEvent(new Event('input', { bubbles: true })));
}
const press = (key: string, ctrlKey = false) =>
  act(async () => void area()!.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey, bubbles: true })));

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  bridge = new HeldBridge();
  const book = { bookId: 'a', bookRoot: '/a', loading: false, error: null };
  useCardStore.setState({ ...book, cards: [card()] });
  useBoardStore.setState({ ...book, board });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  await show(0);
});
afterEach(async () => {
  await act(async () => root.unmount());
  while (saves().length > 0) await saved(saves()[0]!);
});

test('what was written on a card is saved when its page disappears, into the book in which it was begun', async () => {
  await write('台风前夜，父亲出海。');
  act(() => useCardStore.setState({ bookId: 'b', bookRoot: '/b', cards: [] }));
  await show(1);
  expect(saves()).toEqual([{ bookRoot: '/a', id: 'card-1', content: '台风前夜，父亲出海。', mustExist: true }]);
});

test('the window asks for it before it closes, and Escape alone drops it', async () => {
  await write('写了一半');
  void saveHeldBackEdits();
  expect(saves()).toMatchObject([{ content: '写了一半' }]);
  await saved({ content: '写了一半' });
  // The window stayed open after all.
  await write('写了一半，又写');
  await press('Enter', true);
  expect(saves()).toMatchObject([{ content: '写了一半，又写' }]);
  await saved({ content: '写了一半，又写' });
  await write('不要了');
  await press('Escape');
  expect([area(), saves()]).toEqual([null, []]);
});

test('a card is saved while it is still being written, and Escape brings its former text back', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await write('父亲');
  await write('父亲出海');
  expect(saves()).toEqual([]);
  await act(() => vi.advanceTimersByTimeAsync(4000));
  expect(saves()).toMatchObject([{ content: '父亲出海' }]);
  await saved({ content: '父亲出海' });
  expect(area()!.value).toBe('父亲出海');
  await press('Escape');
  expect(saves()).toEqual([{ bookRoot: '/a', id: 'card-1', content: '台风前夜。', mustExist: true }]);
});

test('a card is saved at once when the writer goes to another window, which may show it too', async () => {
  await write('父亲出海');
  act(() => void window.dispatchEvent(new Event('blur')));
  expect(saves()).toMatchObject([{ content: '父亲出海' }]);
});

test('a text that cannot be saved opens again, with the reason, and is not marked', async () => {
  act(() => useCardStore.setState({ cards: [card({ title: '新剧情卡 1', content: '' })] }));
  await write('父亲出海。');
  await press('Enter', true);
  expect(area()).toBeNull();
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  expect(area()!.value).toBe('父亲出海。');
  await vi.waitFor(() => expect(document.activeElement).toBe(area()));
  expect(useOverlayStore.getState().statusMessage).toBe('磁盘已满');
});

test('the large editor goes on with what is written on the board', async () => {
  await write('父亲出海');
  await act(async () => document.querySelector<HTMLElement>('[aria-label=展开编辑]')!.click());
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  expect(area()).toBeNull();
  expect(document.querySelector<HTMLTextAreaElement>('[aria-label=卡片正文]')!.value).toBe('父亲出海');
});

test('a colour that ends the writing does not bring the old text back', async () => {
  await write('父亲出海。');
  await act(async () => void document.body.dispatchEvent(new MouseEvent('mousedown', { bubbles: true })));
  const colored = handleChangeCardColor('card-1', 'blue');
  expect(saves()).toMatchObject([{ content: '父亲出海。' }]);
  await saved({ content: '父亲出海。' });
  expect(saves()).toEqual([{ bookRoot: '/a', id: 'card-1', color: 'blue', mustExist: true }]);
  await saved({ color: 'blue' });
  await colored;
});

test('cards that cannot be read do not look deleted', async () => {
  const books = [{ id: 'a', title: 'a', bookRoot: '/a' }];
  await act(async () => {
    useWorkspaceStore.setState({ snapshot: { mode: 'vault', books } as never, activeBookId: 'a' });
    useCardStore.setState({ cards: [], error: 'cards.json 不是合法的 JSON' });
    root.render(<BoardDrawerPanel />);
  });
  expect(document.body.textContent).toBe('cards.json 不是合法的 JSON重试');
});
