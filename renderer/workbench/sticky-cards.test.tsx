// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BookCard, CardCollection } from '#shared/records/cards';
import { HeldBridge } from '../../tests/held-bridge';
import { draftOf } from '../state/card-draft';
import { useCardStore } from '../state/card-store';
import { saveHeldBackEdits } from '../state/held-back-edits';
import { useWorkspaceStore } from '../state/workspace-store';
import { FloatingStickyCards } from './sticky-cards';

const card = (fields: Partial<BookCard> = {}) =>
  ({ id: '1', title: '潮汐表', content: '初三', color: 'yellow', ...fields }) as BookCard;
const boxOf = (...cards: BookCard[]): CardCollection => ({ version: 1, updatedAt: '', cards });

let bridge: HeldBridge;
let root: Root;
const store = useCardStore.getState;
const saves = () => bridge.waiting('cards:upsert').map(({ bookRoot, input }) => ({ bookRoot, ...input }));
const field = (label: string) => document.querySelector<HTMLInputElement>(`[aria-label="${label}"]`)!;
const text = () => field('悬浮便签内容').value;

function type(value: string) {
  const area = field('悬浮便签内容');
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(area, value);
  act(() => void area.dispatchEvent(new Event('input', { bubbles: true })));
}
const pause = () => act(() => void vi.advanceTimersByTime(450));
const answer = (saved: BookCard, index = 0) =>
  act(() => bridge.answer('cards:upsert', { collection: boxOf(saved), card: saved }, index));

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  bridge = new HeldBridge();
  store().clearCards();
  store().initCardsSubscription();
  void store().loadCards('a', '/a');
  await bridge.answer('cards:list', boxOf(card()));
  store().toggleFloatingCard('1');
  root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<FloatingStickyCards />));
});
afterEach(async () => {
  act(() => root.unmount());
  while (saves().length > 0) await answer(card());
  vi.useRealTimers();
});

test('what is typed after a save was sent outlives the answer', async () => {
  type('初三 高潮');
  expect(saves()).toEqual([]);
  pause();
  expect(saves()).toEqual([{ bookRoot: '/a', id: '1', content: '初三 高潮', mustExist: true }]);
  type('初三 高潮 21:10');
  await answer(card({ content: '初三 高潮' }));
  expect(text()).toBe('初三 高潮 21:10');
  pause();
  await answer(card({ content: '初三 高潮 21:10' }));
  await act(() =>
    bridge.push('cards:changed', { bookId: 'a', bookRoot: '/a', collection: boxOf(card({ content: '别处改的' })) }),
  );
  expect(text()).toBe('别处改的');
});

test('who never pauses is saved all the same', () => {
  for (let words = 1; words <= 10; words++) {
    type('潮'.repeat(words));
    act(() => void vi.advanceTimersByTime(400));
  }
  expect(saves()).toMatchObject([{ content: '潮'.repeat(8) }]);
});

test('a note left for another book is saved into its own', async () => {
  type('临走写的');
  await act(async () => void store().loadCards('b', '/b'));
  expect(document.querySelector('.note')).toBeNull();
  expect(saves()).toMatchObject([{ bookRoot: '/a', content: '临走写的' }]);
});

test('the workspace is left only when the notes are saved', async () => {
  type('还没存');
  const opening = useWorkspaceStore.getState().openWorkspace('/b');
  await act(async () => {});
  expect(bridge.count('workspace:open')).toBe(0);
  await answer(card({ content: '还没存' }));
  expect(bridge.count('workspace:open')).toBe(1);
  await bridge.refuse('workspace:open', '找不到');
  await opening;
});

test('a refused save keeps the text, says so and is tried again', async () => {
  type('磁盘满时写的');
  pause();
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  await act(() =>
    bridge.push('cards:changed', { bookId: 'a', bookRoot: '/a', collection: boxOf(card({ updatedAt: '新' })) }),
  );
  expect(text()).toBe('磁盘满时写的');
  expect(document.querySelector('[role=alert]')?.textContent).toBe('未能保存');
  await act(async () => field('取消置顶悬浮').click());
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  expect(text()).toBe('磁盘满时写的');

  // The shelf has no notes on it.
  act(() => root.render(null));
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  const closing = saveHeldBackEdits();
  await bridge.refuse('cards:upsert', '磁盘已满');
  expect(await closing).toBe(false);
  act(() => root.render(<FloatingStickyCards />));
  expect(text()).toBe('磁盘满时写的');
  await act(async () => field('取消置顶悬浮').click());
  await answer(card({ content: '磁盘满时写的', updatedAt: '更新' }));
  expect(document.querySelector('.note')).toBeNull();
});

test('a note shows what is being written elsewhere in the window, which can be cancelled there also when the note closes', async () => {
  const draft = draftOf('1');
  act(() => draft.type({ content: '初三，在白板上' }));
  expect(text()).toBe('初三，在白板上');
  act(() => store().unpinFloatingCard('1'));
  await answer(card({ content: '初三，在白板上' }));
  void draft.discard();
  expect(saves()).toMatchObject([{ content: '初三' }]);
});

test('a card of which the book cannot be read is not taken for a deleted one', async () => {
  type('还没存');
  await act(async () => store().clearCards());
  await act(() => bridge.refuse('cards:upsert', '不是合法的 JSON'));
  act(() => void store().loadCards('a', '/a'));
  await act(() => bridge.refuse('cards:list', '不是合法的 JSON'));
  void saveHeldBackEdits();
  expect(saves()).toMatchObject([{ content: '还没存' }]);
});

test('a card that was deleted meanwhile is not made anew', async () => {
  type('晚了一步');
  await act(() => bridge.push('cards:changed', { bookId: 'a', bookRoot: '/a', collection: boxOf() }));
  pause();
  expect(document.querySelector('.note')).toBeNull();
  expect(bridge.count('cards:upsert')).toBe(0);
});

test('a colour is saved at once, and shows when it is stored', async () => {
  act(() => field('颜色 浅蓝').click());
  expect(saves()).toEqual([{ bookRoot: '/a', id: '1', color: 'blue', mustExist: true }]);
  expect(field('颜色 暖黄').checked).toBe(true);
  await answer(card({ color: 'blue' }));
  expect(field('颜色 浅蓝').checked).toBe(true);
});

test('the arrow keys move a note', () => {
  const { x, y } = store().floatingPositions['1']!;
  for (const key of ['ArrowLeft', 'ArrowDown', 'a']) {
    act(() => void field('移动便签').dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })));
  }
  expect(store().floatingPositions['1']).toEqual({ x: x - 16, y: y + 16 });
});

test('a press beside its fields takes the keys from none of them', () => {
  const isRefused = (element: Element) =>
    !element.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }));
  expect([document.querySelector('footer')!, field('悬浮便签内容')].map(isRefused)).toEqual([true, false]);
});
