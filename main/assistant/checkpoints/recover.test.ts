/*
 * Calls lostAnswer three times on one growing thread: empty, ending with the writer's message, and
 * ending with the rebuilt answer. The records stay the same, so only the thread's last message
 * decides whether there is an answer.
 */
import { expect, test } from 'vitest';
import { createThreadRecord } from '../threads/threads';
import { lostAnswer } from './recover';

test('changes whose answer a crash has swallowed can still be undone', () => {
  const thread = createThreadRecord();
  const written = (changeId: string, over = {}) => ({
    changeId,
    threadId: thread.id,
    relPath: '大纲/总纲.md',
    existedBefore: true,
    beforeContent: 'a',
    afterContent: 'b',
    addedLines: 1,
    removedLines: 1,
    diffLines: [],
    undone: false,
    summary: '',
    createdAt: '2026-01-02T00:00:05.000Z',
    ...over,
  });
  // The first three each fail one condition: made a day before the message, another thread, still
  // pending. 'lost' comes five seconds after the message and passes them all.
  const checkpoints = [
    written('older', { createdAt: '2026-01-01T00:00:00.000Z' }),
    written('elsewhere', { threadId: 'other' }),
    written('unsettled', { pending: true }),
    written('lost'),
  ];
  expect(lostAnswer(thread, checkpoints)).toBeNull();
  thread.messages.push({
    id: 'm',
    kind: 'chat',
    role: 'user',
    text: '你好',
    createdAt: '2026-01-02T00:00:00.000Z',
  });
  const answer = lostAnswer(thread, checkpoints)!;
  expect(answer.text).toBe('> [已中断: 应用意外退出]');
  expect(answer.fileChanges).toEqual([expect.not.objectContaining({ beforeContent: 'a' })]);
  expect(answer.fileChanges![0]!.changeId).toBe('lost');
  thread.messages.push(answer);
  expect(lostAnswer(thread, checkpoints)).toBeNull();
});
