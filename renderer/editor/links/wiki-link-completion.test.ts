// @vitest-environment happy-dom
import { type Completion, CompletionContext, type CompletionResult } from '@codemirror/autocomplete';
import { EditorView, runScopeHandlers } from '@codemirror/view';
import { expect, test } from 'vitest';
import type { BookNote } from '#shared/records/book';
import { wikiLinkCompletionExtension, wikiLinkSource } from './wiki-link-completion';

const note = (bookRelPath: string, name: string, title = name): BookNote => {
  const more = { kind: 'character', aliases: [], summary: '', outgoingLinks: [] } as const;
  return { relPath: bookRelPath, bookRelPath, name, title, ...more, aliases: [], outgoingLinks: [] };
};
const notes = [note('张三.md', '张三'), note('人物/李四.md', '李四'), note('王五.md', '王五', '老王')];

test.each([
  ['见[[张|', '见[[张三]]|'],
  ['见[[张|]]吧', '见[[张三]]|吧'],
  ['见【【张|】】吧', '见[[张三]]|吧'],
  ['[[王五]]和[[李|', '[[王五]]和[[人物/李四|李四]]|'],
  ['[[王|', '[[王五|老王]]|'],
])('%s becomes %s', (text, expected) => {
  const caret = text.indexOf('|');
  const view = new EditorView({ doc: text.slice(0, caret) + text.slice(caret + 1) });
  const found = wikiLinkSource(() => notes)(new CompletionContext(view.state, caret, false)) as CompletionResult;
  const best = found.options[0]!;
  (best.apply as (view: EditorView, option: Completion, from: number, to: number) => void)(
    view,
    best,
    found.from,
    caret,
  );
  const { head } = view.state.selection.main;
  expect(`${view.state.sliceDoc(0, head)}|${view.state.sliceDoc(head)}`).toBe(expected);
});

test('Escape is left to the dialog around the text once a letter stands there', async () => {
  const view = new EditorView({ extensions: wikiLinkCompletionExtension(() => notes) });
  view.dispatch({ ...view.state.replaceSelection('张'), userEvent: 'input.type' });
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(runScopeHandlers(view, new KeyboardEvent('keydown', { key: 'Escape' }), 'editor')).toBe(false);
});
