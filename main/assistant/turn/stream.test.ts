import { expect, test, vi } from 'vitest';
import type { AssistantEvent } from '#shared/records/assistant';
import type { RunningTurn } from '../entry';
import { buildStreamCallbacks } from './stream';

test('a tool that reports without pause is told in few events, and its end is among them', async () => {
  const turn = { partial: '', partialThought: '', toolSteps: [] } as unknown as RunningTurn;
  const told: Partial<AssistantEvent>[] = [];
  const stream = buildStreamCallbacks(turn, (event) => told.push(event));
  const step = { tool: 'execute', label: '运行' };
  for (let id = 0; id < 1000; id += 1) stream.onToolStep({ ...step, id: String(id), status: 'running' });
  stream.onToolStep({ ...step, id: '999', status: 'done' });
  await vi.waitFor(() =>
    expect(told.at(-1)).toMatchObject({ steps: { length: 1000, 999: { status: 'done' } }, activity: '运行' }),
  );
  expect(told.length).toBeLessThan(20);
});
