// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BookCard } from '#shared/records/cards';
import { allSettled, HeldBridge } from '../../tests/held-bridge';
import { useCardStore } from '../state/card-store';
import { saveHeldBackEdits } from '../state/held-back-edits';
import { CardDetailEditorModal } from './card-detail-editor';

const card: BookCard = {
  id: 'a',
  title: '潮汐表',
  content: '',
  color: 'blue',
  tags: ['北礁 灯塔'],
  origin: { kind: 'manual' },
  createdAt: '',
  updatedAt: '',
};
const close = vi.fn();
let bridge: HeldBridge;
let root: Root;

const show = (shown = card) =>
  act(async () => {
    useCardStore.setState({ cards: [shown] });
    root.render(<CardDetailEditorModal card={shown} onClose={close} onRequestExportToMd={close} />);
  });
const cancel = () =>
  act(async () => [...document.querySelectorAll('button')].find(({ textContent }) => textContent === '取消')!.click());
async function write(text: string): Promise<void> {
  const area = document.querySelector('textarea')!;
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(area, text);
  await act(async () => void area.dispatchEvent(new Event('input', { bubbles: true })));
}
const answer = (saved = card) =>
  act(() => bridge.answer('cards:upsert', { card: saved, collection: { version: 1, updatedAt: '', cards: [saved] } }));
const inputs = () => bridge.waiting('cards:upsert').map(({ input }) => input);

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  bridge = new HeldBridge();
  close.mockClear();
  useCardStore.setState({ bookId: '.', bookRoot: '/书' });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  await show();
  await write('初三高潮');
});
afterEach(async () => {
  await act(async () => root.unmount());
  while (inputs().length > 0) await answer({ ...card, ...inputs()[0] } as BookCard);
  vi.useRealTimers();
});

test('what was written in a card stays on the screen when it cannot be saved', async () => {
  const text = document.querySelector('textarea')!;
  const save = () =>
    act(async () => {
      text.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, bubbles: true }));
      await allSettled();
    });
  await save();
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  expect(document.querySelector('[role=alert]')?.textContent).toBe('磁盘已满');
  expect([text.value, close.mock.calls]).toEqual(['初三高潮', []]);

  await save();
  await answer({ ...card, content: '初三高潮' });
  expect(close).toHaveBeenCalledOnce();
});

test('a card that is closed from elsewhere is saved, but only what was edited', async () => {
  await show({ ...card, title: '助手改的标题', color: 'pink' });
  await act(async () => root.render(null));
  expect(inputs()).toEqual([{ id: 'a', content: '初三高潮', mustExist: true }]);
});

test('a window that stays open after all saves what is written then, too', async () => {
  void saveHeldBackEdits();
  expect(inputs()).toMatchObject([{ content: '初三高潮' }]);
  const saved = { ...card, content: '初三高潮' };
  await answer(saved);
  await show(saved);
  await write('初三高潮，初八低潮');
  await act(async () => root.render(null));
  expect(inputs()).toMatchObject([{ content: '初三高潮，初八低潮' }]);
});

test('what the writer discards is not saved', async () => {
  await cancel();
  await act(async () => root.render(null));
  expect([close.mock.calls.length, inputs()]).toEqual([1, []]);
});

test('a card is saved while it is still being written, and what the writer discards then is taken back', async () => {
  await write('');
  await write('初三高潮，');
  await act(async () => void vi.advanceTimersByTime(4000));
  expect(inputs()).toEqual([{ id: 'a', content: '初三高潮，', mustExist: true }]);
  const saved = { ...card, content: '初三高潮，' };
  await answer(saved);
  await show(saved);
  await cancel();
  await act(async () => root.render(null));
  expect(inputs()).toEqual([{ id: 'a', content: '', mustExist: true }]);
});
