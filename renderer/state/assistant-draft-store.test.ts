import { beforeEach, expect, test } from 'vitest';
import { useAssistantDraftStore } from './assistant-draft-store';

const store = useAssistantDraftStore.getState;
const excerpt = (startLine: number, text = '雨夜') => ({ relPath: '正文/一.md', startLine, endLine: startLine, text });

beforeEach(() => useAssistantDraftStore.setState(useAssistantDraftStore.getInitialState(), true));

test('keeps the last eight excerpts, each once', () => {
  const first = store().addAttachment(excerpt(1));
  store().addAttachment(excerpt(2));
  store().addAttachment(excerpt(1, ' 雨夜\n'));
  expect(store().attachments).toHaveLength(2);
  expect(store().lastAddedId).toBe(first.id);

  for (let line = 3; line <= 9; line++) store().addAttachment(excerpt(line));
  expect(store().attachments.map(({ startLine }) => startLine)).toEqual([2, 3, 4, 5, 6, 7, 8, 9]);

  store().removeAttachment(store().lastAddedId!);
  expect([store().attachments.length, store().lastAddedId]).toEqual([7, null]);
});

test.each([
  ['  ', '润色'],
  ['写得冷一点 ', '写得冷一点\n润色'],
  ['写得冷一点\n润色', '写得冷一点\n润色'],
])('a quick action makes %j into %j', (draft, result) => {
  store().setDraftPrompt(draft);
  store().applyQuickAction({ prompt: '润色' });
  expect(store().draftPrompt).toBe(result);
});

test('what has been sent leaves the draft, and what came since stays', () => {
  const sent = store().addAttachment(excerpt(1));
  store().setDraftPrompt('温伯为什么不上塔？');
  const attachments = [...store().attachments];
  store().addAttachment(excerpt(2));
  store().setDraftPrompt('温伯为什么不上塔？那阿葵呢');
  store().removeSent('温伯为什么不上塔？', attachments);
  expect(store()).toMatchObject({ draftPrompt: '那阿葵呢', attachments: [{ startLine: 2 }] });
  expect(store().attachments).not.toContain(sent);
});
