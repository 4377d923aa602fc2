import { withoutMiddle } from '#shared/text/cut';
import type { CliExpansionInput, CliTurnInput } from './driver';

const MAX_MESSAGES = 12;
const MAX_MESSAGE_CHARS = 1200;
const MAX_HISTORY_CHARS = 8000;

type PromptParts = Pick<CliTurnInput, 'userPrompt'> & Partial<Pick<CliTurnInput, 'systemPrompt' | 'historyMessages'>>;

/** The one text that a tool gets which does not know the conversation yet. */
export function formatExternalCliPrompt({ systemPrompt = '', historyMessages = [], userPrompt }: PromptParts): string {
  const instructions = systemPrompt.trim();
  const history = recentHistory(historyMessages);
  return [
    ...(instructions ? [`<system_instructions>\n${instructions}\n</system_instructions>`] : []),
    ...(history.length > 0 ? [['【最近对话历史】', ...history].join('\n\n')] : []),
    `<user_turn>\n【作者本轮消息】\n${userPrompt}\n</user_turn>`,
  ].join('\n\n');
}

/** The newest messages that fit, the oldest of them first. */
function recentHistory(messages: CliTurnInput['historyMessages']): string[] {
  const taken: string[] = [];
  let room = MAX_HISTORY_CHARS;
  for (const { role, content } of messages.slice(-MAX_MESSAGES).reverse()) {
    if (room <= 0) break;
    const snippet = withoutMiddle(content.trim(), MAX_MESSAGE_CHARS);
    if (!snippet) continue;
    const entry = `${role === 'user' ? '作者' : '助手'}：${snippet}`;
    taken.unshift(entry);
    room -= entry.length;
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
