import type { ConnectionTestResult, ModelListResult } from '#shared/records/models';
import type { ApiProtocol } from '#shared/records/settings';
import { isPlainObject, trimmedText } from '#shared/values';
import { attempt } from '../attempt';
import { textWithin } from '../text-within';
import { timeLimit } from '../time-limit';
import { type Endpoint, isOwnServer, isValidEndpointBaseUrl, normalizeEngineBaseUrl } from './addresses';
import { reasonBesideKey, usualStatus } from './engine/errors';
import { fetchWithKey } from './key-header';
import { assertSendableKey, isKeyOptional, withoutKey } from './keys';

const FETCH_MODELS_TIMEOUT_MS = 12_000;
const TEST_TIMEOUT_MS = 15_000;
/** The writer's own server loads the model first, and gives that up when nobody waits any more. */
const LOADING_TIMEOUT_MS = 120_000;
const MAX_MODELS_RESPONSE_BYTES = 2 * 1024 * 1024;
const MAX_TEST_RESPONSE_BYTES = 512 * 1024;
const MAX_ERROR_BODY_BYTES = 8 * 1024;
const MAX_MODEL_COUNT = 2000;
const MAX_MODEL_ID_LEN = 160;

/** An endpoint that need not be saved yet. */
export interface ProbedEndpoint extends Endpoint {
  /** Empty when there is none, and null when the stored key may not be sent to this endpoint. */
  apiKey: string | null;
  apiKeyOptional?: boolean;
}

/** What the writer reads of an endpoint that cannot be used. */
interface Messages {
  keyIsForAnother: string;
  invalidAddress: string;
  noKey: string;
  refused: string;
  failed(status: number, refusal: string): string;
  /** Of answers in the form of Anthropic, and of all others. */
  noContent: string;
  noChoices: string;
}

const OF_CONNECTION: Messages = {
  keyIsForAnother: '修改接口地址或协议后，请重新填写 API 密钥后再获取模型或测试连接。',
  invalidAddress: '接口地址无效（远程服务须使用 HTTPS，本地服务可使用 http://127.0.0.1 或 localhost）。',
  noKey: '请先填写 API 密钥。',
  refused: '鉴权失败（401/403），请检查 API 密钥是否有效。',
  failed: (status) => `请求失败（HTTP ${status}），请检查接口地址与模型名称。`,
  noContent: 'Anthropic 响应结构异常，请检查地址与模型名称。',
  noChoices: '接口未返回有效回复，请检查接口地址与模型名称。',
};

/** What has nothing to do with the address, the key or the model. */
const OF_ACCOUNT: Partial<Record<number, string>> = {
  402: '账户余额不足（HTTP 402）。',
  429: '请求过于频繁或触发限流（HTTP 429），请稍后重试。',
};

/** The models that the endpoint offers. The message of an error is for the writer. */
export async function listModels({ apiKey, ...endpoint }: ProbedEndpoint): Promise<ModelListResult> {
  const { protocol, baseUrl } = endpoint;
  if (apiKey === null) throw new Error(OF_CONNECTION.keyIsForAnother);
  if (!isValidEndpointBaseUrl(baseUrl)) throw new Error(OF_CONNECTION.invalidAddress);
  if (!apiKey && !isKeyOptional(endpoint)) throw new Error('请先填写 API 密钥后再获取模型列表。');
  // One limit for everything that follows.
  const signal = timeLimit(FETCH_MODELS_TIMEOUT_MS);
  const list = async (url: string) =>
    extractModelIdsFromResponse(await requestModelsJson(url, protocol, apiKey, signal), protocol);
  const modelsUrl = buildModelsEndpointUrl(baseUrl, protocol);
  try {
    if (protocol === 'ollama') {
      let models = await list(modelsUrl).catch((): string[] => []);
      // Older servers have only a list of their own.
      if (models.length === 0) models = await list(`${new URL(modelsUrl).origin}/api/tags`);
      const none = '未检测到已拉取的本地模型，可先运行 ollama pull 或手动填写。';
      return { models, message: models.length > 0 ? `已获取 ${models.length} 个本地模型` : none };
    }
    const models = await list(modelsUrl);
    const none = '服务端返回的模型列表为空，可手动输入模型名称。';
    return { models, message: models.length > 0 ? `已获取 ${models.length} 个模型` : none };
  } catch (error) {
    if (signal.aborted) throw new Error('获取模型列表超时（>12s），请检查网络或接口地址。');
    throw new Error(reasonOf(error));
  }
}

