import { mergeModelOptions } from '#shared/cli-models';
import type { CliInstance, CliProbeResult } from '#shared/records/agents';
import { withoutUndefined } from '#shared/values';
import { type CliProcessOptions, streamCliProcess } from '../programs';
import { denyChapters } from './chapter-rules';
import { namedModel } from './chosen-model';
import type { CliDriver, CliExpansionInput, CliExpansionResult, CliTurnInput, CliTurnResult } from './driver';
import { buildExternalCliEnv } from './environment';
import { HeadlessOutput } from './headless-output';
import { SILENCE_MS, withSignsOfLife } from './one-shot';
import { askVersion, readyMessage } from './probe';
import { expansionPrompt, formatExternalCliPrompt, type PromptParts } from './prompt';

/** Runs the tools that the writer has added and that read a prompt and print an answer. */
export class HeadlessTemplateDriver implements CliDriver {
  async probe(instance: CliInstance, signal?: AbortSignal): Promise<CliProbeResult> {
    const { id: cliId, available, command, commandPath, customConfig } = instance;
    const models = mergeModelOptions([], customConfig?.customModels);
    const known = { cliId, models, defaultModelId: customConfig?.defaultModel ?? models[0]?.id };
    if (!available || !commandPath) {
      const message = `未检测到 ${command}`;
      return withoutUndefined({ ...known, status: 'not_installed', available: false, commandPath: null, message });
    }
    const env = buildExternalCliEnv(process.env, customConfig?.envVars);
    // Such a tool need not know this option, so whatever it answers it counts as ready.
    const answer = await askVersion(commandPath, env, 5000, signal).catch(() => null);
    return withoutUndefined({
      ...known,
      status: 'ready',
      available: true,
      commandPath,
      version: answer?.version,
      message: answer ? readyMessage(models, '已就绪（非交互 CLI）') : '已检测到可执行文件',
      probedAt: new Date().toISOString(),
    });
  }

  async runChatTurn(input: CliTurnInput): Promise<CliTurnResult> {
    const { instance, systemPrompt, cwd, onDelta } = input;
    const template = instance.customConfig?.args ?? [];
    const parts = takesSystemPrompt(template) ? { ...input, systemPrompt: undefined } : input;
    const room = MAX_ARGUMENT_CHARS - (parts.systemPrompt === undefined ? systemPrompt.length : 0);
    const prompt = takesPrompt(template) ? promptWithin(room, parts) : formatExternalCliPrompt(parts);
    return { text: await execute(input, template, prompt, { cwd, onDelta }), thought: '' };
  }

  async runExpansion(input: CliExpansionInput): Promise<CliExpansionResult> {
    const { instance, systemPrompt, scratchCwd: cwd, onChunk: onDelta } = input;
    const { args = [], expansionArgs = [] } = instance.customConfig ?? {};
    const template = expansionArgs.length > 0 ? expansionArgs : args;
    const prompt = expansionPrompt(input, takesSystemPrompt(template) ? undefined : systemPrompt);
    const text = await withSignsOfLife(execute(input, template, prompt, { cwd, onDelta }), onDelta);
    return withoutUndefined({ text, model: namedModel(input).model, provider: instance.id });
  }
}

/** Windows takes a command of 32,767 characters, and Linux an argument of 131,072 bytes. */
const MAX_ARGUMENT_CHARS = 30_000;

/** Leaves out what was said early, as far as the rest would be too long otherwise. The last message always stays. */
function promptWithin(max: number, parts: PromptParts): string {
  let prompt = formatExternalCliPrompt(parts);
  let { historyMessages = [] } = parts;
  while (prompt.length > max && historyMessages.length > 0) {
    prompt = formatExternalCliPrompt({ ...parts, priorContext: undefined, historyMessages });
    // The first one may sum up everything before it, and outlives all but the last.
    historyMessages = historyMessages.toSpliced(historyMessages.length > 2 ? 1 : 0, 1);
  }
  return prompt;
}

const takesPrompt = (template: readonly string[]) => template.some((arg) => arg.includes('{{prompt}}'));
const takesSystemPrompt = (template: readonly string[]) => template.some((arg) => arg.includes('{{system}}'));

/** Puts prompt, instructions and model into the arguments. An option for the model goes when the tool chooses it. */
export function resolveHeadlessArgs(
  rawArgs: readonly string[],
  tokens: { prompt: string; system: string; model: string | undefined },
): string[] {
  const args: string[] = [];
  for (const [at, arg] of rawArgs.entries()) {
    if (!tokens.model && arg === '{{model}}') {
      if (/^(-m|--model)$/i.test(rawArgs[at - 1] ?? '')) args.pop();
    } else if (tokens.model || !/^(-m|--model)=\{\{model\}\}$/i.test(arg)) {
      // In one go, so that nothing in the writer's own text is replaced.
      args.push(arg.replace(/\{\{(prompt|system|model)\}\}/g, (_, name: keyof typeof tokens) => tokens[name] ?? ''));
    }
  }
  return args;
}

type Run = Pick<CliProcessOptions, 'cwd'> & { onDelta(text: string): void };

async function execute(
  input: CliTurnInput | CliExpansionInput,
  template: readonly string[],
  prompt: string,
  { cwd, onDelta }: Run,
): Promise<string> {
  const { instance, systemPrompt, signal } = input;
  const { commandPath, name, customConfig } = instance;
  if (!commandPath) throw new Error(`未检测到 ${name} 可执行文件`);
  const args = resolveHeadlessArgs(template, { prompt, system: systemPrompt, model: namedModel(input).model });
  const output = new HeadlessOutput(onDelta);
  denyChapters(cwd);
  const { exitCode, stderr } = await streamCliProcess(commandPath, args, {
    cwd,
    timeoutMs: SILENCE_MS,
    signal,
    env: buildExternalCliEnv(process.env, customConfig?.envVars),
    stdinText: takesPrompt(template) ? undefined : prompt,
    onStdoutChunk: (chunk) => output.add(chunk),
  });
  const text = output.end();
  if (output.error !== undefined) throw new Error(output.error);
  if (exitCode !== 0) throw new Error(stderr.trim() || `外部 CLI 退出码 ${exitCode}`);
  return text;
}
