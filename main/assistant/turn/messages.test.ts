import { expect, test } from 'vitest';
import type { ToolStep } from '#shared/records/assistant';
import type { BookEntry } from '../entry';
import { finishedAnswer, interruptedAnswer } from './messages';

test('no tool goes on in a stored answer, also when an agent never told its end', () => {
  const step = (status: ToolStep['status']) => ({ id: status, tool: 'Read', label: '读取', status });
  const live = { liveToolSteps: [step('done'), step('running')], liveFileChanges: [], liveKbCitations: [] };
  const entry = { ...live, partial: '开头', partialThought: '' } as unknown as BookEntry;
  const statuses = (answer = interruptedAnswer(entry, '停')) => answer!.toolSteps!.map(({ status }) => status);
  expect(statuses()).toEqual(['done', 'error']);
  expect(statuses(finishedAnswer(entry, { text: '好', thought: '' }))).toEqual(['done', 'done']);
});