export function buildModelsEndpointUrl(baseUrl: string, protocol: ApiProtocol): string {
  const address = normalizeEngineBaseUrl(baseUrl, protocol);
  if (protocol === 'anthropic') return `${address}/v1/models`;
  return address.endsWith('/models') ? address : `${address}/models`;
}

async function requestModelsJson(
  url: string,
  protocol: ApiProtocol,
  apiKey: string,
  signal: AbortSignal,
): Promise<unknown> {
  const response = await fetchWithKey(url, { headers: headersFor(protocol, apiKey), signal });
  const answer = response.ok && (await readResponseJsonWithLimit(response, MAX_MODELS_RESPONSE_BYTES));
  if (listIn(answer)) return answer;
  const refusal = await readRefusal(response.ok ? Response.json(answer) : response, apiKey);
  const status = statusOf(response, refusal);
  if (status === 200) return answer;
  const reason = status === 403 && reasonBesideKey(refusal);
  if (reason) throw new Error(`获取模型列表失败（HTTP ${response.status}）：${reason}`);
  if (status === 401 || status === 403) throw new Error(OF_CONNECTION.refused);
  if (status === 404) throw new Error('服务端未提供模型列表接口（HTTP 404），请在下方手动添加模型名称。');
  throw new Error(OF_ACCOUNT[status] ?? `获取模型列表失败（HTTP ${status}），请检查接口地址与密钥。`);
}

/** The ids in the list that a server has sent, in whichever of the usual forms, sorted. */
export function extractModelIdsFromResponse(json: unknown, protocol: ApiProtocol): string[] {
  const ids = new Set<string>();
  for (const item of listIn(json) ?? []) {
    if (ids.size === MAX_MODEL_COUNT) break;
    const { id, name, model } = isPlainObject(item) ? item : { id: item };
    const names = { ollama: [id, name, model], gemini: [id, name], openai: [id], anthropic: [id] }[protocol];
    const found = names.map(trimmedText).find(Boolean);
    if (found && isSafeModelId(found)) ids.add(found);
  }
  return [...ids].sort((a, b) => a.localeCompare(b));
}

function listIn(json: unknown): unknown[] | undefined {
  const { data, models } = isPlainObject(json) ? json : {};
  return [data, models, json].find(Array.isArray);
}

/** Ids become arguments of agent tools, where one that begins with "-" would be an option. */
const isSafeModelId = (id: string) =>
  id.length <= MAX_MODEL_ID_LEN &&
  !id.startsWith('-') &&
  ![...id].some((character) => character < ' ' || character === '\x7f');

/** Sends one tiny request, to see whether address, key and model work. Never rejects: every failure is in the result. */
export async function testEndpoint(
  tested: Pick<ConnectionTestResult, 'connectionId' | 'providerId' | 'model'>,
  { apiKey, ...endpoint }: ProbedEndpoint,
  { timeoutMs = isOwnServer(endpoint) ? LOADING_TIMEOUT_MS : TEST_TIMEOUT_MS, messages = OF_CONNECTION } = {},
): Promise<ConnectionTestResult> {
  const { protocol, baseUrl } = endpoint;
  const { model } = tested;
  const failed = (errorCode: string, message: string, latencyMs = 0): ConnectionTestResult => ({
    ok: false,
    ...tested,
    latencyMs,
    errorCode,
    message,
  });
  if (apiKey === null) return failed('KEY_REENTRY_REQUIRED', messages.keyIsForAnother);
  if (!isValidEndpointBaseUrl(baseUrl)) return failed('INVALID_BASE_URL', messages.invalidAddress);
  if (!apiKey && !isKeyOptional(endpoint)) return failed('KEY_REQUIRED', messages.noKey);
  if (!model) return failed('MODEL_REQUIRED', '请先选择或输入至少一个默认模型。');

  const started = performance.now();
  const elapsed = () => Math.round(performance.now() - started);
  const signal = timeLimit(timeoutMs);
  // The address of a built-in provider already contains the version.
  const address = tested.providerId ? baseUrl : normalizeEngineBaseUrl(baseUrl, protocol);
  try {
    const asked = await askForReply(chatUrl(address, protocol), protocol, apiKey, model, signal);
    const { response } = asked;
    const latencyMs = elapsed();
    const answer = response.ok && (await readResponseJsonWithLimit(response, MAX_TEST_RESPONSE_BYTES));
    const { content, choices } = isPlainObject(answer) ? answer : {};
    const isAnthropic = protocol === 'anthropic';
    const isReply = isAnthropic ? Array.isArray(content) : Array.isArray(choices) && choices.length > 0;
    if (isReply) return { ok: true, ...tested, latencyMs, message: `连接成功（${model} · ${latencyMs}ms）` };
    const refusal = response.ok ? await readRefusal(Response.json(answer), apiKey) : asked.refusal;
    const status = statusOf(response, refusal);
    if (status === 200) {
      return failed('INVALID_RESPONSE', isAnthropic ? messages.noContent : messages.noChoices, latencyMs);
    }
    const reason = reasonBesideKey(refusal);
    const message =
      {
        ...OF_ACCOUNT,
        401: messages.refused,
        403: reason ? `请求失败（HTTP ${response.status}）：${reason}` : messages.refused,
      }[status] ?? messages.failed(status, refusal);
    return failed(`HTTP_${status}`, message, latencyMs);
  } catch (error) {
    if (!signal.aborted) return failed('NETWORK_ERROR', `连接失败：${reasonOf(error)}`, elapsed());
    return failed('TIMEOUT', `连接超时（>${Math.round(timeoutMs / 1000)}s），请检查网络或接口地址。`, elapsed());
  }
}

