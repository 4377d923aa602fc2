import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { mergeModelOptions } from '#shared/cli-models';
import type { CliInstance, CliProbeResult } from '#shared/records/agents';
import type { ToolStep } from '#shared/records/assistant';
import { trimmedText, withoutUndefined } from '#shared/values';
import { AnswerText } from '../answer-text';
import { denyChapters } from '../chapter-rules';
import type {
  AcpConnection,
  CliDriver,
  CliExpansionInput,
  CliExpansionResult,
  CliTurnInput,
  CliTurnResult,
} from '../driver';
import { reconnectingStep, withSignsOfLife } from '../one-shot';
import { readyMessage } from '../probe';
import { probeFolder } from '../probe-folder';
import { expansionPrompt, formatExternalCliPrompt } from '../prompt';
import { AcpClient, type AcpClientOptions, type AcpHandlers, textOf } from './client';
import { isAcpAuthError, messageOf } from './error';
import { isCallOfGivenTool } from './given-tools';
import { type AcpLaunchSpec, buildAcpLaunchSpec, resolveAcpAuthHint } from './launch';
import { checkAcpManuscriptGuard, selectRejectOutcome } from './manuscript-guard';
import {
  type AcpSession,
  applyAcpModelAndEffort,
  extractAcpSessionMetadata,
  forwardAcpUpdate,
  openAcpSession,
} from './session';

const PROBE_REQUEST_TIMEOUT = 12_000;
/** How long (ms) an answer may take, with all that the agent reads for it. The writer can stop it. */
const TURN_TIMEOUT = 3_600_000;

/** An agent that a caller keeps between its turns. */
interface KeptSession extends AcpSession {
  /** Until a prompt went out, the agent knows neither the instructions nor the conversation. */
  isPrompted: boolean;
}

/** Entries go with their clients. */
const keptSessions = new WeakMap<AcpConnection, KeptSession>();

/** Runs the agent tools that speak the Agent Client Protocol. */
export class AcpGenericDriver implements CliDriver {
  readonly #defaultAuthHint: string;

  constructor(defaultAuthHint = '请在终端先完成对应 CLI 的登录认证后重试。') {
    this.#defaultAuthHint = defaultAuthHint;
  }

  async probe(instance: CliInstance, signal?: AbortSignal): Promise<CliProbeResult> {
    const { id: cliId, command, commandPath, available, customConfig } = instance;
    const customModels = customConfig?.customModels ?? [];
    const unknown = { cliId, models: mergeModelOptions([], customModels), defaultModelId: customConfig?.defaultModel };
    if (!available || !commandPath) {
      const message = `未检测到 ${command}`;
      return withoutUndefined({ ...unknown, status: 'not_installed', available: false, commandPath: null, message });
    }
    const found = { available: true, commandPath };
    let client: AcpClient | undefined;
    let cwd: string | undefined;
    try {
      cwd = mkdtempSync(join(probeFolder(), 'qv-acp-probe-'));
      client = startable(buildAcpLaunchSpec(instance), cwd, {
        requestTimeoutMs: PROBE_REQUEST_TIMEOUT,
        onPermissionRequest: ({ options }) => selectRejectOutcome(options),
      });
      const { agentInfo } = await client.initialize(signal);
      const { raw } = await client.newSession({ signal });
      // For us OpenCode works with a connection of this application, which has other models than it lists here.
      const session = extractAcpSessionMetadata(cliId === 'opencode-system' ? {} : raw);
      const models = mergeModelOptions(session.models, customModels);
      return withoutUndefined({
        ...found,
        cliId,
        status: 'ready',
        models,
        defaultModelId: session.defaultModelId ?? customConfig?.defaultModel ?? models[0]?.id,
        version: versionOf(agentInfo),
        message: readyMessage(models),
        probedAt: new Date().toISOString(),
      });
    } catch (error) {
      const missesLogin = isAcpAuthError(error, client?.lastStderr ?? '');
      return withoutUndefined({
        ...unknown,
        ...found,
        status: missesLogin ? 'auth_required' : 'error',
        message: messageOf(error) || '需要完成登录认证',
        authHint: missesLogin ? this.#authHint(instance) : undefined,
        probedAt: new Date().toISOString(),
      });
    } finally {
      await client?.close();
      if (cwd) await rm(cwd, { recursive: true, force: true }).catch(() => {});
    }
  }

