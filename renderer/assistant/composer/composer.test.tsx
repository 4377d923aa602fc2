// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BookRuntimeState } from '#shared/records/assistant';
import { allSettled, HeldBridge } from '../../../tests/held-bridge';
import { useAssistantStore } from '../../state/assistant-store';
import { ComposerContextRow } from './context-row';
import { HandoffNotice } from './handoff-notice';

/**
 * Typed `as const` so that `workspaceMode` keeps its literal type and the object fits the book
 * that the row expects.
 */
const BOOK = { id: '夜航', title: '夜航', bookRoot: '/夜航', workspaceMode: 'vault' } as const;

let root: Root;
const text = () => document.body.textContent;
const click = (selector: string) => act(async () => document.querySelector<HTMLElement>(selector)!.click());

/**
 * The state goes into the store before the first render, so the element mounts with it and doesn't
 * see a change from some earlier value.
 */
async function show(element: ReactNode, state: object): Promise<void> {
  become(state);
  await act(async () => root.render(element));
}
/**
 * Merges into the runtime that is already there: keys left out keep the value of the step before,
 * and a runtime that is still null simply becomes the given keys.
 */
const become = (state: object) =>
  act(() => useAssistantStore.setState(({ runtime }) => ({ runtime: { ...runtime, ...state } as BookRuntimeState })));

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
// Unmounting comes first, so that the reset draws nothing. With `true` the initial state replaces
// the store instead of being merged, which also drops what a test has added.
afterEach(() => {
  act(() => root.unmount());
  useAssistantStore.setState(useAssistantStore.getInitialState(), true);
});

test('the count of sources follows the assistant, also after it was changed in the list', async () => {
  const mount = { id: 'm', name: '近海资料', effectiveEnabled: false };
  new HeldBridge({
    'kb:getOverview': () => ({ mounts: [mount] }) as never,
    'kbConnector:getOverview': () => ({ connectors: [] }) as never,
    'kb:updateMountScope': () => ({ mounts: [{ ...mount, effectiveEnabled: true }] }) as never,
  });
  // While it answers, the assistant keeps the count it has started with.
  await show(<ComposerContextRow book={BOOK} />, { bookRoot: '/夜航', busy: true, activeKbCount: 0 });
  await click('[title^=点击勾选]');
  await act(allSettled);
  await click('input[type=checkbox]');
  await act(allSettled);
  expect(text()).toContain('· 1库');
  // The detour over 1 matters. The row replaces its own count only when the store's number differs
  // from the one it last saw, so staying at 0 would leave the 1 from the list.
  become({ activeKbCount: 1 });
  become({ activeKbCount: 0 });
  expect(text()).toContain('· 0库');
});

test('a closed notice of another model stays closed until that one has answered', async () => {
  const thread = (lastTargetSignature: string) => ({
    activeThread: { lastTargetSignature, messages: [{ kind: 'chat', role: 'user' }] },
  });
  const target = (modelId: string) => ({
    currentTargetSignature: modelId,
    currentTargetLabel: modelId,
    activeTarget: { kind: 'builtin-engine' as const, modelId },
  });
  await show(<HandoffNotice />, { activeThreadId: 't', busy: false, ...thread('甲'), ...target('乙') });
  expect(text()).toContain('已切换至 乙');
  await click('[title=收起交接提示]');
  become({ busy: true });
  expect(text()).toBe('');
  // The end of `busy` forgets the dismissal. Nothing shows yet because both signatures are now 乙;
  // the next step makes them differ again, and the notice returns.
  become({ busy: false, ...thread('乙') });
  expect(text()).toBe('');
  become({ ...thread('甲') });
  expect(text()).toContain('已切换至 乙');
  // The last connection was deleted.
  become({ ...target('API 接口 ()'), activeTarget: { kind: 'builtin-engine', modelId: '' } });
  expect(text()).toBe('');
});
