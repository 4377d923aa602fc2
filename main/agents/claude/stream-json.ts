import type { ToolStep } from '#shared/records/assistant';
import { isPlainObject, isText, trimmedText } from '#shared/values';
import { attempt } from '../../attempt';

/** What one line of the tool's output says. Lines that say nothing of interest are empty. */
export interface ClaudeStreamLineInfo {
  error?: string;
  /** A message of the model begins or ends. */
  isMessageStart?: boolean;
  isMessageStop?: boolean;
  /** The connection broke, and the model is asked again for its whole message. */
  isRetry?: boolean;
  /** The tools have answered, so the model begins anew. */
  isTurnBoundary?: boolean;
  messageId?: string;
  textDelta?: string;
  thoughtDelta?: string;
  /** The whole text and thought of a message so far. */
  snapshotText?: string;
  snapshotThought?: string;
  /** The answer of the whole run. */
  resultText?: string;
  toolSteps?: ToolStep[];
  toolResult?: { id: string; isError: boolean };
}

type Fields = Record<string, unknown>;

/** Numbers the tool steps that have no id. It counts on over all runs, so that no number comes twice. */
let claudeToolSeq = 0;

export function parseClaudeStreamJsonLine(line: string): ClaudeStreamLineInfo {
  const event: unknown = line.startsWith('{') ? attempt(() => JSON.parse(line)) : undefined;
  if (!isPlainObject(event)) return {};
  const { type, result, message } = event;
  if (type === 'error' || (type === 'result' && event.is_error === true)) {
    return { error: [result, message, event.error].find(isText) ?? 'Claude Code CLI 执行失败' };
  }
  // The tool tries again for minutes. Only its first tries can help, as they renew a login that has expired.
  if (event.subtype === 'api_retry' && event.error_status === 401 && Number(event.attempt) > 2) {
    return { error: `401 ${event.error}` };
  }
  if (event.subtype === 'api_retry') return { isRetry: true };
  if (type === 'stream_event') return isPlainObject(event.event) ? messageEvent(event.event) : {};
  if (type === 'assistant' && isPlainObject(message)) return assistantMessage(message);
  if (type === 'user' && isPlainObject(message)) {
    return { isTurnBoundary: true, toolResult: toolResultIn(blocksOf(message)) };
  }
  if (type === 'result' && isText(result)) return { resultText: result };
  return messageEvent(event);
}

function messageEvent({ type, message, delta }: Fields): ClaudeStreamLineInfo {
  if (type === 'message_start') return { isMessageStart: true, messageId: extractOptionalMessageId(message) };
  if (type === 'message_stop') return { isMessageStop: true };
  if (type !== 'content_block_delta' || !isPlainObject(delta)) return {};
  if (delta.type === 'text_delta' && isText(delta.text)) return { textDelta: delta.text };
  if (delta.type === 'thinking_delta' && isText(delta.thinking)) return { thoughtDelta: delta.thinking };
  return {};
}

function assistantMessage(message: Fields): ClaudeStreamLineInfo {
  if (!Array.isArray(message.content)) return {};
  const blocks = blocksOf(message);
  const joined = (type: string, field: string) =>
    blocks.map((block) => (block.type === type && isText(block[field]) ? block[field] : '')).join('');
  return {
    messageId: extractOptionalMessageId(message),
    snapshotText: joined('text', 'text'),
    snapshotThought: joined('thinking', 'thinking'),
    toolSteps: blocks.flatMap(({ type, name, id }): ToolStep[] => {
      if (type !== 'tool_use' || !isText(name)) return [];
      claudeToolSeq += 1;
      const stepId = isText(id) && id.trim() ? id : `claude-tool-${claudeToolSeq}`;
      return [{ id: stepId, tool: name, label: `调用工具: ${name}`, status: 'running' }];
    }),
  };
}

function toolResultIn(blocks: readonly Fields[]): ClaudeStreamLineInfo['toolResult'] {
  const block = blocks.find(({ type, tool_use_id }) => type === 'tool_result' && isText(tool_use_id));
  return block && { id: String(block.tool_use_id), isError: block.is_error === true };
}

const extractOptionalMessageId = (message: unknown) => (isPlainObject(message) ? trimmedText(message.id) : undefined);

const blocksOf = ({ content }: Fields): Fields[] => (Array.isArray(content) ? content.filter(isPlainObject) : []);