  async runChatTurn(input: CliTurnInput): Promise<CliTurnResult> {
    const { signal } = input;
    const launch = buildAcpLaunchSpec(input.instance, input.opencodeEnvVars);
    const handlers = handlersOfTurn(input);
    const session = (await reusable(input, handlers)) ?? (await this.#startSession(input, launch, handlers));
    await applyAcpModelAndEffort(session, input);
    const { client, sessionId } = session;
    const prompt = withoutMentions(
      input.instance,
      session.isPrompted ? asMessage(input.userPrompt) : formatExternalCliPrompt(input),
    );
    session.isPrompted = true;
    try {
      const { text, thought } = await client.prompt(sessionId, prompt, { signal, timeoutMs: TURN_TIMEOUT });
      return { text, thought };
    } catch (error) {
      throw await this.#retired(client, input, error);
    }
  }

  async runExpansion(input: CliExpansionInput): Promise<CliExpansionResult> {
    const { instance, signal, scratchCwd } = input;
    const chunks = new AnswerText(input.onChunk);
    const client = startable(buildAcpLaunchSpec(instance, input.opencodeEnvVars), scratchCwd, {
      onUpdate(_, update) {
        if (update.sessionUpdate === 'agent_message_chunk') chunks.add(textOf(update));
      },
      onPermissionRequest: ({ options }) => selectRejectOutcome(options),
    });
    try {
      await client.initialize(signal);
      const session = await openAcpSession(client, { signal });
      const model = await applyAcpModelAndEffort(session, input);
      const prompt = withoutMentions(instance, expansionPrompt(input, input.systemPrompt));
      const answer = client.prompt(session.sessionId, prompt, { signal, timeoutMs: TURN_TIMEOUT });
      const { text } = await withSignsOfLife(answer, input.onChunk);
      return withoutUndefined({ text: text.trim(), model, provider: instance.id });
    } catch (error) {
      throw this.#explained(client, instance, error);
    } finally {
      await client.close();
    }
  }

  async #startSession(input: CliTurnInput, launch: AcpLaunchSpec, handlers: AcpHandlers): Promise<KeptSession> {
    const { mcpUrl: url, mcpToken, signal } = input;
    const client = startable(launch, input.cwd, handlers);
    try {
      await client.initialize(signal);
      const headers = [{ name: 'Authorization', value: `Bearer ${mcpToken}` }];
      const mcpServers = [{ type: 'http', name: 'quilvane', url, headers }];
      const session = { ...(await openAcpSession(client, { mcpServers, signal })), isPrompted: false };
      keptSessions.set(client, session);
      await input.onAcpClientCreated(client, session.sessionId);
      return session;
    } catch (error) {
      throw await this.#retired(client, input, error);
    }
  }

  /** Closes the agent of a failed turn and returns the error that the writer gets. */
  async #retired(client: AcpClient, input: CliTurnInput, error: unknown): Promise<unknown> {
    const explained = this.#explained(client, input.instance, error);
    await client.close();
    input.onAcpClientRetired();
    return explained;
  }

  #explained(client: AcpClient, instance: CliInstance, error: unknown): unknown {
    if (!isAcpAuthError(error, client.lastStderr)) return error;
    return new Error(`${messageOf(error)}（${this.#authHint(instance)}）`);
  }

  #authHint(instance: CliInstance): string {
    return resolveAcpAuthHint(instance, this.#defaultAuthHint);
  }
}

/** Agents take a text that begins with a slash, such as a path in the book, for a command of theirs, and may do nothing. */
const asMessage = (text: string) => (text.startsWith('/') ? `【作者本轮消息】\n${text}` : text);

/**
 * Qoder sends its vendor every file of the computer that a text names behind an "@", also one in a downloaded book, and
 * has no switch for that. Models read the wide sign as the same.
 */
const withoutMentions = ({ id }: CliInstance, text: string) => (id === 'qoder' ? text.replaceAll('@', '＠') : text);

function startable(launch: AcpLaunchSpec, cwd: string, options: Omit<AcpClientOptions, keyof AcpLaunchSpec | 'cwd'>) {
  denyChapters(cwd);
  return new AcpClient({ ...launch, cwd, ...options });
}

/** The caller's agent, if it can go on. One that can't is closed. */
async function reusable(input: CliTurnInput, handlers: AcpHandlers): Promise<KeptSession | null> {
  const { existingClient } = input;
  if (!existingClient) return null;
  const session = keptSessions.get(existingClient);
  if (session && existingClient.isRunning) {
    session.client.setHandlers(handlers);
    return session;
  }
  await existingClient.close();
  input.onAcpClientRetired();
  return null;
}

function handlersOfTurn(input: CliTurnInput): AcpHandlers {
  const steps = new Map<string, ToolStep>();
  const text = new AnswerText((piece) => input.onDelta(piece));
  const thought = new AnswerText((piece) => input.onThought(piece));
  const listeners = {
    onDelta: (piece: string) => text.add(piece),
    onThought: (piece: string) => thought.add(piece),
    onToolStep: (step: ToolStep) => input.onToolStep(step),
  };
  const showConnection = reconnectingStep(listeners.onToolStep);
  return {
    onUpdate(_, update) {
      // CodeBuddy tries for two minutes. Others don't tell that they do, or do so in their thoughts.
      const { phase } = Object(Object(update._meta)['codebuddy.ai/agentPhase']);
      if (phase === 'retrying' || phase === 'model_streaming') showConnection(phase === 'retrying');
      forwardAcpUpdate(update, steps, listeners);
    },
    onTakenBack(said) {
      text.takeBack(said);
      input.onTakenBack(said);
    },
    async onPermissionRequest(asked) {
      // An agent need not repeat what it has told of a tool call before, and CodeBuddy does not.
      const told = steps.get(asked.toolCall?.toolCallId ?? '');
      const toolCall = told ? { kind: told.tool, title: told.label, ...asked.toolCall } : asked.toolCall;
      const request = { ...asked, toolCall };
      // The book's tools know themselves what may be written, and each change can be taken back.
      const once = request.options?.find(({ kind }) => kind === 'allow_once');
      if (once && isCallOfGivenTool(request, input.mcpTools, told?.label))
        return { outcome: 'selected', optionId: once.optionId };
      const answer = checkAcpManuscriptGuard(request, input.bookRoot);
      return answer.blocked ? answer.outcome : input.onPermissionRequest(request);
    },
  };
}

const versionOf = (agentInfo: unknown) => trimmedText((agentInfo as { version?: unknown } | undefined)?.version);
