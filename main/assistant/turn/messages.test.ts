import { expect, test } from 'vitest';
import type { ToolStep } from '#shared/records/assistant';
import type { RunningTurn } from '../entry';
import { finishedAnswer, interruptedAnswer } from './messages';

test('no tool goes on in a stored answer, also when an agent never told its end', () => {
  const step = (status: ToolStep['status']) => ({ id: status, tool: 'Read', label: '读取', status });
  const live = { toolSteps: [step('done'), step('running')], fileChanges: [], kbCitations: [] };
  const turn = { ...live, partial: '开头', partialThought: '' } as unknown as RunningTurn;
  const statuses = (answer = interruptedAnswer(turn, '停')) => answer!.toolSteps!.map(({ status }) => status);
  expect(statuses()).toEqual(['done', 'error']);
  expect(statuses(finishedAnswer(turn, { text: '好', thought: '' }))).toEqual(['done', 'done']);
});
