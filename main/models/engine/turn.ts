import { randomUUID } from 'node:crypto';
import { Ajv, type ValidateFunction } from 'ajv';
import type { ToolStep } from '#shared/records/assistant';
import { withoutUndefined } from '#shared/values';
import { DONE_BEFORE } from '../../tool-arguments';
import { unlessAborted } from '../../unless-aborted';
import type { Answer, Message, ToolCall, ToolResult } from './answer';
import { askModel, wellFormed } from './client';
import { formatEngineRunnerError, isPassing } from './errors';
import { createEngineModelFromConnection } from './model';
import type { EngineTool, EngineToolTable, EngineTurnOptions, EngineTurnResult } from './options';

const DEFAULT_MAX_TOOL_ROUNDS = 14;
const MAX_OUTPUT_TOKENS = 8192;
const CUT_OFF = '\n\n（回答达到长度上限，没有写完。可以发送「继续」，或调低思考强度）';
const LAST_ROUND = '\n\n（本轮只剩这一次回复，此后工具的结果不再返回。请写出已经得到的结论，并说明还有什么没做完）';
/** What the writer has stopped must not be done together with what they want now. */
const UNANSWERED = '\n\n（以上没有得到回答，请以下面的消息为准）';
const ROUNDS_USED_UP = '\n\n（已达到单轮工具调用上限，请继续发送指令以推进下一步）';

export async function runTurn<Context>(options: EngineTurnOptions<Context>): Promise<EngineTurnResult> {
  const { signal, systemPrompt, connection, maxToolRounds = DEFAULT_MAX_TOOL_ROUNDS } = options;
  signal.throwIfAborted();
  const model = createEngineModelFromConnection(connection, options.reasoningEffort);
  const offered = offeredTools(options);
  const messages = conversation([...options.historyMessages, { role: 'user', content: options.userPrompt }]);
  const turn = { text: '', thought: '' };
  const stepIds = new Set<string>();
  const write = (text: string) => {
    turn.text += text;
    options.onDelta?.(text);
  };

  let repeated = 0;
  let lastChange = '';
  for (let round = 1; ; round++) {
    const before = turn.text;
    let answer: Answer;
    try {
      answer = await askModel(model, {
        systemPrompt,
        messages,
        tools: offered.length > 0 ? offered : undefined,
        maxOutputTokens: MAX_OUTPUT_TOKENS,
        signal,
        onText: write,
        onThought(text) {
          turn.thought += text;
          options.onThought?.(text);
        },
        onTakenBack(text) {
          turn.text = turn.text.slice(0, -text.length);
          options.onTakenBack?.(text);
        },
      });
    } catch (error) {
      signal.throwIfAborted();
      const { message } = error as Error;
      // All that was read for the task would be lost with the line. What the writer has read already stays.
      if (round > 1 && round !== repeated && turn.text === before && isPassing(message)) {
        repeated = round--;
        continue;
      }
      throw formatEngineRunnerError(message, model.name);
    }
    if (answer.calls.length === 0) {
      if (answer.isCut) write(CUT_OFF);
      return { ...turn, isCut: answer.isCut };
    }

    const content: ToolResult[] = [];
    for (const call of answer.calls) {
      // Some servers number the calls of each answer anew.
      const stepId = stepIds.has(call.id) ? randomUUID() : call.id;
      stepIds.add(stepId);
      const isChange = offered.some(({ name, readOnlyHint }) => name === call.name && readOnlyHint === false);
      const change = isChange && JSON.stringify([call.name, call.args]);
      // Some models do the same again and again, and would make a card each time.
      if (change && change === lastChange) {
        const output = { type: 'error-text', value: DONE_BEFORE } as const;
        content.push({ type: 'tool-result', toolCallId: call.id, toolName: call.name, output });
        continue;
      }
      const result = await runTool(call, stepId, offered, options);
      signal.throwIfAborted();
      if (change) lastChange = result.output.type === 'text' ? change : '';
      content.push(result);
    }
    if (round >= maxToolRounds) {
      write(ROUNDS_USED_UP);
      return turn;
    }
    // What the model has read is lost with the end of the turn, so that the next one would begin again.
    if (round === maxToolRounds - 1) content.at(-1)!.output.value += LAST_ROUND;
    messages.push(answer.message, { role: 'tool', content });
  }
}

