import { beforeEach, describe, expect, test } from 'vitest';
import type { BookRuntimeState } from '#shared/records/assistant';
import { HeldBridge } from '../../tests/held-bridge';
import { useAssistantStore } from './assistant-store';

const runtimeOf = (bookRoot: string, fields: Partial<BookRuntimeState> = {}) =>
  ({ bookKey: bookRoot, bookId: '.', bookRoot, bookTitle: bookRoot, busy: false, ...fields }) as BookRuntimeState;
const scopeOf = (bookRoot: string) => ({ bookId: '.', bookRoot, bookTitle: bookRoot });

const store = useAssistantStore.getState;
let bridge: HeldBridge;

function show(runtime: BookRuntimeState | null, platform?: string) {
  bridge = new HeldBridge({}, platform);
  useAssistantStore.setState({ ...useAssistantStore.getInitialState(), runtime }, true);
  return store().initSubscription();
}

beforeEach(() => void show(runtimeOf('/甲')));

describe('events', () => {
  test('replace only what they carry', async () => {
    const shown = store().runtime;
    const of = { bookKey: '/甲', requestId: 'r' };
    await bridge.push('assistant:event', { ...of, type: 'delta', delta: '雨', partial: '下雨' });
    await bridge.push('assistant:event', { ...of, type: 'thought', delta: '想', partialThought: '想想' });
    await bridge.push('assistant:event', { ...of, type: 'tool_step', activity: '读取', steps: [] });
    await bridge.push('assistant:event', { ...of, type: 'file_change', fileChanges: [] });
    await bridge.push('assistant:event', { ...of, type: 'permission', permissions: [] });
    expect(store().runtime).toEqual({
      ...shown,
      partial: '下雨',
      partialThought: '想想',
      activity: '读取',
      liveToolSteps: [],
      liveFileChanges: [],
      permissions: [],
    });
  });

  test('of a failed turn without a state free the composer and tell why', async () => {
    show(runtimeOf('/甲', { busy: true }));
    const event = { bookKey: '/甲', type: 'error', requestId: 'r', error: '余额不足', code: 'HTTP_402' } as const;
    await bridge.push('assistant:event', event);
    expect(store()).toMatchObject({ errorMessage: '余额不足', runtime: { busy: false, bookRoot: '/甲' } });
  });

  test('before the first state only a whole one counts', async () => {
    show(null);
    await bridge.push('assistant:event', { bookKey: '/甲', type: 'delta', requestId: 'r', delta: '雨', partial: '雨' });
    expect(store().runtime).toBeNull();
    await bridge.push('assistant:event', { bookKey: '/甲', type: 'snapshot', state: runtimeOf('/甲') });
    expect(store().runtime?.bookRoot).toBe('/甲');
  });

  test.each([
    ['win32', 'd:/书/A', true],
    ['linux', 'd:/书/A', false],
    ['win32', 'D:\\书\\b', false],
  ])('on %s of %s count for D:\\书\\a: %s', async (platform, bookKey, counts) => {
    show(runtimeOf('D:\\书\\a'), platform);
    await bridge.push('assistant:event', { bookKey, type: 'delta', requestId: 'r', delta: '雨', partial: '雨' });
    expect(store().runtime?.partial).toBe(counts ? '雨' : undefined);
  });
});

