// @vitest-environment happy-dom
import { history, undo } from '@codemirror/commands';
import { EditorView } from '@codemirror/view';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { ExpansionMaterial } from '#shared/records/expansion';
import { allSettled, HeldBridge } from '../../../tests/held-bridge';
import { useEditorPrefsStore } from '../../state/editor-prefs';
import type { EditorPane } from '../feature-plugin';
import { InlineExpansion } from './inline-expansion';
import { inlineExpansionPreviewExtension, inlinePreviewField } from './preview';

const BOOK = { id: '.', title: '夜航', bookRoot: '/书', workspaceMode: 'single-book' } as const;
const TEXT = '雨下了一夜。((写雨夜打斗))天亮了。';

let bridge: HeldBridge;
let view: EditorView;
let pane: EditorPane;
let expansion: InlineExpansion;
let notices: string[];

const text = () => view.state.doc.toString();
const session = () => expansion.state().session;
const preview = () => view.state.field(inlinePreviewField);
const type = (from: number, insert: string, to = from) => view.dispatch({ changes: { from, to, insert } });
const asked = () => bridge.waiting('expansion:generate').at(-1)!;

async function trigger(): Promise<void> {
  view.dispatch({ selection: { anchor: text().indexOf('写雨') } });
  expansion.triggerAtCursor(false);
  await allSettled();
}

/** The model's whole answer to the request that waits longest. */
const answer = (text: string) => bridge.answer('expansion:generate', { requestId: '', text });

function open(doc: string): void {
  view = new EditorView({ doc, extensions: [history(), inlineExpansionPreviewExtension(expansion)] });
  pane = { ...pane, view };
}

beforeEach(() => {
  bridge = new HeldBridge({
    'book:resolveExpansionMaterials': () => [],
    'expansion:cancel': () => ({ cancelled: true }),
  });
  notices = [];
  useEditorPrefsStore.setState({ lastLostDraft: null, expansionQuickMode: true });
  pane = {
    view: null,
    relPath: '正文/第一章.md',
    book: BOOK,
    expansion: { syntax: 'double', prefix: 'AI' },
    notify: (notice: string) => notices.push(notice),
  } as unknown as EditorPane;
  expansion = new InlineExpansion(() => pane);
  open(TEXT);
});

test('a passage grows over its prompt, is kept, and one undo brings the prompt back', async () => {
  await trigger();
  const { requestId } = asked();
  expect(asked()).toMatchObject({
    prompt: '写雨夜打斗',
    chapterTitle: '第一章',
    cleanBefore: '雨下了一夜。',
    cleanAfter: '天亮了。',
    useMaterials: true,
  });
  expansion.receive({ requestId, chunk: '刀', accumulated: '刀' });
  expansion.receive({ requestId: 'other', chunk: '', accumulated: '别人的' });
  await vi.waitFor(() => expect(preview()).toMatchObject({ status: 'generating', draftText: '刀' }));
  type(0, '那年冬天，');
  await answer('刀光一闪。');
  expect(session()).toMatchObject({ status: 'ready', versions: ['刀光一闪。'] });
  expect(text()).toBe(`那年冬天，${TEXT}`);

  expansion.commit();
  expect(text()).toBe('那年冬天，雨下了一夜。刀光一闪。天亮了。');
  expect([session(), preview()]).toEqual([null, null]);
  undo(view);
  expect(text()).toBe(`那年冬天，${TEXT}`);
  expect(notices).toEqual(['已采纳扩写（Ctrl+Z 可单步撤回）']);
});

test('versions and the changes made in them are kept, also when a later attempt fails', async () => {
  await trigger();
  await answer('一。');
  expansion.toggleEditing();
  expansion.onDraftChange('一改。');
  expansion.regenerate();
  await allSettled();
  await answer('二。');
  expansion.switchVersion(-1);
  expect(session()).toMatchObject({ draftText: '一改。', versions: ['一改。', '二。'] });
  expansion.regenerate();
  await allSettled();
  await bridge.refuse('expansion:generate', '余额不足');
  expect(session()).toMatchObject({ status: 'ready', draftText: '一改。', error: { message: '余额不足' } });
  expect(preview()).toMatchObject({ status: 'ready', draftText: '一改。' });
});

