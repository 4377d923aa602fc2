import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { BookCard, CardCollection } from '#shared/records/cards';
import { HeldBridge } from '../../tests/held-bridge';
import { useCardStore } from './card-store';
import { allocateFloatingPosition, clampFloatingPosition } from './floating-cards';

const card = (id: string, title = id) => ({ id, title }) as BookCard;
const boxOf = (...cards: BookCard[]): CardCollection => ({ version: 1, updatedAt: '', cards });

const store = useCardStore.getState;
const titles = () => store().cards.map(({ title }) => title);

let bridge: HeldBridge;
beforeEach(async () => {
  bridge = new HeldBridge();
  store().clearCards();
  store().initCardsSubscription();
  void store().loadCards('a', '/a');
  await bridge.answer('cards:list', boxOf(card('1'), card('2'), card('3'), card('4')));
});

test('answers that overtake each other leave the newest cards in view', async () => {
  const first = store().upsertCard({ id: '1', title: '一' });
  void store().upsertCard({ id: '1', title: '二' });
  await bridge.answer('cards:upsert', { collection: boxOf(card('1', '二')), card: card('1', '二') }, 1);
  await bridge.answer('cards:upsert', { collection: boxOf(card('1', '一')), card: card('1', '一') });
  expect(await first).toEqual(card('1', '一'));
  expect(titles()).toEqual(['二']);
});

test('a card saved for a book that went out of view does not show in the next one', async () => {
  const saved = store().upsertCardForBook('a', '/a', { title: '迟' });
  const unseen = store().upsertCard({ title: '也迟' });
  void store().loadCards('b', '/b');
  expect(titles()).toEqual([]);
  for (const title of ['迟', '也迟']) {
    await bridge.answer('cards:upsert', { collection: boxOf(card('9', title)), card: card('9', title) });
  }
  expect(await saved).toEqual({ ok: true, card: card('9', '迟') });
  expect(await unseen).toBeNull();
  expect(titles()).toEqual([]);
  expect(await store().upsertCardForBook('a', null, { title: '' })).toEqual({ ok: false, error: '卡片服务暂不可用' });
});

describe('floating cards', () => {
  test('are three at most, and those that still exist', async () => {
    const pinned = ['1', '2', '3', '4'].map((id) => store().toggleFloatingCard(id));
    expect(pinned).toEqual(['pinned', 'pinned', 'pinned', 'limit']);
    await bridge.push('cards:changed', { bookId: 'a', bookRoot: '/a', collection: boxOf(card('1'), card('3')) });
    expect(store().floatingCardIds).toEqual(['1', '3']);
    const deleted = store().deleteCard('1');
    await bridge.answer('cards:delete', { collection: boxOf(card('3')), deleted: true });
    expect(await deleted).toBe(true);
    expect(store().floatingCardIds).toEqual(['3']);
    expect(store().floatingPositions).not.toHaveProperty('1');
  });

  test('return to where they were', () => {
    store().toggleFloatingCard('1');
    store().setFloatingPosition('1', { x: 500, y: 300 });
    expect([store().toggleFloatingCard('1'), store().toggleFloatingCard('1')]).toEqual(['unpinned', 'pinned']);
    expect(store().floatingPositions['1']).toEqual({ x: 500, y: 300 });
  });

  test('stay within reach', () => {
    expect(clampFloatingPosition({ x: -50, y: 10 })).toEqual({ x: 12, y: 48 });
    expect(clampFloatingPosition({ x: 9000, y: 9000 })).toEqual({ x: 1280 - 276, y: 800 - 72 });
    vi.stubGlobal('innerWidth', 280);
    expect(clampFloatingPosition({ x: 100, y: 100 })).toEqual({ x: 12, y: 100 });
    vi.unstubAllGlobals();
  });

  test('take places of their own', () => {
    vi.stubGlobal('innerWidth', 800);
    const positions: Record<string, { x: number; y: number }> = {};
    for (const id of ['1', '2', '3']) {
      positions[id] = allocateFloatingPosition(Object.keys(positions), positions);
    }
    vi.unstubAllGlobals();
    expect(Object.values(positions).map(({ x, y }) => [x, y])).toEqual([
      [140, 84],
      [140, 304],
      [84, 164],
    ]);
  });
});
