/*
 * Turns one line of Codex's JSON output into a small record: an error, a piece of text, a whole
 * text, a thought or a tool step. Events about items take a further step, which gives each an id
 * by which the caller can match later lines to earlier ones. No state is kept from line to line,
 * so joining pieces and dropping repeats is left to the caller.
 */
import type { ToolStep } from '#shared/records/assistant';
import { isPlainObject, isText } from '#shared/values';
import { attempt } from '../../attempt';

/** What one line of the tool's output says. Lines that say nothing of interest are empty. */
interface CodexJsonlLineInfo {
  error?: string;
  /** The tool tries again by itself. */
  transientError?: string;
  itemId?: string;
  textDelta?: string;
  /** The whole text of an item so far. */
  snapshotText?: string;
  thoughtDelta?: string;
  toolStep?: ToolStep;
}

type Fields = Record<string, unknown>;

export function parseCodexJsonlLine(line: string): CodexJsonlLineInfo {
  const event: unknown = line.startsWith('{') ? attempt(() => JSON.parse(line)) : undefined;
  if (!isPlainObject(event)) return {};
  const { type, delta, text, message, error, item } = event;
  switch (type) {
    case 'error': {
      // Where neither is a text, the event is written out again as JSON, so that reasonIn can
      // still find a message nested under `error`.
      const said = reasonIn(firstText(message, error) ?? JSON.stringify(event));
      return /reconnect|retrying/i.test(said) ? { transientError: said } : { error: said };
    }
    case 'turn.failed':
      return { error: reasonIn(firstText(isPlainObject(error) && error.message, message) ?? 'Codex 本轮执行失败') };
    case 'agent_message':
    case 'agent_message_delta':
      return { textDelta: firstText(delta, text, event.content) };
    case 'reasoning':
    case 'reasoning_delta':
      return { thoughtDelta: firstText(delta, text, event.summary) };
    case 'item.started':
    case 'item.updated':
    case 'item.completed':
      return isPlainObject(item) ? itemEvent(type, item) : {};
    default:
      return {};
  }
}

function itemEvent(event: 'item.started' | 'item.updated' | 'item.completed', item: Fields): CodexJsonlLineInfo {
  const { type, id, delta, text } = item;
  // Without a usable id the type stands in: an agent_message gets `codex-agent_message`, so its
  // updates and its end still meet under one id.
  const itemId = isText(id) && id.trim() ? id : `codex-${isText(type) ? type : 'item'}`;
  if (type === 'agent_message') {
    if (isText(delta) && delta) return { itemId, textDelta: delta };
    return isText(text) && text && event !== 'item.started' ? { itemId, snapshotText: text } : {};
  }
  if (type === 'reasoning') {
    // The caller adds each thought without comparing it to earlier ones. Taken from updates as
    // well, the same text would appear twice.
    return isText(text) && text && event === 'item.completed' ? { itemId, thoughtDelta: text } : {};
  }
  if (type !== 'mcp_tool_call' && type !== 'command_execution') return {};
  const tool = firstText(item.tool, item.name) ?? type;
  const isCommand = type === 'command_execution';
  const label = isCommand ? `终端命令: ${(firstText(item.command) ?? '').slice(0, 48)}` : `调用 MCP: ${tool}`;
  // An absent exit code is no failure, while 1 is. This counts only at item.completed; until then
  // the step is running.
  const hasFailed = item.status === 'failed' || (item.exit_code !== undefined && item.exit_code !== 0);
  const status = event !== 'item.completed' ? 'running' : hasFailed ? 'error' : 'done';
  return { itemId, toolStep: { id: itemId, tool, label, status } };
}

/** When the service refuses a request, the message is its whole answer as JSON. */
function reasonIn(said: string): string {
  const answer: unknown = said.startsWith('{') ? attempt(() => JSON.parse(said)) : undefined;
  if (!isPlainObject(answer)) return said;
  return firstText(isPlainObject(answer.error) && answer.error.message, answer.detail) ?? said;
}

const firstText = (...values: unknown[]) => values.find(isText);
