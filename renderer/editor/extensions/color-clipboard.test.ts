import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, onTestFinished, test } from 'vitest';
import { colorClipboard } from './color-clipboard';

test('a passage that was copied in another window is pasted with its colours', async () => {
  const otherWindow = new BroadcastChannel('copied');
  onTestFinished(() => otherWindow.close());
  const colored = '<span data-qv-color="red">甲</span>乙';
  otherWindow.postMessage({ text: '甲乙', colored });
  const state = EditorState.create({ extensions: colorClipboard });
  await expect.poll(() => state.facet(EditorView.clipboardInputFilter)[0]!('甲乙', state)).toBe(colored);
});