test('what had come of a passage before it broke off can be kept', async () => {
  await trigger();
  const { requestId } = asked();
  expansion.receive({ requestId, chunk: '刀光', accumulated: '刀光' });
  await bridge.refuse('expansion:generate', '回复在写完前中断了');
  expect(session()).toMatchObject({ status: 'ready', draftText: '刀光', error: { message: '回复在写完前中断了' } });
  expansion.commit();
  expect(text()).toBe('雨下了一夜。刀光天亮了。');
});

test('a first attempt that fails leaves the text as it was, and can be repeated while the prompt is there', async () => {
  await trigger();
  await bridge.refuse('expansion:generate', '网络不可用');
  expect([session()?.status, preview(), text()]).toEqual(['error', null, TEXT]);
  type(0, '昨夜');
  // The caret stands behind the prompt since the first attempt.
  expansion.triggerAtCursor(false);
  await allSettled();
  expect(asked()).toMatchObject({ from: TEXT.indexOf('((') + 2 });
  await bridge.refuse('expansion:generate', '网络不可用');
  type(text().indexOf('打斗'), '大');
  expansion.regenerate();
  expect(session()).toMatchObject({
    status: 'error',
    error: { message: '正文或括号选区已发生变化，请重新触发扩写。' },
  });
  undo(view);
  expansion.regenerate();
  await allSettled();
  await answer('好。');
  expect(session()?.status).toBe('ready');
});

test('after a failure the prompt is selected where it stands now, or nothing is', async () => {
  const selected = () => view.state.sliceDoc(view.state.selection.main.from, view.state.selection.main.to);
  await trigger();
  await bridge.refuse('expansion:generate', '网络不可用');
  type(0, '昨夜');
  expansion.discard();
  expect(selected()).toBe('((写雨夜打斗))');

  await trigger();
  await bridge.refuse('expansion:generate', '网络不可用');
  type(text().indexOf('打斗'), '大');
  view.dispatch({ selection: { anchor: 0 } });
  expansion.discard();
  expect([session(), selected()]).toEqual([null, '']);
});

describe('stopping', () => {
  test('cancels the request, and its late answer belongs to nobody', async () => {
    await trigger();
    const { requestId } = asked();
    expansion.escape();
    expect(bridge.asked).toContainEqual({ channel: 'expansion:cancel', sent: requestId });
    expect(session()).toBeNull();
    const { from, to } = view.state.selection.main;
    expect(view.state.sliceDoc(from, to)).toBe('((写雨夜打斗))');
    await answer('太晚了。');
    expect([session(), preview(), text()]).toEqual([null, null, TEXT]);
  });

  test('keeps what had come, as the model may only have stalled', async () => {
    await trigger();
    expansion.receive({ requestId: asked().requestId, chunk: '刀光', accumulated: '刀光' });
    await vi.waitFor(() => expect(session()?.draftText).toBe('刀光'));
    expansion.escape();
    expect([useEditorPrefsStore.getState().lastLostDraft, notices.length]).toEqual(['刀光', 1]);
  });

  test('goes back to the draft before it', async () => {
    await trigger();
    await answer('一。');
    expansion.regenerate();
    await allSettled();
    expansion.stopGenerating();
    expect(session()).toMatchObject({ status: 'ready', draftText: '一。' });
  });
});

test('a draft is thrown away only by two quick presses', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await trigger();
  await answer('一。');
  expansion.escape();
  vi.advanceTimersByTime(1600);
  expansion.escape();
  expect(session()).toMatchObject({ status: 'ready', escArmed: true });
  expansion.escape();
  vi.useRealTimers();
  expect([session(), text()]).toEqual([null, TEXT]);
  expect(useEditorPrefsStore.getState().lastLostDraft).toBe('一。');
});

