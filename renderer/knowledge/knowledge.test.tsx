// @vitest-environment happy-dom
import { act, type FC } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { KbDocContent, KbDocRange, KbDocSummary, KbRangeRequest, KbSearchHit } from '#shared/records/knowledge';
import type { WorkspaceSnapshot } from '#shared/records/workspace';
import { allSettled, type Back, HeldBridge } from '../../tests/held-bridge';
import { useAssistantDraftStore } from '../state/assistant-draft-store';
import { type KbReaderTarget, useOverlayStore } from '../state/overlay-store';
import { useSettingsStore } from '../state/settings-store';
import { useWorkspaceStore } from '../state/workspace-store';
import { KbReaderModal } from './kb-reader-modal';
import { SidebarKnowledgePanel } from './knowledge-panel';

/**
 * The numbers matter to several tests: 12345 and 100 come back as "12,345 字 · 100 段", and 100 is
 * also where `rangeOf` ends the text. Without headings, the list falls back to that line of
 * counts.
 */
const DOC: KbDocSummary = {
  docId: 'd',
  mountId: 'm',
  mountName: '近海资料',
  relPath: '盐场志.txt',
  title: '盐场志',
  docKind: 'long_work',
  format: 'txt',
  charCount: 12345,
  paragraphCount: 100,
  tags: [],
  aliases: [],
  headings: [],
  folderPath: '',
  updatedAt: '',
};
/**
 * Two paragraphs deep in the text, so there is more to read on both sides of them.
 */
const TARGET: KbReaderTarget = { ...DOC, paragraphStart: 60, paragraphEnd: 61 };
const note = (content: string): KbDocContent => ({ ...DOC, docKind: 'note', content, truncated: false });

/** Answers like the back end, which never sends more than `most` paragraphs at once. */
const rangeOf = (most: number) => (request: KbRangeRequest) => {
  // A request without context counts asks for exactly its own range.
  const { startIdx = 1, endIdx = 1, beforeCount = 0, afterCount = 0 } = request;
  const from = Math.max(1, startIdx - beforeCount);
  // The nearest of three limits wins. With `rangeOf(7)`, a request for 36 to 53 ends at min(100,
  // 53, 42) = 42, which makes the answer a short one.
  const to = Math.min(DOC.paragraphCount, endIdx + afterCount, from + most - 1);
  const paragraphs = Array.from({ length: to - from + 1 }, (_, at) => ({
    ordinal: from + at,
    text: `第${from + at}段`,
  }));
  const edges = { hasMoreBefore: from > 1, hasMoreAfter: to < DOC.paragraphCount, totalParagraphs: DOC.paragraphCount };
  return { ...DOC, paragraphs, startOrdinal: from, endOrdinal: to, ...edges } satisfies KbDocRange;
};

let root: Root;
const text = () => document.body.textContent;
/**
 * The whole label has to match. An edge button that is busy reads "加载前文中…" and would not be found.
 */
const button = (name: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === name)!;
const click = (name: string) => act(async () => button(name).click());
/**
 * Takes the ordinals from labels such as "#54", in the order in which they stand on the page.
 */
const numbers = () =>
  [...document.querySelectorAll('.para button')].map(({ textContent }) => Number(textContent!.slice(1)));

/**
 * The bridge is made before the render, because the components already ask it while mounting. It
 * is returned so that a test can exchange its answers later or give them by hand.
 */
async function show(Component: FC, back: Back): Promise<HeldBridge> {
  const bridge = new HeldBridge(back);
  await act(async () => root.render(<Component />));
  await act(allSettled);
  return bridge;
}

// React expects this flag wherever `act` is used. The container has to be in the document, since
// the helpers search all of it, and the stores outlive a single test.
beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  root = createRoot(document.body.appendChild(document.createElement('div')));
  useAssistantDraftStore.getState().clearAttachments();
});
// Unmounting comes first, so that resetting the stores renders nothing any more.
afterEach(() => {
  act(() => root.unmount());
  useOverlayStore.setState({ kbReaderTarget: null });
  useWorkspaceStore.setState({ snapshot: null, activeBookId: null });
});