describe('another book', () => {
  const busy = runtimeOf('/甲', { busy: true });
  const endTurn = () => bridge.push('assistant:event', { bookKey: '/甲', type: 'done', state: runtimeOf('/甲') });

  test('waits while a turn runs, and comes when it ends', async () => {
    show(busy);
    const synced = store().syncBookScope(scopeOf('/乙'));
    await bridge.answer('assistant:setBookScope', { ...busy, pendingScopeSync: true });
    await synced;
    expect(store().runtime).toMatchObject({ bookRoot: '/甲', pendingScopeSync: true });

    await endTurn();
    expect(bridge.waiting('assistant:getState')).toEqual([scopeOf('/乙')]);
    await bridge.answer('assistant:getState', runtimeOf('/乙'));
    expect(store()).toMatchObject({ runtime: { bookRoot: '/乙' }, pendingScope: null });
  });

  test('also waits when the window had not heard of the turn yet', async () => {
    void store().syncBookScope(scopeOf('/乙'));
    await bridge.answer('assistant:setBookScope', { ...busy, pendingScopeSync: true });
    await endTurn();
    expect(bridge.waiting('assistant:getState')).toEqual([scopeOf('/乙')]);
  });

  test('is forgotten when the writer comes back before the turn ends', async () => {
    show(busy);
    void store().syncBookScope(scopeOf('/乙'));
    void store().syncBookScope(scopeOf('/甲'));
    await endTurn();
    expect(bridge.waiting('assistant:getState')).toEqual([]);
    expect(store().runtime?.bookRoot).toBe('/甲');
  });

  test('does not show why the answer for the former one has ended', async () => {
    useAssistantStore.setState({ errorMessage: '余额不足' });
    void store().syncBookScope(scopeOf('/甲'));
    await bridge.answer('assistant:setBookScope', runtimeOf('/甲'));
    expect(store().errorMessage).toBe('余额不足');
    void store().syncBookScope(scopeOf('/乙'));
    await bridge.answer('assistant:setBookScope', runtimeOf('/乙'));
    expect(store().errorMessage).toBeNull();
  });

  test('shows why a question there was never answered', async () => {
    const activeThread = { messages: [{ role: 'user', text: '续写' }] } as BookRuntimeState['activeThread'];
    const lastError = { code: 'ASSISTANT_FAILED', message: '已中止当前回合' };
    void store().syncBookScope(scopeOf('/乙'));
    await bridge.answer('assistant:setBookScope', runtimeOf('/乙', { activeThread, lastError }));
    expect(store().errorMessage).toBe('已中止当前回合');
  });

  test('shows the last one asked for, whatever answers last', async () => {
    void store().syncBookScope(scopeOf('/乙'));
    void store().syncBookScope(scopeOf('/丙'));
    await bridge.answer('assistant:setBookScope', runtimeOf('/丙'), 1);
    await bridge.answer('assistant:setBookScope', runtimeOf('/乙'));
    expect(store().runtime?.bookRoot).toBe('/丙');
  });

  test('is not replaced by the late answer of the one before', async () => {
    const sent = store().send({ text: '续写' });
    void store().loadScope(scopeOf('/乙'));
    await bridge.answer('assistant:getState', runtimeOf('/乙'));
    await bridge.answer('assistant:send', runtimeOf('/甲'));
    expect(await sent).toBe(true);
    expect(store().runtime?.bookRoot).toBe('/乙');
  });

  test('that cannot be reached leaves the old one, without a message', async () => {
    void store().syncBookScope(scopeOf('/乙'));
    await bridge.refuse('assistant:setBookScope', '目录不存在');
    expect(store()).toMatchObject({ runtime: { bookRoot: '/甲' }, errorMessage: null });
  });
});

test('a message goes to the book in view unless it names another', async () => {
  void store().send({ text: '续写' });
  void store().send({ text: '续写', ...scopeOf('/乙') });
  expect(bridge.waiting('assistant:send')).toEqual([
    { ...scopeOf('/甲'), text: '续写' },
    { ...scopeOf('/乙'), text: '续写' },
  ]);
});

test('why a turn failed stays on the screen when the message is answered', async () => {
  const sent = store().send({ text: '续写' });
  const event = { bookKey: '/甲', type: 'error', requestId: 'r', error: '余额不足', code: 'HTTP_402' } as const;
  await bridge.push('assistant:event', event);
  await bridge.answer('assistant:send', runtimeOf('/甲'));
  expect([await sent, store().errorMessage]).toEqual([true, '余额不足']);
});

test('a refused change is told and changes nothing', async () => {
  const before = store().runtime;
  const changed = store().setMode('plot');
  await bridge.refuse('assistant:setMode', '当前正在生成回复，请等待或停止后再切换创作模式');
  expect(await changed).toBe(false);
  expect(store()).toMatchObject({ runtime: before, errorMessage: '当前正在生成回复，请等待或停止后再切换创作模式' });

  const counted = store().countLaterChanges('c');
  await bridge.refuse('assistant:countLaterChanges', '不存在');
  expect(await counted).toBe(0);
});
