import { mkdirSync, mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ExpansionChunk, ExpansionGenerateRequest, ExpansionResult } from '#shared/records/expansion';
import { type BuiltinEngineTarget, type ExternalCliTarget, MAX_STYLE_PROMPT_CHARS } from '#shared/records/settings';
import { cutText } from '#shared/text/cut';
import { trimRepeatedContext } from '#shared/text/expansion-context';
import { trimmedText } from '#shared/values';
import type { CliRegistry, HarnessRegistry } from '../agents';
import { messageOf } from '../errors';
import { joinPieces } from '../join-pieces';
import {
  type ApiConnectionManager,
  askModel,
  createEngineModelFromConnection,
  describeModelFailure,
  isOwnServer,
  isTruncated,
  isValidEndpointBaseUrl,
} from '../models';
import type { AppSettingsStore } from '../settings';
import { waitAwake } from '../time-limit';
import { paragraphsAsIn } from './paragraphs';
import { buildExpansionPayload, EXPANSION_SYSTEM_PROMPT, type ExpansionPayload, gapOf } from './payload';

export interface ExpansionServices {
  settings: AppSettingsStore;
  connections: Pick<ApiConnectionManager, 'resolveConnection' | 'listConnections'>;
  /** The agent tools that can write a passage instead of a model. */
  clis: Pick<CliRegistry, 'getInstance' | 'getDriverForInstance'>;
  harnesses: Pick<HarnessRegistry, 'writeIsolatedOpencodeConfig'>;
  userData: string;
  timeoutMs?: number;
}

/** How long (ms) nothing may come. A model on the writer's own computer may take minutes for a passage. */
const SILENCE_MS = 90_000;
/** How long a passage may take in all, as for programs of agent tools. */
const MAX_MS = 900_000;
/** Thoughts count as output, so a model that thinks needs more room. */
const MIN_THINKING_TOKENS = 4096;
/** The same for models that have shown by their answers that they think, though nobody asked them to. */
const ENOUGH_TOKENS = 8192;

/** What every way to write a passage is given. */
interface Run {
  payload: ExpansionPayload;
  /** Aborts when the writer stops, and when the time is over. */
  signal: AbortSignal;
  /** An empty text says that the model is still at work. */
  write(text: string): void;
  /** Forgets what was written. */
  restart(): void;
  /** Lets the first piece take as long as the whole passage may. */
  expectLateStart(): void;
}

type Written = Pick<ExpansionResult, 'text' | 'model' | 'provider'>;

/** A request to fill a gap of a chapter that cannot be carried out, or was ended. */
export class ExpansionContractError extends Error {
  override readonly name = 'ExpansionContractError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** Writes passages into the gaps of chapters. Nothing of them is kept. */
export class StatelessExpansionRunner {
  #swept: Promise<void> | undefined;
  /** The models that have thought unasked, each after its connection. */
  readonly #thinkers = new Set<string>();

  constructor(private readonly services: ExpansionServices) {}