test('reading back leaves no gap where an answer was short, and what was read survives a failure', async () => {
  useOverlayStore.setState({ kbReaderTarget: TARGET });
  const bridge = await show(KbReaderModal, { 'kb:readRange': rangeOf(30) });
  // With a limit of 30 an answer from 54 could reach 83. That it ends at 73 shows the range that
  // was asked for, not a shortened one.
  expect([numbers()[0], numbers().at(-1)]).toEqual([54, 73]);

  // The 18 paragraphs before 54 now take three answers: 36 to 42, 43 to 49 and 50 to 53. Together
  // with the 20 already there they make 38, without a gap.
  bridge.back['kb:readRange'] = rangeOf(7);
  await click('加载前文');
  await act(allSettled);
  expect(numbers()).toEqual(Array.from({ length: 38 }, (_, at) => 36 + at));

  bridge.back['kb:readRange'] = () => {
    throw new Error('读不到');
  };
  // The failure sets only the error and leaves the passage alone, so the 38 paragraphs stay and
  // can still be quoted.
  await click('加载后文');
  await act(allSettled);
  expect(document.querySelector('[role=alert]')?.textContent).toBe('读不到');
  expect(numbers()).toHaveLength(38);
  // No paragraph was selected, so the quote takes the found ones, 60 and 61, rather than the first
  // ones of the page. Quoting also closes the reader.
  await click('引用到助手');
  expect(useAssistantDraftStore.getState().attachments).toMatchObject([
    { relPath: '知识库/近海资料/盐场志.txt', startLine: 60, endLine: 61, text: '第60段\n第61段' },
  ]);
  expect(useOverlayStore.getState().kbReaderTarget).toBeNull();
});

test('the passage that was found is in the middle of the page, a very long paragraph at its beginning', async () => {
  // Nothing is laid out in this environment, so the height of a paragraph has to be supplied: 0
  // fits into the page, 9000 is taller than it.
  const scrolled = vi.spyOn(Element.prototype, 'scrollIntoView').mockReturnValue();
  const height = vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(0);
  for (const [pixels, block] of [
    [0, 'center'],
    [9000, 'start'],
  ] as const) {
    height.mockReturnValue(pixels);
    await show(KbReaderModal, { 'kb:readRange': rangeOf(30) });
    await act(async () => useOverlayStore.setState({ kbReaderTarget: TARGET }));
    await act(allSettled);
    expect(scrolled).toHaveBeenLastCalledWith({ block });
    // Each turn sets the same `TARGET` object. Closing in between makes the next one a change, so
    // the text is opened again.
    await act(async () => useOverlayStore.setState({ kbReaderTarget: null }));
  }
  // The spies sit on prototypes that the other tests share.
  vi.restoreAllMocks();
});

test("a chapter's title is shown once, also when the text itself begins with it", async () => {
  const paragraphs = [
    { ordinal: 1, chapterTitle: '第一章 雨夜', text: '第一章 雨夜' },
    { ordinal: 2, chapterTitle: '第一章 雨夜', text: '雨' },
    { ordinal: 3, chapterTitle: '第二章 借灯', text: '灯' },
  ];
  useOverlayStore.setState({ kbReaderTarget: TARGET });
  // Only the paragraphs are replaced. The edges still belong to the place around 60, which is why
  // both buttons are part of the expected text.
  await show(KbReaderModal, { 'kb:readRange': (request) => ({ ...rangeOf(3)(request), paragraphs }) });
  const shown = document.querySelector('[role=document]')!.textContent;
  // #1 is its own heading, #2 continues the chapter and gets none, and #3 has a new title, which
  // stands before its number.
  expect(shown).toBe('加载前文#1第一章 雨夜#2雨第二章 借灯#3灯加载后文');
});

test('a document is shown as what it is by now', async () => {
  const overview = { ...note('开篇'), docKind: 'long_work' as const };
  const refuse = () => {
    throw new Error('读不到');
  };
  // In turn: still a note; meanwhile a long work, read in pages; a long work whose pages cannot be
  // read, so its opening text is shown; and a document that cannot be read at all.
  for (const [back, shown] of [
    [{ 'kb:readDoc': () => note('上灯') }, '上灯只读精读 · 共 12,345 字'],
    [{ 'kb:readDoc': () => overview, 'kb:readRange': rangeOf(30) }, '长篇分页精读（#1-27 / 共 100 段）'],
    [{ 'kb:readDoc': () => overview, 'kb:readRange': refuse }, '开篇只读精读'],
    [{ 'kb:readDoc': refuse }, '读不到只读知识库'],
  ] satisfies [Back, string][]) {
    // The target says "note" throughout, so it is the answer of `kb:readDoc` that decides between
    // the readers.
    const target = { ...TARGET, docKind: 'note' as const, paragraphStart: 1, paragraphEnd: 15 };
    await show(KbReaderModal, back);
    await act(async () => useOverlayStore.setState({ kbReaderTarget: target }));
    await act(allSettled);
    expect(text()).toContain(shown);
    await act(async () => useOverlayStore.setState({ kbReaderTarget: null }));
  }
});

/**
 * The title doubles as the id, so hits with different titles are different items. As a long work,
 * a hit is quoted through `kb:readRange` and not `kb:readDoc`.
 */
const hit = (title: string): KbSearchHit => ({
  ...DOC,
  title,
  hitId: title,
  paragraphStart: 4,
  paragraphEnd: 5,
  snippet: `${title}的片段`,
  score: 1,
});