/**
 * Brings the messages into an order that every vendor accepts: none is empty, the writer's comes first, and the two
 * take turns.
 */
function conversation(sent: EngineTurnOptions['historyMessages']): Message[] {
  const messages: { role: 'user' | 'assistant'; content: string }[] = [];
  for (const { role, content } of sent) {
    const text = wellFormed(content);
    const last = messages.at(-1);
    if (!text.trim()) continue;
    if (last?.role !== role) messages.push({ role, content: text });
    else last.content += `${role === 'user' ? UNANSWERED : ''}\n\n${text}`;
  }
  if (messages[0]?.role === 'assistant') messages.unshift({ role: 'user', content: '（此前的对话已省略）' });
  return messages.map(({ role, content }) => ({ role, content: [{ type: 'text', text: content }] }));
}

function offeredTools<Context>({ toolTable, allowedToolNames }: EngineTurnOptions<Context>): readonly EngineTool[] {
  const tools = toolTable?.tools ?? [];
  return allowedToolNames ? tools.filter((tool) => allowedToolNames.includes(tool.name)) : tools;
}

/** Runs one tool and reports it. A failure is no end of the turn: the model reads what went wrong. */
async function runTool<Context>(
  call: ToolCall,
  stepId: string,
  offered: readonly EngineTool[],
  { toolTable, toolContext, signal, onToolStep }: EngineTurnOptions<Context>,
): Promise<ToolResult> {
  const { id, name, args = {} } = call;
  const { label, targetPath } = toolTable?.getToolDisplayMeta(name, args) ?? { label: name };
  const step: ToolStep = withoutUndefined({
    id: stepId,
    tool: name,
    label,
    targetPath: targetPath || undefined,
    status: 'running',
  });
  onToolStep?.({ ...step });
  const started = performance.now();
  const end = (ending: Partial<ToolStep>) =>
    onToolStep?.({ ...step, durationMs: Math.round(performance.now() - started), ...ending });
  const result = { type: 'tool-result', toolCallId: id, toolName: name } as const;
  try {
    const tool = offered.find((candidate) => candidate.name === name);
    if (!tool) throw new Error(`未知工具: ${name}`);
    if (call.args === undefined)
      throw new Error('工具参数不是有效的 JSON。文字里的双引号要写成 \\"；内容太长时会被截断，请分几次写');
    checkArguments(tool, args);
    const running = (toolTable as EngineToolTable<Context>).execute(toolContext as Context, name, args, signal);
    // Not every tool can be stopped, but the writer need not wait for it: what takes long only reads.
    const value = await unlessAborted(running, signal);
    end({ status: 'done' });
    return { ...result, output: { type: 'text', value: JSON.stringify(value) ?? 'null' } };
  } catch (error) {
    const message = toolErrorMessage(error);
    end(withoutUndefined({ status: 'error', detail: message.trim() || undefined }));
    return { ...result, output: { type: 'error-text', value: wellFormed(message) } };
  }
}

function toolErrorMessage(error: unknown): string {
  const { message, code } = error instanceof Error ? (error as Error & { code?: unknown }) : { message: String(error) };
  return typeof code === 'string' && !message.includes(code) ? `${code}: ${message}` : message;
}

// Models often write numbers as text.
const schemas = new Ajv({ strict: false, coerceTypes: true });
const checks = new WeakMap<EngineTool, ValidateFunction>();

function checkArguments(tool: EngineTool, args: object): void {
  let check = checks.get(tool);
  if (!check) {
    // Models often add something, above all where a tool takes nothing. That does no harm where they only read.
    const { inputSchema, readOnlyHint } = tool;
    check = schemas.compile(readOnlyHint ? { ...inputSchema, additionalProperties: true } : inputSchema);
    checks.set(tool, check);
  }
  if (check(args)) return;
  // Without the details nobody would learn which argument is too much.
  const details = JSON.stringify(check.errors?.[0]?.params);
  throw new Error(`工具参数无效：${schemas.errorsText(check.errors, { dataVar: tool.name })} ${details}`);
}
