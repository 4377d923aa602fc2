// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppSettings } from '#shared/records/settings';
import type { UpdaterState } from '#shared/records/updater';
import { HeldBridge } from '../../tests/held-bridge';
import { useSettingsStore } from '../state/settings-store';
import { isUpdateNoticeShown, useUpdaterStore } from '../state/updater-store';
import { useWorkspaceStore } from '../state/workspace-store';
import { AboutUpdateTab } from './about-tab';
import { extractReleaseSummaryLine } from './release-summary';
import { formatBytes } from './sizes';
import { UpdateBanner } from './update-banner';

const found: UpdaterState = {
  status: 'available',
  currentVersion: '1.0.0',
  supportMode: 'native',
  availableVersion: '2.0.0',
  releaseUrl: '',
  trustLevel: 'authoritative',
  channelMode: 'auto',
};

let bridge: HeldBridge;
let root: Root;
beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  bridge = new HeldBridge({ 'updater:getState': () => found });
  useUpdaterStore.setState(useUpdaterStore.getInitialState(), true);
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => act(() => root.unmount()));

const store = useUpdaterStore.getState;
const show = (state: Partial<UpdaterState>) => act(() => useUpdaterStore.setState({ state: { ...found, ...state } }));
const press = (name: string) =>
  act(async () => {
    const buttons = [...document.querySelectorAll('button')];
    buttons.find((button) => (button.getAttribute('aria-label') ?? button.textContent) === name)!.click();
  });

test.each([
  [512, '512 B'],
  [5, '5.0 B'],
  [1536, '1.5 KB'],
  [100 * 1024, '100 KB'],
  [3 * 1024 * 1024, '3.0 MB'],
  [5000 * 1024 ** 3, '5000 GB'],
  [Number.NaN, '0 B'],
])('%d bytes are %s', (bytes, text) => expect(formatBytes(bytes)).toBe(text));

test.each([
  ['## 更新\n- 时间机器可以**只恢复**[选中](x)的段落。', '时间机器可以只恢复选中的段落。'],
  ['> 引用\n| 表 |', '点击「查看详情」浏览完整更新说明。'],
  ['字'.repeat(200), `${'字'.repeat(96)}…`],
])('the notes %j are told in one line', (notes, line) => expect(extractReleaseSummaryLine(notes)).toBe(line));

test('a notice that was closed comes back with the next version', async () => {
  await act(() => root.render(<UpdateBanner />));
  await show({});
  await press('本次忽略更新');
  expect(isUpdateNoticeShown(store())).toBe(false);
  await show({ availableVersion: '2.0.1' });
  expect(isUpdateNoticeShown(store())).toBe(true);
  await show({ status: 'downloading' });
  expect(isUpdateNoticeShown(store())).toBe(true);
});

test('a notice shows what is known, also where the packager’s updater tells little', async () => {
  await act(() => root.render(<UpdateBanner />));
  await show({ availableVersion: undefined });
  expect(isUpdateNoticeShown(store())).toBe(true);
  expect(document.querySelector('h2')?.textContent).toBe('发现新版本');
  expect(document.querySelector('[aria-label=本次忽略更新]')).toBeNull();
  const downloadProgress = { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0, sourceLabel: '' };
  await show({ status: 'downloading', downloadProgress });
  expect(document.querySelector('p')?.textContent).toBe('正在连接高速下载节点…');
});

test.each(['available', 'downloaded'] as const)(
  'a version that only a mirror knows is not installed, %s',
  async (status) => {
    await act(() => root.render(<UpdateBanner />));
    await show({ status, trustLevel: 'mirror-unverified' });
    await press('前往下载页手动更新');
    expect(bridge.asked.at(-1)?.channel).toBe('updater:openDownloadUrl');
    expect(document.body.textContent).toContain('发现新版本v2.0.0');
  },
);

test('a state that was pushed is not undone by an older answer', async () => {
  bridge.back['app:getInfo'] = () => ({ version: '1.0.0' }) as never;
  const release = bridge.hold('updater:getState');
  store().initSubscription();
  await bridge.push('updater:stateChanged', { ...found, status: 'downloaded' });
  release();
  await vi.waitFor(() => expect(store().appInfo).not.toBeNull());
  expect(store().state?.status).toBe('downloaded');
});

test('nothing is installed while a document could not be saved', async () => {
  const document = { relPath: 'a.md', dirty: true } as never;
  const saveFile = async () => false;
  useWorkspaceStore.setState({ openFiles: { 'a.md': document }, saveFile });
  await store().installUpdate();
  expect(store()).toMatchObject({ savingBeforeInstall: false, actionError: expect.stringContaining('仍有 1 份文件') });
  useWorkspaceStore.setState({ openFiles: {} });
  void store().installUpdate();
  await bridge.refuse('updater:install', '坏了');
  expect(store()).toMatchObject({ savingBeforeInstall: false, actionError: '坏了' });
});

test('a refused address stays in its field until another mode is chosen', async () => {
  useSettingsStore.setState({ settings: { updateChannelMode: 'official-custom' } as AppSettings });
  await act(() => root.render(<AboutUpdateTab />));
  const [folder] = document.querySelectorAll('input');
  const type = (field: HTMLInputElement, text: string) =>
    act(async () => {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  await type(folder!, 'http://x');
  await press('保存源配置');
  await act(() => bridge.refuse('settings:updateApp', '自有官网更新源必须使用安全的 https:// 协议'));
  expect(document.querySelector('[role=alert]')?.textContent).toContain('必须使用安全的 https:// 协议');
  expect(folder!.value).toBe('http://x');

  // With another mode in use, the fields show what is in use too.
  const settings = { updateChannelMode: 'auto', customUpdateBaseUrl: 'https://a.example' } as AppSettings;
  await act(() => useSettingsStore.setState({ settings }));
  await type(folder!, 'https://b.example');
  await act(() => useSettingsStore.setState({ settings: { ...settings, updateChannelMode: 'official-custom' } }));
  expect(folder!.value).toBe('https://a.example');
});
