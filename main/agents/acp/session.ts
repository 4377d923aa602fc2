import type { ReasoningEffort } from '#shared/reasoning-efforts';
import type { CliModelOption } from '#shared/records/agents';
import type { ToolStep } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { isPlainObject, trimmedText, withoutUndefined } from '#shared/values';
import { chosenModel } from '../chosen-model';
import type { CliExpansionInput, CliTurnInput } from '../driver';
import { type AcpClient, type SessionOptions, textOf } from './client';
import { isCancelled, isUnsupportedRpcMethodError, messageOf } from './error';
import type { Message } from './transport';

/** Something that can be chosen for a session, such as how hard the model thinks. */
interface AcpConfigOption {
  id: string;
  currentValue?: string;
  /** Absent when the agent does not list them. */
  values?: string[];
}

interface AcpSessionMetadata {
  models: CliModelOption[];
  defaultModelId?: string;
  configOptions: AcpConfigOption[];
}

/** A conversation with a running agent. */
export interface AcpSession extends Pick<AcpSessionMetadata, 'models' | 'configOptions'> {
  client: AcpClient;
  sessionId: string;
}

/** Begins a conversation in which the agent asks before it changes or runs something. */
export async function openAcpSession(client: AcpClient, options: SessionOptions): Promise<AcpSession> {
  const { sessionId, raw } = await client.newSession(options);
  const { currentModeId, availableModes } = isPlainObject(raw.modes) ? raw.modes : {};
  // A writer who lets the agent approve everything by itself meant programs, not the chapters of a book.
  const asking = ASKING.find((mode) => records(availableModes).some(({ id }) => id === mode));
  if (asking && currentModeId !== asking) await client.setMode(sessionId, asking, options.signal);
  const { models, configOptions } = extractAcpSessionMetadata(raw);
  return { client, sessionId, models, configOptions };
}

/** The protocol leaves the names of modes to the agents. Most agree on the first one; Codex has the second. */
const ASKING = ['default', 'read-only'];

/** Reads what an agent says of a new session. */
export function extractAcpSessionMetadata(raw: Message): AcpSessionMetadata {
  const { currentModelId, availableModels } = isPlainObject(raw.models) ? raw.models : {};
  const models = new Map<string, CliModelOption>();
  const options = records(raw.configOptions);
  // Newer agents offer their models as one of the options.
  const modelOption = options.find(isModelOption) ?? {};
  for (const model of records(availableModels ?? valuesOf(modelOption))) {
    const id = trimmedText(model.modelId) ?? trimmedText(model.id) ?? trimmedText(model.value);
    if (!id || models.has(id)) continue;
    const description = trimmedText(model.description);
    models.set(id, withoutUndefined({ id, name: trimmedText(model.name) ?? id, description, source: 'probed' }));
  }
  const configOptions = options.flatMap((option): AcpConfigOption[] => {
    const id = trimmedText(option.id);
    const values = Array.isArray(option.options)
      ? valuesOf(option).flatMap(({ value }) => (typeof value === 'string' && value ? [value] : []))
      : undefined;
    return id ? [withoutUndefined({ id, currentValue: trimmedText(option.currentValue), values })] : [];
  });
  const defaultModelId = trimmedText(currentModelId) ?? trimmedText(modelOption.currentValue);
  const listed = [...models.values()];
  if (defaultModelId && !models.has(defaultModelId)) {
    listed.unshift({ id: defaultModelId, name: defaultModelId, source: 'probed' });
  }
  return withoutUndefined({ models: listed, defaultModelId, configOptions });
}

const records = (value: unknown) => (Array.isArray(value) ? value.filter(isPlainObject) : []);

/** What an option may be set to. Long lists come in groups. */
const valuesOf = ({ options }: Message): Message[] =>
  records(options).flatMap((value) => (value.options ? valuesOf(value) : [value]));

const isModelOption = ({ id }: { id?: unknown }) => id === 'model' || id === 'model_id';

/**
 * Tells the agent which model to use and how hard it should think. Returns the model when the agent has taken it.
 * Agents that can't be told go on with their own choice.
 */
