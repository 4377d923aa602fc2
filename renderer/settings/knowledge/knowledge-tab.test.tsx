// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { KbConnectorOverview, KbConnectorStatus } from '#shared/records/connectors';
import type { KbMountStatus, KbOverview } from '#shared/records/knowledge';
import type { ReferenceOverview } from '#shared/records/reference';
import { HeldBridge } from '../../../tests/held-bridge';
import { useWorkspaceStore } from '../../state/workspace-store';
import { ReferenceShelfTab } from './knowledge-tab';

const scope = { enabledByDefault: false, bookScopes: {}, effectiveEnabled: false, currentBookOverride: null };
/**
 * `more` is spread last, so a test can override any of the defaults.
 */
const connector = (id: string, more: Partial<KbConnectorStatus> = {}): KbConnectorStatus => ({
  ...{ id, name: id, kind: 'local-data', rootPath: `/${id}`, createdAt: '', updatedAt: '', ...scope },
  ...{ hasProfile: true, profilePreview: '', ...more },
});
const mount = (id: string, more: Partial<KbMountStatus> = {}): KbMountStatus => ({
  ...{ id, name: id, rootPath: `/${id}`, createdAt: '', ...scope },
  ...{ docCount: 2, noteCount: 1, longWorkCount: 1, chunkCount: 3, syncing: false, ...more },
});
const connectors = (...list: KbConnectorStatus[]): KbConnectorOverview => ({
  connectors: list,
  activeConnectorCount: 0,
});
/**
 * The order matters: index 0 of the repeated card buttons belongs to 县志 and index 1 to 海图.
 */
const both = connectors(connector('县志'), connector('海图'));
const mounts = (...list: KbMountStatus[]): KbOverview => ({
  ...{ mounts: list, totalDocs: 2, totalNotes: 1, totalLongWorks: 1, activeMountCount: 0 },
});

const openBook = (name: string) =>
  useWorkspaceStore.setState({
    activeBookId: name,
    snapshot: { books: [{ id: name, title: name, bookRoot: `/${name}` }] } as never,
  });

let bridge: HeldBridge;
let root: Root;
beforeEach(async () => {
  // Tells React that updates are wrapped in `act`, which it would otherwise warn about.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  Element.prototype.scrollIntoView = () => {};
  // Channels with a function here are answered by it at once. A request on any other channel waits
  // until the test calls `answer` or `refuse`, which lets a test act while the request is still
  // open.
  bridge = new HeldBridge({
    'kbConnector:getOverview': () => both,
    'kb:getOverview': () => mounts(mount('手记')),
    'kbConnector:readProfile': ({ id }) => ({ id, content: `${id}的指南` }),
  });
  // The book's root becomes the `bookKey`, which is why the requests below are expected to carry
  // `/潮`.
  openBook('潮');
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => act(async () => root.unmount()));

const show = () => act(async () => root.render(<ReferenceShelfTab />));
const shown = () => document.body.textContent;
/**
 * The label wins over the text, so buttons that show only an icon can be found too.
 */
const named = (element: Element) => element.getAttribute('aria-label') ?? element.textContent;
/**
 * `index` picks among buttons of the same name in document order. If there is no such button, the
 * click throws and the test fails.
 */
const press = (name: string, index = 0) =>
  act(async () => {
    [...document.querySelectorAll('button')].filter((button) => named(button) === name)[index]!.click();
  });
const type = (into: HTMLInputElement | HTMLTextAreaElement, text: string) =>
  act(async () => {
    // React puts its own `value` property on the element to track changes. Calling the prototype's
    // setter goes around it, so the input event below is recognised as a real change.
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(into), 'value')!.set!.call(into, text);
    into.dispatchEvent(new Event('input', { bubbles: true }));
  });
const guide = () => document.querySelector('textarea')!;

test('a guide that is being changed stays open when another one is ready', async () => {
  await show();
  // Starts onboarding 海图. Its request stays open while the guide of 县志 is opened and edited.
  await press('重新识别', 1);
  await press('调用指南', 0);
  // The stored text is 县志的指南, so from here on the open guide has an unsaved change.
  await type(guide(), '先搜旧称');
  const onboarded = {
    connector: connector('海图'),
    profileContent: '新指南',
    mode: 'deterministic' as const,
    probeSummary: '',
    overview: both,
  };
  // `showNew` finds the open guide changed and leaves the state as it is, while the status message
  // still appears.
  await act(() => bridge.answer('kbConnector:onboard', onboarded));
  expect(guide().value).toBe('先搜旧称');
  expect(shown()).toContain('已完成「海图」识库建档（结构探查生成）。');

  // What is typed while it is saved isn't lost either, and once nothing is unsaved the next guide opens.
  await press('保存指南');
  // The save request has already gone out with the shorter text, so this is typed while the answer
  // is pending.
  await type(guide(), '先搜旧称，再搜今名');
  const saved = { id: '县志', content: '先搜旧称', overview: both };
  await act(() => bridge.answer('kbConnector:saveProfile', saved));
  // The typed text no longer equals the one that was sent, so the answer replaces only the stored
  // text.
  expect(guide().value).toBe('先搜旧称，再搜今名');
  // With no guide open, `showNew` has nothing to protect and opens the next one.
  await press('收起');
  await press('重新识别', 1);
  await act(() => bridge.answer('kbConnector:onboard', onboarded));
  expect(guide().value).toBe('新指南');
});

