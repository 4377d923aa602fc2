// @vitest-environment happy-dom
import { act, createRef } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { HeldBridge } from '../../tests/held-bridge';
import { draftOf, moveCards } from '../state/card-draft';
import { useCardStore } from '../state/card-store';
import { saveHeldBackEdits } from '../state/held-back-edits';
import { CardBoxComposer, setComposing } from './card-box-composer';

let bridge: HeldBridge;
let root: Root;

const turnTo = (name: string) => act(() => useCardStore.setState({ bookId: name, bookRoot: `/${name}`, cards: [] }));
const title = () => document.querySelector('input')!.value;
const saves = () => bridge.waiting('cards:upsert').map(({ bookRoot, input }) => [bookRoot, input.title]);

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  bridge = new HeldBridge();
  turnTo('甲');
  setComposing(true);
  draftOf().type({ title: '甲书的伏笔' });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<CardBoxComposer opener={createRef()} />));
});
afterEach(() => act(() => root.unmount()));

test('a half-written card stays with its book', async () => {
  turnTo('乙');
  expect(title()).toBe('');
  turnTo('甲');
  expect(title()).toBe('甲书的伏笔');
  // In an open library, the window may be closed from any of its books.
  turnTo('乙');
  await act(async () => void saveHeldBackEdits());
  expect(saves()).toEqual([['/甲', '甲书的伏笔']]);
  // Its folder gets another name while that is on its way.
  turnTo('甲');
  act(() => moveCards('/甲', { id: '丙', title: '丙', bookRoot: '/丙', workspaceMode: 'vault' }));
  await act(() => bridge.refuse('cards:upsert', '作品根目录不存在'));
  expect(draftOf().fields.title).toBe('甲书的伏笔');
  await act(async () => void saveHeldBackEdits());
  expect(saves()).toEqual([['/丙', '甲书的伏笔']]);
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  // The book is deleted.
  act(() => moveCards('/丙'));
  expect(await saveHeldBackEdits()).toBe(true);
});

test('Enter goes on from the title to the text, so that what follows is on the card', async () => {
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
  await act(async () => document.querySelector('input')!.dispatchEvent(enter));
  expect(document.activeElement).toBe(document.querySelector('textarea'));
  expect(enter.defaultPrevented).toBe(true);
});

test('a half-written card is saved, once, before its book is left, unless it was called off', async () => {
  const button = (name: string) => [...document.querySelectorAll('button')].find((each) => each.textContent === name)!;
  await act(async () => button('保存卡片').click());
  let isStored = Promise.resolve(true);
  await act(async () => {
    isStored = saveHeldBackEdits();
  });
  expect(saves()).toEqual([['/甲', '甲书的伏笔']]);
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  expect(await isStored).toBe(false);
  expect(title()).toBe('甲书的伏笔');

  await act(async () => void saveHeldBackEdits());
  expect(saves()).toEqual([['/甲', '甲书的伏笔']]);
  await act(() => bridge.refuse('cards:upsert', '磁盘已满'));
  await act(async () => button('取消').click());
  await act(async () => void saveHeldBackEdits());
  expect(saves()).toEqual([]);
});