export async function applyAcpModelAndEffort(
  { client, sessionId, models, configOptions }: AcpSession,
  input: CliTurnInput | CliExpansionInput,
): Promise<string | undefined> {
  const { model, effort } = chosenModel(input, models);
  // The configuration that OpenCode got from us names the model, which is called otherwise there.
  let applied = input.opencodeEnvVars && model;
  if (model && !applied) {
    const modelOption = configOptions.find(isModelOption);
    try {
      await client.setModel(sessionId, model, input.signal).catch((error) => {
        if (!modelOption || !isUnsupportedRpcMethodError(error)) throw error;
        return client.setConfigOption(sessionId, modelOption.id, model, input.signal);
      });
      applied = model;
    } catch (error) {
      if (isCancelled(error)) throw error;
      if (!isUnsupportedRpcMethodError(error)) {
        throw new Error(`外部工具（${input.instance.name}）拒绝切换模型「${model}」：${messageOf(error)}`);
      }
    }
  }
  const option = configOptions.find(({ id }) => EFFORT_OPTION.test(id));
  const value = option && effort && resolveAcpEffortConfigValue(option, effort);
  if (value) await client.setConfigOption(sessionId, option.id, value, input.signal).catch(() => {});
  return applied;
}

const EFFORT_OPTION = /^(reasoning_effort|effort|thinking_level|thought_level|thinking)$/i;

/** What agents may call an effort that they don't know by our name. */
const SUBSTITUTES: Partial<Record<ReasoningEffort, readonly string[]>> = {
  off: ['off', 'none', 'disabled'],
  xhigh: ['max', 'high'],
  max: ['xhigh', 'high'],
  ultra: ['max', 'xhigh', 'high'],
};

/** Of several values that would do, the agent's first one is taken. */
export function resolveAcpEffortConfigValue(
  { values = [] }: Pick<AcpConfigOption, 'values'>,
  effort: ReasoningEffort,
): string | undefined {
  if (values.length === 0) return effort === 'off' ? undefined : effort;
  return (
    values.find((value) => value.toLowerCase() === effort) ??
    values.find((value) => SUBSTITUTES[effort]?.includes(value.toLowerCase()))
  );
}

/** Where the news of a turn go. */
interface TurnListeners {
  onDelta(text: string): void;
  onThought(text: string): void;
  onToolStep(step: ToolStep): void;
}

/** `stepsById` holds the steps of this turn, because an agent repeats only what has changed. */
export function forwardAcpUpdate(update: Message, stepsById: Map<string, ToolStep>, listeners: TurnListeners): void {
  const { sessionUpdate, toolCallId } = update;
  const text = textOf(update);
  if (sessionUpdate === 'agent_message_chunk' && text) listeners.onDelta(text);
  if (sessionUpdate === 'agent_thought_chunk' && text) listeners.onThought(text);
  if (sessionUpdate !== 'tool_call' && sessionUpdate !== 'tool_call_update') return;
  if (typeof toolCallId !== 'string' || !toolCallId) return;
  const step = toolStepOf(toolCallId, update, stepsById.get(toolCallId));
  stepsById.set(toolCallId, step);
  listeners.onToolStep(step);
}

/** Of a tool call of which the agent doesn't tell what it does. */
export const UNKNOWN_KIND = 'acp_tool';

function toolStepOf(id: string, { kind, title, locations, status }: Message, previous?: ToolStep): ToolStep {
  return withoutUndefined({
    id,
    tool: textIn(kind) ?? previous?.tool ?? UNKNOWN_KIND,
    label: cutText(textIn(title) ?? previous?.label ?? '执行工具', MAX_LABEL_CHARS),
    targetPath: textIn(records(locations)[0]?.path) ?? previous?.targetPath,
    status: typeof status === 'string' ? (STATUS.get(status) ?? 'running') : (previous?.status ?? 'running'),
  });
}

/** Some agents put a whole script there. */
const MAX_LABEL_CHARS = 500;

const STATUS = new Map<string, ToolStep['status']>([
  ['completed', 'done'],
  ['failed', 'error'],
]);

const textIn = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
