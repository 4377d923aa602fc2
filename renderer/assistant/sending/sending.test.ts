import { beforeEach, expect, test, vi } from 'vitest';
import type { AssistantMessage, BookRuntimeState } from '#shared/records/assistant';
import type { WorkspaceSnapshot } from '#shared/records/workspace';
import { HeldBridge } from '../../../tests/held-bridge';
import { useAssistantDraftStore } from '../../state/assistant-draft-store';
import { useAssistantStore } from '../../state/assistant-store';
import type { OpenFileBuffer } from '../../state/open-document';
import { useOverlayStore } from '../../state/overlay-store';
import { useWorkspaceStore } from '../../state/workspace-store';
import { excerptAround } from './active-document';
import { submitDraft } from './submit';

const CHAPTER = '夜航/正文/1.md';
const books = ['夜航', '长夜'].map((id) => ({ id, title: id, bookRoot: `/v/${id}` }));
const snapshot = { workspaceRoot: '/v', mode: 'vault', books, tree: [] } as unknown as WorkspaceSnapshot;
const buffer = (relPath: string, fields: Partial<OpenFileBuffer> = {}) =>
  ({
    relPath,
    name: relPath.split('/').at(-1),
    content: '雨',
    dirty: true,
    saving: false,
    loading: false,
    ...fields,
  }) as OpenFileBuffer;
const runtime = (messages: Partial<AssistantMessage>[] = [], fields: object = {}) =>
  ({
    bookKey: '/v/夜航',
    bookRoot: '/v/夜航',
    busy: false,
    activeThread: { messages },
    manuscriptEditPermission: { enabled: false },
    ...fields,
  }) as BookRuntimeState;

const workspace = useWorkspaceStore.getState;
const draft = useAssistantDraftStore.getState;
const options = { includeActiveDoc: true };
/** What was saved, in this order. */
let saved: string[];
let bridge: HeldBridge;

beforeEach(() => {
  saved = [];
  bridge = new HeldBridge();
  const paths = [CHAPTER, '夜航/人物/温伯.md', '夜航/人物/阿葵.md', '夜航/大纲/卷一.md', '长夜/正文/1.md'];
  useWorkspaceStore.setState({
    ...useWorkspaceStore.getInitialState(),
    snapshot,
    activeBookId: '夜航',
    activeRelPath: CHAPTER,
    openFiles: Object.fromEntries(paths.map((path) => [path, buffer(path)])),
    saveFile: async (path) => {
      saved.push(path);
      useWorkspaceStore.setState({ openFiles: { ...workspace().openFiles, [path]: buffer(path, { dirty: false }) } });
      return true;
    },
  });
  useAssistantStore.setState({ ...useAssistantStore.getInitialState(), runtime: runtime() }, true);
  useAssistantStore.getState().initSubscription();
  useAssistantDraftStore.setState(useAssistantDraftStore.getInitialState(), true);
  draft().setDraftPrompt(' 问 @人物/温伯.md ');
  for (const path of ['人物/温伯.md', '人物/阿葵.md']) draft().addMention(path);
});

test('the question leaves the draft when the conversation shows it, long before it is answered', async () => {
  const submitted = submitDraft(options);
  await vi.waitFor(() => expect(bridge.count('assistant:send')).toBe(1));
  expect(saved).toEqual([CHAPTER, '夜航/人物/温伯.md']);
  expect(bridge.asked.at(-1)!.sent).toMatchObject({
    bookId: '夜航',
    text: '问 @人物/温伯.md',
    mentions: ['人物/温伯.md'],
    activeDocument: { relPath: CHAPTER, content: '雨', cursorLine: 1, startLine: 1, dirty: false },
  });
  expect(await submitDraft(options)).toBe(false);
  draft().setDraftPrompt(' 问 @人物/温伯.md 再问');

  const asked = { id: 'q', role: 'user', text: '问 @人物/温伯.md' } as const;
  await bridge.push('assistant:event', {
    bookKey: '/v/夜航',
    type: 'snapshot',
    state: runtime([asked], { busy: true }),
  });
  expect(await submitted).toBe(true);
  expect(draft()).toMatchObject({ draftPrompt: '再问', mentions: [] });
});