test('a refused connector stays in its form, and an accepted one is looked at at once', async () => {
  await show();
  await press('挂载目录 / SQLite');
  await press('添加并识别适配');
  expect(shown()).toContain('请先选择或拖入本地目录或 .sqlite / .db 文件。');
  expect(bridge.count('kbConnector:add')).toBe(0);

  // The spaces around the path are left out of the request, but the field keeps them after the
  // refusal below.
  await type(document.querySelector<HTMLInputElement>('#connector-path')!, ' /稿/盐业.db ');
  await press('添加并识别适配');
  expect(bridge.waiting('kbConnector:add')).toEqual([
    { kind: 'local-data', rootPath: '/稿/盐业.db', enabledByDefault: false, bookKey: '/潮' },
  ]);
  await act(() => bridge.refuse('kbConnector:add', '找不到文件'));
  expect(shown()).toContain('找不到文件');
  expect(document.querySelector<HTMLInputElement>('#connector-path')!.value).toBe(' /稿/盐业.db ');

  await press('添加并识别适配');
  const added = connector('盐业');
  await act(() => bridge.answer('kbConnector:add', { connector: added, overview: connectors(added) }));
  expect(document.querySelector('form')).toBeNull();
  // Nobody pressed a button for this: the accepted connector is onboarded as part of adding it.
  expect(bridge.waiting('kbConnector:onboard')).toEqual([{ id: '盐业', bookKey: '/潮' }]);
  await act(() => bridge.refuse('kbConnector:onboard', '探查超时'));
  expect(shown()).toContain('「盐业」识别适配失败：探查超时');
  // One read when the section appeared and one after the refused onboarding. The answer to adding
  // brought its own overview and needed no read.
  expect(bridge.count('kbConnector:getOverview')).toBe(2);
});

test('a connector of a kind that only a newer version knows can still be removed', async () => {
  // Has to be set before `show`, because the section asks for its overview as soon as it is
  // rendered.
  bridge.back['kbConnector:getOverview'] = () => connectors(connector('星图', { kind: 'later' as never }));
  await show();
  await press('移除此连接器');
  await act(() => bridge.answer('kbConnector:remove', connectors()));
  expect(shown()).toContain('已移除连接器「星图」。');
});

test('only the current book’s folders are shown, however late the others come', async () => {
  // Without a function the channel is held, so the requests for both books can wait side by side.
  bridge.back['kb:getOverview'] = undefined;
  await show();
  await act(async () => openBook('汐'));
  // Index 1 is the later request, made for 汐. The older one for 潮 is answered after it and must be
  // dropped.
  await act(() => bridge.answer('kb:getOverview', mounts(mount('汐的资料')), 1));
  await act(() => bridge.answer('kb:getOverview', mounts(mount('潮的资料'))));
  expect(shown()).toContain('汐的资料');
  expect(shown()).not.toContain('潮的资料');
});

test('of several dropped folders the writer hears which were added and what went wrong', async () => {
  // One entry is used per dropped folder: 甲 is added, null makes the request fail, and undefined
  // is answered as cancelled.
  const answers = ['甲', null, undefined];
  bridge.back['kb:pickAndAddMount'] = () => {
    const name = answers.shift();
    if (name === null) throw new Error('乙不可读');
    return name
      ? { canceled: false, mount: mount(name), overview: mounts(mount(name)) }
      : { canceled: true, overview: mounts(mount('甲')) };
  };
  await show();
  const files = ['/甲', '/乙', '/丙'].map((path) => ({ path }));
  const drop = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: { types: ['Files'], files } });
  // This zone is shown only while the list has a folder, here 手记 from the default overview.
  await act(async () => void document.querySelector('[aria-label=拖入文件夹追加挂载到参考书架]')!.dispatchEvent(drop));
  // Just one of the three was added, so the message names it. Status and error are separate texts,
  // which is why the failure of 乙 can be shown beside it.
  expect(shown()).toContain('已拖放挂载参考书架目录「甲」。');
  expect(shown()).toContain('乙不可读');
  // All three paths were sent, in the order they were dropped, so a refusal in the middle doesn't
  // end the loop.
  expect(bridge.asked.filter(({ channel }) => channel === 'kb:pickAndAddMount').map(({ sent }) => sent)).toEqual(
    files.map(({ path }) => ({ bookKey: '/潮', rootPath: path })),
  );
});

