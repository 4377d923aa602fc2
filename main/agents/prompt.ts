import { withoutMiddle } from '#shared/text/cut';
import type { CliExpansionInput, CliTurnInput } from './driver';

const MAX_MESSAGE_CHARS = 1200;
const MAX_HISTORY_CHARS = 8000;
/** So much is told of a message for which there is no room. */
const MAX_SHORT_CHARS = 140;

export type PromptParts = Pick<CliTurnInput, 'userPrompt' | 'priorContext'> &
  Partial<Pick<CliTurnInput, 'systemPrompt' | 'historyMessages'>>;

/** The one text that a tool gets which does not know the conversation yet. */
export function formatExternalCliPrompt(parts: PromptParts): string {
  const { systemPrompt = '', historyMessages = [], priorContext, userPrompt } = parts;
  const instructions = systemPrompt.trim();
  const history = recentHistory(historyMessages);
  return [
    ...(instructions ? [`<system_instructions>\n${instructions}\n</system_instructions>`] : []),
    ...(history.length > 0 ? [['【最近对话历史】', ...history].join('\n\n')] : []),
    `<user_turn>\n【作者本轮消息】\n${priorContext ? `${priorContext}\n\n` : ''}${userPrompt}\n</user_turn>`,
  ].join('\n\n');
}

/**
 * The newest messages have the most room. The last answer has as much as all of them, and takes it from none: most
 * questions are about that, and what the writer wants of it was said before. The first message may sum up everything
 * before it.
 */
function recentHistory(messages: CliTurnInput['historyMessages']): string[] {
  const taken: string[] = [];
  const lastAnswer = messages.findLast(({ role }) => role === 'assistant');
  let room = MAX_HISTORY_CHARS;
  for (const message of messages.toReversed()) {
    const isRoomy = room > 0 || message === messages[0];
    const max =
      message === lastAnswer ? Math.max(room, MAX_MESSAGE_CHARS) : isRoomy ? MAX_MESSAGE_CHARS : MAX_SHORT_CHARS;
    const snippet = withoutMiddle(message.content.trim(), max);
    if (!snippet) continue;
    const entry = `${message.role === 'user' ? '作者' : '助手'}：${snippet}`;
    taken.unshift(entry);
    room -= Math.min(entry.length, MAX_MESSAGE_CHARS);
  }
  return taken;
}

/** The text for a tool that writes a single passage. Without a system prompt the tool gets that in another way. */
export function expansionPrompt(
  { userPayloadJson }: Pick<CliExpansionInput, 'userPayloadJson'>,
  systemPrompt?: string,
): string {
  const parts = ['严禁调用任何工具或修改文件，只输出扩写正文。', userPayloadJson];
  return (systemPrompt === undefined ? parts : [systemPrompt, ...parts]).join('\n\n');
}
