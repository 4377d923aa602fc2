import { beforeEach, expect, test } from 'vitest';
import type { ForeshadowItem, ForeshadowStore } from '#shared/records/foreshadow';
import { HeldBridge } from '../../tests/held-bridge';
import { useForeshadowStore } from './foreshadow-store';

const item = (id: string) => ({ id }) as ForeshadowItem;
const ledger = (...ids: string[]): ForeshadowStore => ({ version: 1, updatedAt: ids.join(), items: ids.map(item) });

const store = useForeshadowStore.getState;
const ids = () => store().items.map(({ id }) => id);

let bridge: HeldBridge;
beforeEach(async () => {
  bridge = new HeldBridge({}, 'win32');
  store().clearForeshadows();
  store().initSubscription();
  void store().loadForeshadows('a', 'D:\\书\\a');
  await bridge.answer('foreshadow:list', ledger('1'));
});

test('follows its own book only, by the exact letters of its folder', async () => {
  await bridge.push('foreshadow:changed', { bookId: 'a', bookRoot: 'D:\\书\\A', store: ledger('x') });
  expect(ids()).toEqual(['1']);
  await bridge.push('foreshadow:changed', { bookId: 'a', bookRoot: 'D:/书/a/', store: ledger('2') });
  expect(ids()).toEqual(['2']);
});

test('a change in another book is answered but not shown; a refused one is told', async () => {
  const toggled = store().toggleStatus('b', '/b', '9', 'resolved');
  await bridge.answer('foreshadow:toggleStatus', { store: ledger('9'), item: item('9') });
  expect(await toggled).toEqual(item('9'));
  expect(ids()).toEqual(['1']);
  const deleted = store().deleteForeshadow('b', '/b', '9');
  await bridge.refuse('foreshadow:delete', '找不到指定伏笔记录: 9');
  expect(await deleted).toBe(false);
  expect(store().error).toBe('找不到指定伏笔记录: 9');
});

test('the hints of one book are not offered in another that cannot be read', async () => {
  void store().loadForeshadows('a', 'D:\\书\\a');
  expect(ids()).toEqual(['1']);
  void store().loadForeshadows('b', '/b');
  await bridge.refuse('foreshadow:list', '读取失败', 1);
  expect(ids()).toEqual([]);
  store().clearForeshadows();
  await bridge.answer('foreshadow:list', ledger('迟'));
  expect(ids()).toEqual([]);
});