describe('the draft can be found again', () => {
  const lost = () => useEditorPrefsStore.getState().lastLostDraft;
  beforeEach(async () => {
    await trigger();
    await answer('一。');
    expansion.toggleEditing();
    expansion.onDraftChange('我的话。');
  });

  test('when the text under it changes', () => {
    type(TEXT.indexOf('打斗'), '大');
    expect([session(), lost(), notices.length]).toEqual([null, '我的话。', 1]);
  });

  test('when the pane shows another document, which stays as it is', () => {
    expansion.leave();
    open(`另一章。${TEXT}`);
    expansion.commit();
    expect([session(), lost(), notices.length]).toEqual([null, '我的话。', 1]);
    expect(text()).toBe(`另一章。${TEXT}`);
  });

  test('when another prompt is expanded', async () => {
    type(0, '((甲))');
    view.dispatch({ selection: { anchor: 3 } });
    expansion.triggerAtCursor(false);
    await allSettled();
    expect([session()?.target.prompt, lost(), notices.length]).toEqual(['甲', '我的话。', 1]);
  });

  test('when a further attempt is interrupted', async () => {
    expansion.regenerate();
    await allSettled();
    expansion.leave();
    expect(lost()).toBe('我的话。');
  });
});

test('an empty draft is not kept', async () => {
  await trigger();
  await answer('一。');
  expansion.onDraftChange(' \n');
  expansion.commit();
  expect(session()?.error?.message).toBe('扩写正文不能为空，请微调或重新生成。');
  expect(text()).toBe(TEXT);
});

describe('the dialog', () => {
  const choices = { useMaterials: true, materials: [], targetLength: 'long' } as const;

  test('comes first without the quick mode, and starts nothing when the prompt changed meanwhile', async () => {
    useEditorPrefsStore.setState({ expansionQuickMode: false });
    await trigger();
    expect(expansion.state().dialog?.target.prompt).toBe('写雨夜打斗');
    type(TEXT.indexOf('打斗'), '大');
    expansion.submitDialog(choices);
    expect([session(), notices]).toEqual([null, ['正文或括号选区已发生变化，请重新触发扩写。']]);
  });

  test('finds its prompt again when text was added above it', async () => {
    view.dispatch({ selection: { anchor: TEXT.indexOf('写雨') } });
    expansion.triggerAtCursor(true);
    type(0, '那年冬天，');
    expansion.submitDialog(choices);
    await allSettled();
    expect([asked().from, notices]).toEqual([text().indexOf('(('), []]);
  });

  test('that changes a running session keeps its versions', async () => {
    await trigger();
    await answer('一。');
    expansion.reopenSettings();
    expansion.submitDialog({
      ...choices,
      extraInstruction: '短'.repeat(250),
      materials: [{ kind: 'character', title: '甲', excerpt: '剑客', selected: true } as ExpansionMaterial],
      kbCards: ['a', ' ', 'a', 'b', 'c', 'd'].map((docId) => ({ docId, title: '', mountName: '' })),
    });
    await allSettled();
    expect(asked()).toMatchObject({
      targetLength: 'long',
      extraInstruction: '短'.repeat(200),
      materials: [{ type: '角色', title: '甲', text: '剑客' }],
      kbCardDocIds: ['a', 'b', 'c'],
    });
    await answer('二。');
    expect(session()).toMatchObject({ versions: ['一。', '二。'], versionIdx: 1 });
  });
});

test('a repeated trigger asks only once', async () => {
  const release = bridge.hold('book:resolveExpansionMaterials');
  await trigger();
  await trigger();
  release();
  await allSettled();
  expect(bridge.count('expansion:generate')).toBe(1);
});