  /** Rejects with an `ExpansionContractError` whose message is for the writer. */
  async generate(
    request: ExpansionGenerateRequest,
    stopped: AbortSignal,
    onChunk: (chunk: ExpansionChunk) => void,
  ): Promise<ExpansionResult> {
    if (stopped.aborted) throw cancelled();
    const { expansionTarget: target, expansionPrefs } = this.services.settings.load();
    // An empty style in the request means none; only without the field the saved one applies.
    const style = typeof request.stylePrompt === 'string' ? request.stylePrompt : expansionPrefs?.stylePrompt;
    const stylePrompt = style && cutText(style.trim(), MAX_STYLE_PROMPT_CHARS);
    const payload = buildExpansionPayload({ ...request, stylePrompt });
    const asInChapter = paragraphsAsIn(gapOf(request));
    const { requestId } = request;
    const late = new AbortController();
    const silence = waitAwake(this.services.timeoutMs ?? SILENCE_MS, () => late.abort());
    const whole = waitAwake(MAX_MS, () => late.abort());
    let accumulated = '';
    const pieces = joinPieces((chunk) => {
      if (!run.signal.aborted) onChunk({ requestId, chunk, accumulated: asInChapter(accumulated) });
    });
    const run: Run = {
      payload,
      signal: AbortSignal.any([stopped, late.signal]),
      write(chunk) {
        silence.refresh();
        if (!chunk) return;
        accumulated += chunk;
        pieces.add(chunk, accumulated.length);
      },
      restart() {
        accumulated = '';
        pieces.drop();
      },
      // The next piece begins it again.
      expectLateStart: () => silence.end(),
    };
    const isCli = target.kind === 'external-cli';
    let written: Written;
    try {
      written = await (isCli ? this.#runCli(target, run) : this.#runEngine(target, run));
      run.signal.throwIfAborted();
    } catch (error) {
      if (stopped.aborted) throw cancelled();
      if (!late.signal.aborted) throw error;
      const message = isCli ? '外部 CLI 扩写请求超时，请重试。' : '扩写请求超时，请检查网络后重试。';
      throw new ExpansionContractError('EXPAND_TIMEOUT', message);
    } finally {
      silence.end();
      whole.end();
      pieces.flush();
    }
    // A chapter with a NUL in it could not be saved.
    const raw = (written.text || accumulated).replaceAll('\0', '').replace(/\r\n?/g, '\n').trim();
    const withoutEcho = (text: string) => trimRepeatedContext(text, payload.chapter);
    // The page looks for repetitions once more, and must not be left with nothing.
    const text = withoutEcho(asInChapter(withoutEcho(raw)));
    if (!text) {
      const message = '扩写未返回有效正文（或仅返回重复上下文），请重试。';
      throw new ExpansionContractError('EXPAND_EMPTY_RESPONSE', message);
    }
    onChunk({ requestId, chunk: '', accumulated: text, done: true });
    return { ...written, requestId, text };
  }

  async #runEngine(target: BuiltinEngineTarget, run: Run): Promise<Written> {
    const { payload, signal, write, restart } = run;
    const connection = await this.services.connections.resolveConnection(target);
    const { name } = connection;
    if (!connection.hasApiKey && !connection.apiKeyOptional) {
      const message = `扩写通道 ${name} 尚未配置 API 密钥，请在「设置 → API 接口」配置，或在扩写通道中切换为其他可用通道。`;
      throw new ExpansionContractError('EXPAND_NOT_CONFIGURED', message);
    }
    if (!isValidEndpointBaseUrl(connection.baseUrl)) {
      throw new ExpansionContractError('EXPAND_CONFIG_INVALID', '当前 API 接口地址无效。');
    }
    if (isOwnServer(connection)) run.expectLateStart();
    const model = createEngineModelFromConnection(connection, target.reasoningEffort);
    const key = `${connection.id} ${model.id}`;
    const ask = async (maxOutputTokens: number): Promise<void> => {
      let chars = 0;
      const { isCut } = await askModel(model, {
        systemPrompt: EXPANSION_SYSTEM_PROMPT,
        messages: [{ role: 'user', content: [{ type: 'text', text: payload.json }] }],
        maxOutputTokens,
        signal,
        onText(text) {
          chars += text.length;
          write(text);
        },
        onThought: () => write(''),
        onTakenBack: () => {
          this.#thinkers.add(key);
          chars = 0;
          restart();
        },
      });
      // A token is one or two Chinese characters. A text that was cut off with fewer lost the rest to thoughts, shown or
      // not, and one with more is itself thoughts, in English: only their end would have told.
      const isPassage = chars >= maxOutputTokens && chars < 2 * maxOutputTokens;
      if (!isCut || isPassage) return;
      if (maxOutputTokens >= ENOUGH_TOKENS) {
        if (chars > 0 && chars < maxOutputTokens) return;
        const message = '模型把篇幅都用在了思考上，没有写出正文。请调低思考强度，或换一个模型。';
        throw new ExpansionContractError('EXPAND_EMPTY_RESPONSE', message);
      }
      this.#thinkers.add(key);
      restart();
      await ask(ENOUGH_TOKENS);
    };
    const minTokens = this.#thinkers.has(key) ? ENOUGH_TOKENS : model.thinkingLevel === 'off' ? 0 : MIN_THINKING_TOKENS;
    try {
      await ask(Math.max(payload.maxOutputTokens, minTokens));
    } catch (error) {
      throw error instanceof ExpansionContractError ? error : mapEngineExpansionError((error as Error).message, name);
    }
    return { text: '', model: connection.model, provider: connection.id };
  }

