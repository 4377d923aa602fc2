import type { ApiProtocol, ReasoningEffortLevel } from '#shared/records/settings';
import { normalizeEngineBaseUrl } from '../addresses';
import type { ResolvedConnection } from '../connections';
import { assertSendableKey, isKeyOptional } from '../keys';

type ThinkingLevel = 'off' | 'low' | 'medium' | 'high' | 'xhigh' | 'max';

/** How a request tells this endpoint whether and how much to think. */
type ThinkingFormat = 'adaptive' | 'budget' | 'deepseek' | 'zhipu' | 'qwen' | 'openrouter' | 'effort' | 'none';

/** Everything that the client needs for requests to one model. It is made anew for each turn. */
export interface EngineModel {
  id: string;
  /** The connection's name, for messages. */
  name: string;
  protocol: ApiProtocol;
  baseUrl: string;
  apiKey: string;
  /** Whether requests say anything about thinking. An unknown field makes some endpoints refuse a request. */
  reasoning: boolean;
  thinkingLevel: ThinkingLevel;
  thinkingFormat: ThinkingFormat;
  /** The level's name at this vendor; absent when the vendor has none. */
  effort?: string;
  /** What it has said of requests that it did not take. */
  refusals: string[];
  /** It has answered, so a task is under way. */
  hasAnswered: boolean;
}

/** Sent where no key is needed, because some servers refuse a request without any. */
const KEY_OPTIONAL_PLACEHOLDER = 'plain-sentry';

/** Throws an error for the writer when the connection lacks something. */
export function createEngineModelFromConnection(
  connection: ResolvedConnection,
  reasoningEffort: ReasoningEffortLevel = 'default',
): EngineModel {
  const { id, protocol, name } = connection;
  const apiKey = connection.apiKey.trim();
  if (!apiKey && !isKeyOptional(connection)) {
    throw new Error(`尚未配置 ${name} 的 API 密钥，请在「设置 → API 接口」填写后重试。`);
  }
  assertSendableKey(apiKey);
  const model = connection.model.trim();
  if (!model) throw new Error(`尚未配置 ${name} 的模型名称，请在设置中心填写后重试。`);
  const baseUrl = normalizeEngineBaseUrl(connection.baseUrl, protocol);
  const { reasoning, thinkingLevel } = resolveEngineThinkingLevel(model, reasoningEffort);
  const thinkingFormat =
    protocol === 'anthropic'
      ? isAdaptiveAnthropicModel(model)
        ? 'adaptive'
        : 'budget'
      : thinkingFormatOf(id, baseUrl, reasoningEffort);
  return {
    id: model,
    name,
    protocol,
    baseUrl,
    apiKey: apiKey || KEY_OPTIONAL_PLACEHOLDER,
    reasoning,
    thinkingLevel,
    thinkingFormat,
    effort: EFFORTS[thinkingFormat]?.[thinkingLevel],
    refusals: [],
    hasAnswered: false,
  };
}

export const isOpenAiHost = (baseUrl: string) => new URL(baseUrl).hostname === 'api.openai.com';

/** Which fields an OpenAI-compatible endpoint understands, by its connection's id or its host. */
function thinkingFormatOf(id: string, baseUrl: string, effort: ReasoningEffortLevel): ThinkingFormat {
  const host = new URL(baseUrl).hostname;
  const isAt = (domain: string) => host === domain || host.endsWith(`.${domain}`);
  if (id === 'deepseek' || isAt('deepseek.com')) return 'deepseek';
  if (id === 'zhipu' || isAt('bigmodel.cn')) return 'zhipu';
  if (id === 'dashscope' || isAt('aliyuncs.com')) return 'qwen';
  if (id === 'openrouter' || isAt('openrouter.ai')) return 'openrouter';
  // Elsewhere the field is sent only when the writer has chosen an effort, as not every server knows it.
  return isOpenAiHost(baseUrl) || effort !== 'default' ? 'effort' : 'none';
}

const LEVELS = { low: 'low', medium: 'medium', high: 'high', xhigh: 'xhigh' };

/** The names of the levels, for vendors that have any. */
const EFFORTS: Partial<Record<ThinkingFormat, Partial<Record<ThinkingLevel, string>>>> = {
  adaptive: { ...LEVELS, max: 'max' },
  deepseek: { ...LEVELS, xhigh: 'high', max: 'high' },
  openrouter: { ...LEVELS, off: 'none', max: 'xhigh' },
  effort: { ...LEVELS, off: 'none', max: 'xhigh' },
};

/** Without a chosen effort, only models that are known to think are asked to. */
function resolveEngineThinkingLevel(
  modelId: string,
  effort: ReasoningEffortLevel = 'default',
): { reasoning: boolean; thinkingLevel: ThinkingLevel } {
  if (effort !== 'default') return { reasoning: true, thinkingLevel: effort === 'ultra' ? 'max' : effort };
  return isReasoningModelId(modelId)
    ? { reasoning: true, thinkingLevel: 'medium' }
    : { reasoning: false, thinkingLevel: 'off' };
}

const isReasoningModelId = (modelId: string) =>
  /reasoner|deepseek-r1|thinking|\b(r1|qwq)\b|\bo[134](-|$)/i.test(modelId);

/** From version 4.5 on these models decide by themselves how much they think. Some gateways name the version first. */
const isAdaptiveAnthropicModel = (modelId: string) => /claude-([a-z]+-)?(4[.-][5-9]|[5-9](?!\d))/i.test(modelId);
