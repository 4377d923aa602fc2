/*
 * Turns a thread into the messages that a model receives: an optional summary with a fixed reply,
 * then the latest messages, each shortened and followed by notes on its selections or file
 * changes.
 */
import type { AssistantMessage } from '#shared/records/assistant';
import { cutText, withoutMiddle } from '#shared/text/cut';
import type { HistoryMessage } from '../given';
import { compactText } from './text';

/**
 * The digest of earlier turns leaves out this same number, so the two meet without gap or overlap.
 */
export const MAX_HISTORY_MESSAGES = 14;
export const MAX_SUMMARY_CHARS = 3000;

const MAX_MESSAGE_CHARS = 4000;
/** Most questions are about the last answer, which may be the outline of a whole novel. */
const MAX_LAST_ANSWER_CHARS = 12_000;

/** The conversation so far as a model gets it: what was summarised, and the last messages. */
export function formatHistoryMessages(
  messages: readonly AssistantMessage[],
  compactedSummary: string,
): HistoryMessage[] {
  const summary = compactedSummary?.trim();
  const opening: HistoryMessage[] = summary
    ? [
        { role: 'user', content: `[历史对话压缩摘要]\n${cutText(summary, MAX_SUMMARY_CHARS)}` },
        { role: 'assistant', content: '已了解上述历史创作背景与已确认决定。' },
      ]
    : [];
  const lastAnswer = messages.findLast(({ role }) => role === 'assistant');
  // The slice comes before the program's own notes are dropped, so fewer than fourteen may remain.
  // The last answer is recognised by identity and gets the larger limit.
  const last = messages.slice(-MAX_HISTORY_MESSAGES).flatMap((message) => {
    return toHistory(message, message === lastAnswer ? MAX_LAST_ANSWER_CHARS : MAX_MESSAGE_CHARS) ?? [];
  });
  return [...opening, ...last];
}

function toHistory(
  { kind, role, text, attachments, fileChanges }: AssistantMessage,
  maxChars: number,
): HistoryMessage | null {
  if (kind === 'compact' || kind === 'handoff' || role === 'system') return null;
  const notes =
    role === 'user'
      ? noteOf(
          '附带选区',
          attachments?.map(
            ({ filePath, startLine, endLine, preview }) =>
              `${filePath}:${startLine}-${endLine}，开头是“${compactText(preview, 160)}”`,
          ),
        )
      : noteOf(
          '本轮变更',
          fileChanges?.map(
            ({ relPath, addedLines, removedLines, undone }) =>
              `${relPath}(+${addedLines}/-${removedLines}${undone ? ',已撤回' : ''})`,
          ),
        );
  // The notes are added after shortening, so a long text cannot push them out.
  return { role, content: withoutMiddle(text, maxChars) + notes };
}

const noteOf = (name: string, items: readonly string[] = []) =>
  items.length > 0 ? `\n[${name}: ${items.join(', ')}]` : '';