test('a refused question stays in the draft as it was typed, also a command with a wide “／”', async () => {
  bridge.back['assistant:send'] = () => {
    throw new Error('正在生成回复');
  };
  draft().setDraftPrompt('／search 灯塔');
  expect(await submitDraft(options)).toBe(false);
  expect(bridge.asked.at(-1)!.sent).toMatchObject({ text: '/search 灯塔' });
  expect(draft().draftPrompt).toBe('／search 灯塔');
  expect(useAssistantStore.getState().errorMessage).toBe('正在生成回复');
});

test('excerpts stay for the next question when a command is sent', async () => {
  const place = { relPath: '正文/1.md', startLine: 1, endLine: 1, text: '雨' };
  // Quoted while another book was open.
  const excerpt = draft().addAttachment({ ...place, book: { title: '长夜', bookRoot: '/v/长夜' } });
  draft().setDraftPrompt('/status');
  bridge.back['assistant:send'] = () => runtime();
  expect(await submitDraft(options)).toBe(true);
  await vi.waitFor(() => expect(draft()).toMatchObject({ draftPrompt: '', attachments: [excerpt] }));
  useWorkspaceStore.setState({ activeRelPath: '长夜/正文/1.md' });
  draft().setDraftPrompt('/续写');
  expect(await submitDraft(options)).toBe(true);
  await vi.waitFor(() => expect(draft()).toMatchObject({ draftPrompt: '', attachments: [] }));
  expect(bridge.asked.at(-1)!.sent).toMatchObject({
    attachments: [{ ...place, relPath: '《长夜》正文/1.md' }],
    activeDocument: { relPath: '《长夜》长夜/正文/1.md' },
  });
});

test('when chapters may be written, everything of the book is saved first', async () => {
  useAssistantStore.setState({ runtime: runtime([], { manuscriptEditPermission: { enabled: true } }) });
  void submitDraft({ includeActiveDoc: false });
  await vi.waitFor(() => expect(bridge.count('assistant:send')).toBe(1));
  expect(saved.toSorted()).toEqual(
    Object.keys(workspace().openFiles)
      .filter((path) => path.startsWith('夜航'))
      .toSorted(),
  );
  await bridge.answer('assistant:send', runtime([{ id: 'q', role: 'user', text: '问 @人物/温伯.md' }]));
});

test.each<[string, Partial<ReturnType<typeof workspace>>, string]>([
  [
    'a save fails',
    {
      saveFile: async (path) => {
        const failure = { kind: 'disk', message: '磁盘已满' } as const;
        useWorkspaceStore.setState({ openFiles: { [path]: buffer(path, { failure }) } });
        return false;
      },
    },
    '自动保存「1.md」失败，已中止发送：磁盘已满',
  ],
  ['the writer types on and on', { saveFile: async () => true }, '「1.md」仍在持续编辑未落盘，请先保存后再发送'],
  [
    'the writer goes to another book',
    {
      saveFile: async () => {
        useWorkspaceStore.setState({ activeBookId: '长夜' });
        return true;
      },
    },
    '作品或工作区已切换，已取消发送',
  ],
])('nothing is sent when %s', async (_, state, message) => {
  useWorkspaceStore.setState(state);
  expect(await submitDraft(options)).toBe(false);
  expect(useOverlayStore.getState().statusMessage).toBe(message);
  expect(bridge.count('assistant:send')).toBe(0);
  expect(draft().draftPrompt).not.toBe('');
});

const lines = (count: number, length = 99) => `${'雨'.repeat(length)}\n`.repeat(count);
test.each([
  ['a short document whole', lines(36), 250, { length: 3600, startLine: 1, cursorLine: 3 }],
  ['the beginning, to the end of its line', lines(40), 0, { length: 3699, startLine: 1, cursorLine: 1 }],
  ['the end, from the start of its line', `${lines(40)}末`, 4001, { length: 3601, startLine: 5, cursorLine: 37 }],
  ['whole lines around the cursor', lines(100), 5050, { length: 3699, startLine: 33, cursorLine: 19 }],
  ['an endless line', '雨'.repeat(9000), 5000, { length: 3600, startLine: 1, cursorLine: 1 }],
])('an excerpt has %s', (_, text, cursor, { length, ...place }) => {
  const { content, ...found } = excerptAround(text, cursor);
  expect({ length: content.length, ...found }).toEqual({ length, ...place });
});
