import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { chineseWordAt, wordLength } from './words';

test.each([
  ['第三个晚上来电', true, '第三个'.length],
  ['走后的晚上', false, '晚上'.length],
  ['晚上  ', false, '晚上  '.length],
  ['\n晚上来电', true, '\n晚上'.length],
  ['lamp-light', true, 'lamp-light'.length],
])('the word at the edge of %j', (text, forward, length) => expect(wordLength(text, forward)).toBe(length));

test('a word is found by any of its characters', () => {
  const state = EditorState.create({ doc: '澄口镇的晚上，来电。' });
  const words = [4, 5, 6].map((pos) => {
    const word = chineseWordAt(state, pos);
    return word && state.sliceDoc(word.from, word.to);
  });
  expect(words).toEqual(['晚上', '晚上', null]);
});