test('a folder that is being read shows how far it is, until the list is read again', async () => {
  await show();
  // Five of four files would be 125 percent. The bar has to stop at 100, while the text shows the
  // counts as they came.
  const step = { mountId: '手记', mountName: '手记', phase: 'indexing' as const, processedFiles: 5, totalFiles: 4 };
  await act(() => bridge.push('kb:syncProgress', { ...step, currentFile: '场灶.txt' }));
  expect(document.querySelector('[role=progressbar]')!.getAttribute('aria-valuenow')).toBe('100');
  expect(shown()).toContain('正在索引 (5/4)：场灶.txt');
  await act(() => bridge.push('kb:syncProgress', { ...step, phase: 'done' }));
  expect(document.querySelector('[role=progressbar]')).toBeNull();
  // The second read was started by the `done` event.
  expect(bridge.count('kb:getOverview')).toBe(2);

  // The request that adds a folder is answered when all of it has been read.
  await press('挂载本地文件夹');
  // The add request is still open, so 方志 can get into the list only through a new read, which its
  // `scanning` event starts because the folder isn't listed yet.
  bridge.back['kb:getOverview'] = () => mounts(mount('手记'), mount('方志', { syncing: true }));
  await act(() => bridge.push('kb:syncProgress', { ...step, mountId: '方志', phase: 'scanning' }));
  await act(() => bridge.push('kb:syncProgress', { ...step, mountId: '方志', currentFile: '渡口.md' }));
  expect(shown()).toContain('正在索引 (5/4)：渡口.md');
});

test('a folder that could not be read is not called synchronised', async () => {
  // The sync requests themselves succeed. The trouble is carried by `lastError` of the mount, so
  // the section has to look into the answer before it reports success.
  const gone = mount('手记', { lastError: '已不在原处' });
  bridge.back['kb:syncAll'] = () => mounts(gone, mount('方志'));
  bridge.back['kb:syncMount'] = () => gone;
  await show();
  // The first button reads all folders, the second one this folder.
  for (const index of [0, 1]) {
    await press('立即同步', index);
    expect(shown()).toContain('未能完整同步：「手记」已不在原处');
    expect(shown()).not.toContain('同步完成');
  }

  // Who removes the folder meanwhile hears nothing more about it.
  bridge.back['kb:syncMount'] = undefined;
  await press('立即同步', 1);
  await press('从参考书架移除');
  // The sync answers while the removal is still waiting and sets its error message. The removal's
  // answer then has to clear it.
  await act(() => bridge.answer('kb:syncMount', gone));
  await act(() => bridge.answer('kb:removeMount', mounts()));
  expect(shown()).toContain('已从参考书架移除「手记」');
  expect(shown()).not.toContain('未能完整同步');
});

test('works are imported for study, also those before one that cannot be read', async () => {
  const work = { workId: 'ref_1', title: '雪城旧事', author: '', sourceFormat: 'epub', source: 'local' } as const;
  const shelf: ReferenceOverview = { works: [], externalDbPath: null, externalWorksCount: 0 };
  // The same object is returned on each read, so works that the import below puts into it are in
  // later overviews too.
  bridge.back['reference:listOverview'] = () => shelf;
  bridge.back['reference:importFile'] = (path) => {
    if (path === '/b.txt') throw new Error('TXT 文件内容为空');
    shelf.works = [{ ...work, chapterCount: 12, paragraphCount: 340, createdAt: '2027-01-01T00:00:00.000Z' }];
    return shelf.works[0]!;
  };
  await show();
  const files = ['/a.epub', '/b.txt'].map((path) => ({ path }));
  const drop = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: { types: ['Files'], files } });
  await act(async () => void document.querySelector('[aria-label=拖入或点击导入参考书]')!.dispatchEvent(drop));
  for (const text of ['已导入参考书《雪城旧事》。', 'TXT 文件内容为空', '12 章 · 340 段'])
    expect(shown()).toContain(text);

  // Answers with a copy, so `shelf.works` keeps its entry and can be used again further down.
  bridge.back['reference:deleteWork'] = () => ({ ...shelf, works: [] });
  await press('移除参考书');
  expect(shown()).toContain('已导入参考书（0）');

  // The settings are closed and opened again while a long work is imported.
  await act(async () => document.querySelector<HTMLElement>('[aria-label=拖入或点击导入参考书]')!.click());
  // Rendering null unmounts the whole tab with its component state, so the running import can be
  // shown afterwards only if it is known outside of the components.
  await act(async () => root.render(null));
  await show();
  expect(shown()).toContain('正在导入…');
  shelf.works = [...shelf.works, { ...shelf.works[0]!, workId: 'ref_2' }];
  // Answers the request made before the tab was closed. The tab that is open now has to take over
  // the result.
  await act(() => bridge.answer('reference:importDialog', { canceled: false, imported: shelf.works, overview: shelf }));
  expect(shown()).toContain('已导入参考书（2）');
});
