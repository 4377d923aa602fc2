// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { BookCard } from '#shared/records/cards';
import { allSettled, HeldBridge } from '../../tests/held-bridge';
import { useCardStore } from '../state/card-store';
import { CardDetailEditorModal } from './card-detail-editor';

test('what was written in a card stays on the screen when it cannot be saved', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const bridge = new HeldBridge();
  useCardStore.setState({ bookId: '.', bookRoot: '/书' });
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
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const draft = { title: '潮汐表', content: '初三高潮' };
  await act(async () =>
    root.render(<CardDetailEditorModal card={card} initialDraft={draft} onClose={close} onRequestExportToMd={close} />),
  );

  const text = document.querySelector('textarea')!;
  const save = () =>
    act(async () => {
      text.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, bubbles: true }));
      await allSettled();
    });
  await save();
  expect(bridge.waiting('cards:upsert')).toMatchObject([
    { input: { id: 'a', content: '初三高潮', tags: ['北礁 灯塔'], mustExist: true } },
  ]);
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  expect(document.querySelector('[role=alert]')?.textContent).toBe('磁盘已满');
  expect([text.value, close.mock.calls]).toEqual(['初三高潮', []]);

  await save();
  const saved = { ...card, ...draft };
  await act(() =>
    bridge.answer('cards:upsert', { card: saved, collection: { version: 1, updatedAt: '', cards: [saved] } }),
  );
  expect(close).toHaveBeenCalledOnce();
  act(() => root.unmount());
});
