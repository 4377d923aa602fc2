// @vitest-environment happy-dom
import { getSearchQuery, replaceAll, SearchQuery, setSearchQuery } from '@codemirror/search';
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { chapterSearch, searchSelection } from './chapter-search';
import { livePreview } from './live-preview';

test('a search for selected words does not look for the tags of their colour', () => {
  const doc = '甲<span data-qv-color="red">乙丙</span>';
  const view = new EditorView({ doc, selection: { anchor: 1, head: doc.indexOf('丙') } });
  searchSelection(view);
  expect(getSearchQuery(view.state).search).toBe('乙');
});

test('what the menu pastes into a field of the panel counts before any key is pressed', () => {
  const view = new EditorView({ doc: '沈砚', selection: { anchor: 0, head: 2 }, extensions: chapterSearch() });
  searchSelection(view);
  const replacement = view.dom.querySelector<HTMLInputElement>('[name=replace]')!;
  replacement.value = '沈墨';
  replacement.dispatchEvent(new Event('input', { bubbles: true }));
  expect(getSearchQuery(view.state)).toMatchObject({ search: '沈砚', replace: '沈墨' });
});

test.each([
  ['阿晚', '小晚', '---\nalias: 阿晚\n---\n阿晚', '---\nalias: 阿晚\n---\n小晚', '---\nalias: 小晚\n---\n小晚'],
  [
    '"',
    '”',
    '<span data-qv-color="red">灯"</span>',
    '<span data-qv-color="red">灯”</span>',
    '<span data-qv-color=”red”>灯”</span>',
  ],
  [' ', '', '## 借 灯\n她 走了', '## 借灯\n她走了', '##借灯\n她走了'],
])('replacing all "%s" changes nothing that live preview hides', (search, replace, doc, visibly, everywhere) => {
  for (const [preview, replaced] of [
    [livePreview(), visibly],
    [[], everywhere],
  ] as const) {
    const view = new EditorView({ doc, extensions: [chapterSearch(), preview] });
    view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ search, replace })) });
    replaceAll(view);
    expect(view.state.doc.toString()).toBe(replaced);
  }
});

test('whole words are those of English; a Chinese name is found in its clause', () => {
  const view = new EditorView({ doc: '林舟来了，tomorrow tom', extensions: chapterSearch() });
  for (const search of ['林舟', 'tom']) {
    view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ search, replace: '他', wholeWord: true })) });
    replaceAll(view);
  }
  expect(view.state.doc.toString()).toBe('他来了，tomorrow 他');
});

test.each([
  [' ', '', '　　她 走了', '　　她走了'],
  ['...', '……', '他……走了...', '他……走了……'],
  ['，', '、', '1,000人，马', '1,000人、马'],
  ['café', '茶馆', 'Cafe\u0301，cafe', '茶馆，cafe'],
])('replacing all "%s" leaves similar characters alone', (search, replace, doc, replaced) => {
  const view = new EditorView({ doc, extensions: chapterSearch() });
  view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ search, replace })) });
  replaceAll(view);
  expect(view.state.doc.toString()).toBe(replaced);
});
