// @vitest-environment happy-dom
import { act, type ComponentProps } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ExpansionMaterial } from '#shared/records/expansion';
import type { KbDocSummary } from '#shared/records/knowledge';
import { allSettled, HeldBridge } from '../../../tests/held-bridge';
import { useEditorPrefsStore } from '../../state/editor-prefs';
import type { EditorPane } from '../feature-plugin';
import { ExpansionModal } from './expansion-dialog';

const BOOK = { id: '.', title: '夜航', bookRoot: '/书', workspaceMode: 'single-book' } as const;
const material = (title: string, selected: boolean): ExpansionMaterial => ({
  path: `人物/${title}.md`,
  name: title,
  title,
  kind: 'character',
  excerpt: '',
  score: 3,
  matchedBy: 'mention',
  selected,
});

let bridge: HeldBridge;
let root: Root;
const submit = vi.fn();

async function open(book: EditorPane['book'], initial?: ComponentProps<typeof ExpansionModal>['dialog']['initial']) {
  const target = { from: 0, to: 6, prompt: '写雨', originalSlice: '((写雨))' };
  const pane = { book, relPath: '正文/第一章.md' } as EditorPane;
  const dialog = { target, chapterText: '((写雨))天亮了。', initial };
  root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => {
    root.render(<ExpansionModal pane={pane} dialog={dialog} onClose={vi.fn()} onSubmit={submit} />);
    await allSettled();
  });
}

const button = (text: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.includes(text))!;
const click = (text: string) =>
  act(async () => {
    button(text).click();
    await allSettled();
  });
const pressEnter = (element: Element, init = {}) =>
  act(async () => {
    element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...init }));
  });
const type = (field: HTMLTextAreaElement | HTMLInputElement, text: string) =>
  act(async () => {
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, text);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  useEditorPrefsStore.setState({ autoIncludeMaterials: true, expansionDefaultLength: 'short' });
  bridge = new HeldBridge({
    'book:resolveExpansionMaterials': () => [material('沈砚', true), material('温伯', false)],
    'book:listAllMaterials': () => [material('沈砚', true), material('罗照', true)],
    'kb:listTree': () => {
      const docs = ['甲', '乙', '丙', '丁'].map((title) => ({ docId: title, title, mountName: '技巧', relPath: '' }));
      return { mounts: [], folders: [], docs: docs as KbDocSummary[], totalDocs: 4 };
    },
  });
});
afterEach(() => {
  act(() => root.unmount());
  submit.mockClear();
});

test('Enter sends what the dialog began with, except where it has another use', async () => {
  await open(BOOK);
  const prompt = document.querySelector('textarea')!;
  await pressEnter(prompt);
  await pressEnter(button('短 ~150字'));
  expect(submit).not.toHaveBeenCalled();
  await type(prompt, ' 写雨 ');
  await pressEnter(prompt, { ctrlKey: true });
  expect(submit.mock.calls).toEqual([
    [{ useMaterials: true, materials: [material('沈砚', true), material('温伯', false)], targetLength: 'short' }],
  ]);
});

test('notes of the book and of the knowledge base are added and left out', async () => {
  await open(BOOK);
  await click('沈砚');
  await click('添加设定');
  await click('罗照');
  await click('附加知识库');
  await act(async () => {
    await vi.waitFor(() => expect(bridge.count('kb:listTree')).toBe(1));
    await allSettled();
  });
  for (const note of ['甲', '乙', '丙']) await click(note);
  expect(button('丁').disabled).toBe(true);
  await click('技巧卡乙');
  await click('生成并预览');
  const [{ materials, kbCards }] = submit.mock.calls[0]!;
  expect(materials.map(({ title, selected }: ExpansionMaterial) => [title, selected])).toEqual([
    ['罗照', true],
    ['沈砚', false],
    ['温伯', false],
  ]);
  expect(kbCards.map(({ docId }: { docId: string }) => docId)).toEqual(['甲', '丙']);
});

test('a running session gives its choices, and nothing is looked for again', async () => {
  const initial = { useMaterials: true, materials: [], promptOverride: '写雪', targetLength: 'long' } as const;
  await open(BOOK, initial);
  await click('生成并预览');
  expect(submit).toHaveBeenCalledWith(initial);
  expect(bridge.count('book:resolveExpansionMaterials')).toBe(0);
});

test('outside a book there are no materials', async () => {
  await open(null);
  await click('生成并预览');
  expect(submit).toHaveBeenCalledWith({ useMaterials: false, materials: [], targetLength: 'short' });
  expect(bridge.count('book:resolveExpansionMaterials')).toBe(0);
});