async function type(words: string): Promise<void> {
  const field = document.querySelector('input')!;
  await act(async () => {
    // React remembers a value that is assigned to the field itself and would then ignore the event
    // as no change. The setter of the prototype goes past that.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, words);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
  // A separate `act`, so that the new words are rendered before Enter is handled.
  await act(async () => void field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
}

test('the list follows the latest words, and a passage that cannot be read is quoted by its snippet', async () => {
  const books = ['甲', '乙'].map((id) => ({ id, title: id, bookRoot: `/${id}`, workspaceMode: 'vault' as const }));
  const snapshot = { workspaceRoot: '/', workspaceName: '', mode: 'vault', books, tree: [] } as WorkspaceSnapshot;
  useWorkspaceStore.setState({ snapshot, activeBookId: '甲' });
  const mounts = [{ id: 'm', name: '近海资料', effectiveEnabled: true, docCount: 1 }] as never;
  // Searches and range reads have no ready answer here. They stay open until the test answers or
  // refuses them.
  const bridge = await show(SidebarKnowledgePanel, {
    'kb:listTree': () => ({ mounts, folders: [], docs: [DOC], totalDocs: 1 }),
  });
  expect(text()).toContain('12,345 字 · 100 段');

  await type('灯');
  await type('灯油');
  expect(text()).toContain('正在检索参考书架…');
  const found = (title: string) => ({
    available: true,
    query: '',
    hits: [hit(title)],
    totalCount: 1,
    activeMountCount: 1,
    message: '',
  });
  // The second search (1) is answered before the first (0). The late answer for "灯" must not
  // replace the newer hits.
  await act(async () => bridge.answer('kb:search', found('灯油'), 1));
  await act(async () => bridge.answer('kb:search', found('灯'), 0));
  expect(text()).toContain('灯油的片段');

  await click('引用到助手');
  // The refused read makes `resolveKbExcerptText` fall back to the snippet, with the paragraph
  // numbers of the hit, 4 and 5.
  await act(async () => bridge.refuse('kb:readRange', '读不到'));
  expect(useAssistantDraftStore.getState().attachments).toMatchObject([
    { relPath: '参考书架/近海资料/盐场志.txt', startLine: 4, endLine: 5, text: '灯油的片段' },
  ]);

  // Without words, `buildKbListItems` goes back to the documents.
  await type('');
  expect(text()).toContain('12,345 字 · 100 段');
  await act(async () => useWorkspaceStore.setState({ activeBookId: '乙' }));
  await act(allSettled);
  expect(bridge.asked.at(-1)).toMatchObject({ channel: 'kb:listTree', sent: { bookKey: '/乙' } });

  // A folder can be switched off in the settings.
  bridge.back['kb:listTree'] = () => ({ mounts: [], folders: [], docs: [], totalDocs: 0 });
  // One `act` for each state, so that the panel sees the settings open and then close. The list is
  // read anew after that.
  for (const modalOpen of [true, false]) await act(async () => useSettingsStore.setState({ modalOpen }));
  await act(allSettled);
  expect(text()).toContain('尚未启用参考书架');
});

test('the writer hears of a folder of this book that could not be read', async () => {
  // Both folders have an error, but only the first is enabled for this book. The exact message
  // below shows that the other is left out.
  const mounts = [
    { id: 'm', name: '近海资料', effectiveEnabled: true, docCount: 1, lastError: '已不在原处' },
    { id: 'n', name: '别书资料', effectiveEnabled: false, docCount: 1, lastError: '没有权限' },
  ] as never;
  await show(SidebarKnowledgePanel, {
    'kb:listTree': () => ({ mounts, folders: [], docs: [DOC], totalDocs: 1 }),
    'kb:syncAll': () => ({ mounts, totalDocs: 2, totalNotes: 0, totalLongWorks: 2, activeMountCount: 1 }),
  });
  await act(async () => document.querySelector<HTMLElement>('[aria-label=立即同步参考书架]')!.click());
  await act(allSettled);
  expect(useOverlayStore.getState().statusMessage).toBe('未能完整同步：「近海资料」已不在原处');
});

test('a folder that was just added shows that it is being read, and afterwards what could not be', async () => {
  const mount = { id: 'm', name: '近海资料', effectiveEnabled: true, lastError: '1 份文件解析失败' } as never;
  // Makes a handler for a given list of folders, so that the shelf can be empty at first and
  // filled later.
  const listed = (mounts: never[]) => () => ({ mounts, folders: [], docs: [], totalDocs: 0 });
  const bridge = await show(SidebarKnowledgePanel, { 'kb:listTree': listed([]) });
  await click('挂载本地参考书/资料文件夹');
  bridge.back['kb:listTree'] = listed([mount]);
  // Choosing the folder is still unanswered at this point, so the progress message alone has to
  // bring up the waiting text.
  await act(() => bridge.push('kb:syncProgress', { phase: 'scanning' } as never));
  expect(text()).toContain('正在检索参考书架…');
  await act(async () => bridge.answer('kb:pickAndAddMount', { canceled: false, mount, overview: null as never }));
  await act(allSettled);
  expect(useOverlayStore.getState().statusMessage).toBe('未能完整同步：「近海资料」1 份文件解析失败');
});
