// @vitest-environment happy-dom
import { getSearchQuery } from '@codemirror/search';
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { searchSelection } from './chapter-search';

test('a search for selected words does not look for the tags of their colour', () => {
  const doc = '甲<span data-qv-color="red">乙丙</span>';
  const view = new EditorView({ doc, selection: { anchor: 1, head: doc.indexOf('丙') } });
  searchSelection(view);
  expect(getSearchQuery(view.state).search).toBe('乙');
});
