// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ListedApiConnection } from '#shared/records/models';
import { allSettled, HeldBridge } from '../../../tests/held-bridge';
import { useSettingsStore } from '../../state/settings-store';
import { ApiConnectionsTab } from './connections-tab';

/**
 * Complete enough that the form can be tested and saved untouched. The single enabled model
 * matters: unticking one checkbox brings the count to 0.
 */
const CONNECTION = {
  id: 'c1',
  name: '书房的模型',
  protocol: 'openai',
  baseUrl: 'https://a.example/v1',
  enabledModels: ['m'],
  defaultModel: 'm',
  hasApiKey: true,
  maskedApiKey: 'sk-1***9f2c',
  apiKeyOptional: false,
} satisfies ListedApiConnection;

let bridge: HeldBridge;
let root: Root;

const page = () => document.body.textContent;
/**
 * Matches the whole text, so '保存' does not find '测试连接并保存'. The first match in the document wins,
 * and a missing button makes the caller throw.
 */
const button = (text: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === text)!;
/**
 * Waiting inside act lets promises and the renders they cause finish, so a test can assert right
 * after a click.
 */
const click = (text: string) =>
  act(async () => {
    button(text).click();
    await allSettled();
  });

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  bridge = new HeldBridge();
  // The store is shared by the tests in this module. Passing true replaces the state instead of
  // merging, so nothing loaded by an earlier test remains.
  useSettingsStore.setState(useSettingsStore.getInitialState(), true);
  root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<ApiConnectionsTab />));
  // Not awaited, because each test decides later how the list request ends. Waiting here would
  // hold up the test that has to answer it.
  void useSettingsStore.getState().loadAll();
});
afterEach(() => act(() => root.unmount()));

test('only a list that was read can be empty', async () => {
  // The request is still open here: the list is an empty array, yet nothing has been read, so the
  // note about an empty list must not show.
  expect(page()).not.toContain('尚未添加');
  await act(() => bridge.refuse('settings:listApiConnections', '密钥库正忙'));
  expect(page()).toContain('未能读取已添加的 API 接口：密钥库正忙');
  expect(page()).not.toContain('尚未添加');
  await click('重试');
  await act(() => bridge.answer('settings:listApiConnections', []));
  expect(page()).toContain('尚未添加 API 接口');
  expect(page()).not.toContain('密钥库正忙');
});

test('what was typed stays when the test passes and saving fails', async () => {
  await act(() => bridge.answer('settings:listApiConnections', [CONNECTION]));
  await click('编辑');
  expect(page()).toContain('（已保存：sk-1***9f2c，留空则沿用）');
  await click('测试连接并保存');
  await act(() =>
    bridge.answer('settings:testApiConnection', { ok: true, model: 'm', latencyMs: 8, message: '连接成功' }),
  );
  await act(() => bridge.refuse('settings:saveApiConnection', '磁盘已满'));
  expect(document.querySelector('form')).not.toBeNull();
  expect(useSettingsStore.getState().errorMessage).toBe('磁盘已满');
  await click('保存');
  await act(() => bridge.answer('settings:saveApiConnection', [CONNECTION]));
  // A refused settings:getApp after a successful save must not keep the form open.
  await act(() => bridge.refuse('settings:getApp', '', 1));
  expect(document.querySelector('form')).toBeNull();
});

test('what was typed during the test stays too', async () => {
  await act(() => bridge.answer('settings:listApiConnections', [CONNECTION]));
  await click('编辑');
  await click('测试连接并保存');
  // Unticks 'm', the only enabled model, while the test is still running. The draft now differs
  // from the one being tested, so a passing result must not save it.
  act(() => document.querySelector<HTMLElement>('input[type=checkbox]')!.click());
  await act(() =>
    bridge.answer('settings:testApiConnection', { ok: true, model: 'm', latencyMs: 8, message: '连接成功' }),
  );
  expect(bridge.count('settings:saveApiConnection')).toBe(0);
  expect(page()).toMatch(/已启用 0 个.*测试时又有改动，请再次保存/);
});

describe('a form that was closed has nothing to do with the one that is open now', () => {
  const RESULT = { ok: true, model: 'm', latencyMs: 8000, message: '连接成功' };
  const isOff = (text: string) => button(text).disabled;
  // Rendering null unmounts the tab and drops its form state, while the store keeps the list. '编辑'
  // is therefore there at once, without another answer from the bridge.
  const reopenSettings = () => {
    act(() => root.render(null));
    act(() => root.render(<ApiConnectionsTab />));
  };

  beforeEach(async () => {
    await act(() => bridge.answer('settings:listApiConnections', [CONNECTION]));
    await click('编辑');
  });

  // The number is how many saves are expected once the test passes. Cancelling gives up the save,
  // so 0; switching to a new form or closing the settings lets the tested draft still be saved, so
  // 1.
  test.each([
    ['取消', () => click('取消'), 0],
    ['添加 API 接口', () => click('添加 API 接口'), 1],
    ['closing the settings', reopenSettings, 1],
  ])('when it was left by %s during a slow test', async (_, leave, saves) => {
    await click('获取模型列表');
    await click('测试连接并保存');
    expect(['保存', '正在测试…', '正在获取…'].map(isOff)).toEqual([true, true, true]);
    await leave();
    // Opens the same connection again while both old requests are pending. The new form must start
    // with its own idle buttons and not inherit the busy ones.
    await click('编辑');
    expect(['保存', '测试连接并保存', '获取模型列表'].map(isOff)).toEqual([false, false, false]);
    await act(() => bridge.answer('settings:testApiConnection', RESULT));
    expect(bridge.count('settings:saveApiConnection')).toBe(saves);
    expect(document.querySelector('form')).not.toBeNull();
  });

  // The late test result belongs to a draft older than the save made in the second form. The count
  // stays at 1, since a second save would put the old name back over '新名'.
  test('and does not bring back what was changed there meanwhile', async () => {
    await click('测试连接并保存');
    reopenSettings();
    await click('编辑');
    await click('保存');
    await act(() => bridge.answer('settings:saveApiConnection', [{ ...CONNECTION, name: '新名' }]));
    await act(() => bridge.answer('settings:testApiConnection', RESULT));
    expect(bridge.count('settings:saveApiConnection')).toBe(1);
  });

  test('when it was left while it was saved', async () => {
    await click('保存');
    // Replaces the form being saved by an empty one. When the save ends, it must not close this
    // new form.
    await click('添加 API 接口');
    await act(() => bridge.answer('settings:saveApiConnection', [CONNECTION]));
    await act(() => bridge.refuse('settings:getApp', '', 1));
    expect(document.querySelector('form')).not.toBeNull();
  });
});