  async #runCli(target: ExternalCliTarget, { payload, signal, write }: Run): Promise<Written> {
    const { clis, userData } = this.services;
    const id = trimmedText(target.cliInstanceId) ?? 'agy';
    const listed = clis.getInstance(id);
    // It may have been installed since the list was made.
    const instance = listed?.available ? listed : clis.getInstance(id, true);
    if (!instance?.available) {
      const message = `AI 扩写选定的外部 CLI（${instance?.name ?? id}）当前不可用或未安装，请在扩写通道菜单切换模型或检查设置。`;
      throw new ExpansionContractError('EXPAND_NOT_CONFIGURED', message);
    }
    const scratch = join(userData, 'expansion-scratch');
    // A program that was killed in the middle of a passage has left its folder.
    this.#swept ??= rm(scratch, { recursive: true, force: true }).catch(() => {});
    await this.#swept;
    mkdirSync(scratch, { recursive: true });
    const scratchCwd = mkdtempSync(join(scratch, 'req-'));
    try {
      const { text, model, provider } = await clis.getDriverForInstance(id).runExpansion({
        instance,
        modelId: target.modelId,
        reasoningEffort: target.reasoningEffort,
        systemPrompt: EXPANSION_SYSTEM_PROMPT,
        userPayloadJson: payload.json,
        scratchCwd,
        signal,
        onChunk: write,
        opencodeEnvVars: id === 'opencode-system' ? await this.#isolateOpencode(target, scratchCwd) : undefined,
      });
      return { text, model, provider: provider || id };
    } catch (error) {
      if (error instanceof ExpansionContractError) throw error;
      throw new ExpansionContractError('EXPAND_NETWORK', error instanceof Error ? messageOf(error) : String(error));
    } finally {
      await rm(scratchCwd, { recursive: true, force: true }).catch(() => {});
    }
  }

  /** OpenCode gets one of the writer's connections, and nothing of what else is set up on this computer. */
  async #isolateOpencode(target: ExternalCliTarget, scratchCwd: string): Promise<Record<string, string>> {
    const { connections, harnesses } = this.services;
    const [first] = await connections.listConnections();
    const { envVars } = harnesses.writeIsolatedOpencodeConfig({
      ...(await connections.resolveConnection({ connectionId: first?.id, modelId: target.modelId })),
      mode: 'expansion',
      sandboxRootOverride: join(scratchCwd, 'opencode-sandbox'),
    });
    return envVars;
  }
}

const cancelled = () => new ExpansionContractError('CANCELLED', '扩写请求已取消');

const CODES = { auth: 'EXPAND_AUTH', billing: 'EXPAND_BILLING', 'rate-limit': 'EXPAND_RATE_LIMIT' } as const;

function mapEngineExpansionError(raw: string, name: string): ExpansionContractError {
  const known = isTruncated(raw) ? '回复在写完前中断了，请重试。' : raw;
  const { kind, message } = describeModelFailure(known, name, (reason) => `${name} 扩写失败：${reason}`);
  return new ExpansionContractError(kind === 'other' ? 'EXPAND_NETWORK' : CODES[kind], message);
}
