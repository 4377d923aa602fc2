// @vitest-environment happy-dom
import { EditorView } from '@codemirror/view';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EntityTerm } from '#shared/records/book';
import { entityHighlightExtension } from './entity-highlight';

const term = (name: string): EntityTerm => {
  const relPath = `人物/${name}.md`;
  return { term: name, relPath, bookRelPath: relPath, title: name, kind: 'character', summary: '', aliases: [] };
};
const LONG = '海'.repeat(4001);
let entities = [term('罗照'), term('温伯')];
let view: EditorView;

function show(doc: string): void {
  const extension = entityHighlightExtension({
    enabled: true,
    getSelfRelPath: () => '人物/阿葵.md',
    getEntities: () => entities,
    expansionOptions: { syntax: 'double', prefix: 'AI' },
  });
  view = new EditorView({ doc, extensions: extension, parent: document.body });
}
const marked = () =>
  [...view.dom.querySelectorAll('.qv-entity-hint')].map((mark) => `${mark.textContent}@${view.posAtDOM(mark)}`);
const replace = (from: number, to: number, insert: string) => view.dispatch({ changes: { from, to, insert } });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  view.destroy();
  vi.useRealTimers();
});

test('in a short text the first mention is marked at every key', () => {
  show('罗照，罗照。阿葵。');
  expect(marked()).toEqual(['罗照@0']);
  replace(1, 1, '小');
  expect(marked()).toEqual(['罗照@4']);
});

test('in a long text a name that is written in loses its mark at once, and the next one gets it after a pause', () => {
  show(`罗照罗照温伯${LONG}`);
  replace(6, 6, '说');
  replace(0, 0, '小');
  expect(marked()).toEqual(['罗照@1', '温伯@5']);
  replace(2, 2, '大');
  expect(marked()).toEqual(['温伯@6']);
  vi.advanceTimersByTime(199);
  expect(marked()).toEqual(['温伯@6']);
  vi.advanceTimersByTime(1);
  expect(marked()).toEqual(['罗照@4', '温伯@6']);
});

test('new names of the book are marked at the next update', () => {
  show('罗照和阿葵');
  entities = [term('阿葵'), term('罗照和')];
  view.dispatch({});
  expect(marked()).toEqual(['罗照和@0']);
});
