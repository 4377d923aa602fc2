import { randomUUID } from 'node:crypto';
import type { AssistantMessage, AssistantSendPayload } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { interruptionNote } from '../checkpoints';
import type { RunningTurn } from '../entry';
import type { TurnAnswer } from '../given';
import type { HandoffContext } from '../prompts';

/** The messages that a turn puts into its thread. Optional fields are left out when they would be empty. */

const MAX_PREVIEW_CHARS = 160;

export const newMessage = (
  message: Pick<AssistantMessage, 'kind' | 'role' | 'text'> & Partial<AssistantMessage>,
): AssistantMessage => ({ id: randomUUID(), createdAt: new Date().toISOString(), ...message });

export function writersMessage(text: string, { mentions, attachments }: AssistantSendPayload): AssistantMessage {
  const mentioned = [...new Set(Array.isArray(mentions) ? mentions : [])];
  const quoted = (Array.isArray(attachments) ? attachments : []).map(({ relPath, startLine, endLine, text }) => ({
    filePath: relPath,
    startLine,
    endLine,
    preview: cutText(String(text ?? ''), MAX_PREVIEW_CHARS),
  }));
  return newMessage({
    kind: 'chat',
    role: 'user',
    text,
    ...(mentioned.length > 0 && { mentions: mentioned }),
    ...(quoted.length > 0 && { attachments: quoted }),
  });
}

export const handoffNote = (handoff: HandoffContext, targetLabel: string): AssistantMessage =>
  newMessage({
    kind: 'handoff',
    role: 'system',
    text: `已切换至 ${targetLabel} · 已自动交接前序上下文`,
    handoffMeta: {
      fromLabel: handoff.fromLabel,
      toLabel: handoff.toLabel,
      omittedCount: handoff.omittedCount,
      handoffSummary: handoff.summaryText,
    },
  });

/** The streamed text also has the paragraphs between which tools were used. It may have been cut, or not streamed at all. */
export function finishedAnswer(turn: RunningTurn, { text, thought }: TurnAnswer): AssistantMessage {
  const whole = withoutBlanks(turn.partial) === withoutBlanks(text) ? turn.partial : text;
  return answer(turn, whole.trim() || '（模型本轮未输出文本内容）', thought, 'done');
}

const withoutBlanks = (text: string) => text.replace(/\s+/g, '');

/** What there was when the turn failed; null when that is nothing. Files that were written can be undone from it. */
export function interruptedAnswer(turn: RunningTurn, reason: string): AssistantMessage | null {
  const { partial, partialThought, fileChanges } = turn;
  if (!partial.trim() && fileChanges.length === 0) return null;
  const note = interruptionNote(reason);
  return answer(turn, partial.trim() ? `${partial}\n\n${note}` : note, partialThought, 'error');
}

/** `openSteps` is what becomes of the steps whose end an agent has not told: nothing goes on in a stored answer. */
function answer(turn: RunningTurn, text: string, thought: string, openSteps: 'done' | 'error'): AssistantMessage {
  const { fileChanges, kbCitations } = turn;
  const toolSteps = turn.toolSteps.map((step) => (step.status === 'running' ? { ...step, status: openSteps } : step));
  return newMessage({
    kind: 'chat',
    role: 'assistant',
    text,
    ...(thought.trim() && { thought: thought.trim() }),
    ...(toolSteps.length > 0 && { toolSteps }),
    ...(fileChanges.length > 0 && { fileChanges: [...fileChanges] }),
    ...(kbCitations.length > 0 && { kbCitations: [...kbCitations] }),
  });
}