/** Where a model is asked. The address may already say so, in part or whole. */
export function chatUrl(address: string, protocol: ApiProtocol): string {
  if (protocol !== 'anthropic') return address.endsWith('/chat/completions') ? address : `${address}/chat/completions`;
  if (address.endsWith('/messages')) return address;
  return address.endsWith('/v1') ? `${address}/messages` : `${address}/v1/messages`;
}

async function askForReply(
  url: string,
  protocol: ApiProtocol,
  apiKey: string,
  model: string,
  signal: AbortSignal,
): Promise<{ response: Response; refusal: string }> {
  const isAnthropic = protocol === 'anthropic';
  const isDeepSeek = new URL(url).hostname === 'api.deepseek.com';
  const body = {
    model,
    ...(!isAnthropic && { stream: false }),
    ...(!isAnthropic && isDeepSeek && { thinking: { type: 'disabled' } }),
    messages: [{ role: 'user', content: 'Reply OK' }],
  };
  const ask = async (changes: { max_tokens?: number; stream?: true }) => {
    const response = await fetchWithKey(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headersFor(protocol, apiKey) },
      body: JSON.stringify({ ...body, ...changes }),
      signal,
    });
    return { response, refusal: response.ok ? '' : await readRefusal(response, apiKey) };
  };
  const asked = await ask({ max_tokens: 16 });
  if (asked.response.status !== 400) return asked;
  // Some thinking models know this limit by another name, or need more than that for their thoughts.
  if (asked.refusal.includes('max_tokens')) return ask({});
  // Others answer only in a stream.
  return asked.refusal.includes('stream') ? ask({ max_tokens: 16, stream: true }) : asked;
}

function headersFor(protocol: ApiProtocol, apiKey: string): Record<string, string> {
  assertSendableKey(apiKey);
  if (protocol === 'anthropic') return { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' };
  return apiKey ? { authorization: `Bearer ${apiKey}` } : {};
}

/** Only a failed connection has a cause, which says why. Most of what else fails here has a message for the writer. */
function reasonOf(error: unknown): string {
  const { message, cause } = error as Error;
  if (cause instanceof Error) return `连不上服务，请检查网络和接口地址（${cause.message || message}）`;
  // So Node says that an answer has broken off.
  return message === 'aborted' ? '连接中断了，请重试。' : message;
}

/** What a server says of its refusal; empty when that is long or cannot be read. */
async function readRefusal(response: Response, apiKey: string): Promise<string> {
  return withoutKey(await readResponseTextWithLimit(response, MAX_ERROR_BODY_BYTES).catch(() => ''), apiKey);
}

/** The usual status of a refusal. Some services refuse in a successful answer, with what others send as an error. */
const statusOf = ({ ok, status }: Response, refusal: string) =>
  usualStatus(ok && /"\w*(message|msg|detail|error)"\s*:\s*"[^"]/i.test(refusal) ? 403 : status, refusal);

async function readResponseJsonWithLimit(response: Response, maxBytes: number): Promise<unknown> {
  const text = await readResponseTextWithLimit(response, maxBytes);
  // Of a stream its first event.
  const json: unknown = attempt(() => JSON.parse(/^data:(.*)/m.exec(text)?.[1] ?? text));
  if (json === undefined) throw new Error('服务端返回的内容不是有效的 JSON 格式。');
  return json;
}

async function readResponseTextWithLimit(response: Response, maxBytes: number): Promise<string> {
  const tooLong = `服务端响应体过大（超过 ${Math.round(maxBytes / 1024)} KB 上限）。`;
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel();
    throw new Error(tooLong);
  }
  return textWithin(maxBytes, response.body, tooLong);
}
