import { randomUUID } from 'node:crypto';
import type { AssistantMessage, ThreadRecord } from '#shared/records/assistant';
import { type CheckpointRecord, fileChangeOf } from './record';

/** The line that ends an answer which was not finished, and says why. */
export const interruptionNote = (reason: string) => `> [已中断: ${reason}]`;

/**
 * The answer that a crash has swallowed: when a thread ends with the writer's message and files were changed since,
 * it names these changes, so that they can still be undone. Null when nothing was lost.
 */
export function lostAnswer(thread: ThreadRecord, checkpoints: readonly CheckpointRecord[]): AssistantMessage | null {
  const last = thread.messages.at(-1);
  if (last?.role !== 'user') return null;
  const fileChanges = checkpoints
    .filter(({ threadId, createdAt, pending }) => threadId === thread.id && createdAt >= last.createdAt && !pending)
    .map(fileChangeOf);
  if (fileChanges.length === 0) return null;
  return {
    id: randomUUID(),
    kind: 'chat',
    role: 'assistant',
    text: interruptionNote('应用意外退出'),
    createdAt: new Date().toISOString(),
    fileChanges,
  };
}
