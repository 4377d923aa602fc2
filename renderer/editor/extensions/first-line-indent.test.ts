// @vitest-environment happy-dom
import { indentWithTab } from '@codemirror/commands';
import { forceParsing } from '@codemirror/language';
import { EditorView, keymap, runScopeHandlers } from '@codemirror/view';
import { expect, test } from 'vitest';
import { manuscriptLanguage } from '../manuscript-language';
import { firstLineIndent } from './first-line-indent';

test('paragraphs are indented, and nothing else', () => {
  const paragraphs = ['', '“灯油没有了。”', '——海在远处', '-item', '#tag', '1.5 kg', '**粗**', ' 续行', '~~~第二天~~~'];
  const others = [
    ...['- item', '+ item', '1. item', '12) item', '> quote', '| a | b |', '%% note %%', '<!-- c -->'],
    ...['***', '- - -', '_ _ _', '---', '## 题', '#', '\u3000\u3000甲', '```js', '码', '```', '~~~~', '```js'],
  ];
  const doc = ['---', '名: 雨', '---', ...paragraphs, ...others, '码'].join('\n');
  const view = new EditorView({ doc, extensions: [manuscriptLanguage(), firstLineIndent] });
  forceParsing(view, doc.length, 5000);
  const indented = [...view.contentDOM.querySelectorAll('.qv-cm-indent-line')].map((line) => line.textContent);
  expect(indented).toEqual(paragraphs);
});

test('Tab moves list items to the right, and no paragraph to the left', () => {
  const doc = '雪。\n\n- 灯';
  const view = new EditorView({ doc, extensions: [keymap.of([indentWithTab]), manuscriptLanguage(), firstLineIndent] });
  const press = (anchor: number, head: number) => {
    view.dispatch({ selection: { anchor, head } });
    runScopeHandlers(view, new KeyboardEvent('keydown', { key: 'Tab' }), 'editor');
  };
  press(1, 1);
  press(3, 3);
  press(0, doc.length);
  expect(view.state.doc.toString()).toBe(doc);
  press(3, doc.length);
  expect(view.state.doc.toString()).toBe('雪。\n  \n  - 灯');
});
