/*
 * Holds the table of built-in vendors and turns an entry into an ApiConnection. A preset is fixed
 * data; what the writer has changed comes separately as a ProviderConfig, and connectionTo puts
 * the writer's address and model before the defaults. The order of the table matters beyond the
 * listing, because its first entry, deepseek, is what findPreset gives for an id that is missing
 * or unknown. A caller that must tell an unknown id from a known one therefore has to check it
 * beforehand.
 */
import { getDefaultModelForProvider } from '#shared/model-channels';
import type { ProviderProfile } from '#shared/records/models';
import type { ApiConnection, ProviderConfig, ProviderId } from '#shared/records/settings';
import { trimmedText } from '#shared/values';
import { sanitizeApiConnection } from '../settings';

/** A vendor that the application knows. */
export type ProviderPreset = Omit<
  ProviderProfile,
  'apiKeyOptional' | 'baseUrl' | 'model' | 'hasApiKey' | 'maskedApiKey'
>;

/**
 * Fills in what follows from the id, so that an entry gives just what differs. The protocol has
 * two values here: 'anthropic' for that vendor and 'openai' for the rest, 'gemini' and 'ollama'
 * included. connectionTo does not use this field but passes the id on as the protocol, so for
 * 'ollama' the preset says 'openai' and the connection is made with 'ollama'. The default model
 * comes from getDefaultModelForProvider, not from the first suggestion, so reordering the
 * suggestions does not change it.
 */
const preset = (
  id: ProviderId,
  name: string,
  subtitle: string,
  defaultBaseUrl: string,
  suggestedModels: string[],
  docHint: string,
): ProviderPreset => ({
  id,
  name,
  subtitle,
  protocol: id === 'anthropic' ? 'anthropic' : 'openai',
  defaultBaseUrl,
  defaultModel: getDefaultModelForProvider(id),
  suggestedModels,
  docHint,
});

/** In the order in which they are listed. */
export const PROVIDER_PRESETS: readonly ProviderPreset[] = [
  preset(
    'deepseek',
    'DeepSeek',
    '官方高性价比长文本与推理模型',
    'https://api.deepseek.com/v1',
    ['deepseek-chat', 'deepseek-reasoner'],
    '在 platform.deepseek.com 创建 API Key',
  ),
  preset(
    'kimi',
    'Kimi / 月之暗面',
    'Moonshot 长上下文中文创作友好',
    'https://api.moonshot.cn/v1',
    ['moonshot-v1-8k', 'moonshot-v1-32k', 'moonshot-v1-128k', 'kimi-k2-0711-preview'],
    '在 platform.moonshot.cn 获取 API Key',
  ),
  preset(
    'siliconflow',
    '硅基流动 SiliconFlow',
    '聚合 Qwen / DeepSeek 等开源高速节点',
    'https://api.siliconflow.cn/v1',
    ['Qwen/Qwen2.5-72B-Instruct', 'deepseek-ai/DeepSeek-V3', 'deepseek-ai/DeepSeek-R1'],
    '在 cloud.siliconflow.cn 获取 API Key',
  ),
  preset(
    'dashscope',
    '通义千问 DashScope',
    '阿里云百炼 OpenAI 兼容模式',
    'https://dashscope.aliyuncs.com/compatible-mode/v1',
    ['qwen-plus', 'qwen-max', 'qwen-turbo', 'qwen2.5-72b-instruct'],
    '在阿里云百炼控制台创建 API Key',
  ),
  preset(
    'zhipu',
    '智谱清言 GLM',
    '智谱开放平台 GLM 系列大模型',
    'https://open.bigmodel.cn/api/paas/v4',
    ['glm-4-plus', 'glm-4-air', 'glm-4-flash'],
    '在 open.bigmodel.cn 获取 API Key',
  ),
  preset(
    'openrouter',
    'OpenRouter',
    '一站式聚合 Claude / GPT / Gemini / DeepSeek',
    'https://openrouter.ai/api/v1',
    ['anthropic/claude-sonnet-4', 'openai/gpt-4o', 'deepseek/deepseek-chat', 'google/gemini-2.5-flash'],
    '在 openrouter.ai/keys 创建 API Key',
  ),
  preset(
    'openai',
    'OpenAI',
    'GPT-4o / o3 系列官方接口或兼容中转',
    'https://api.openai.com/v1',
    ['gpt-4o', 'gpt-4o-mini', 'o3-mini'],
    '支持填写第三方 OpenAI 兼容 Base URL',
  ),
  preset(
    'anthropic',
    'Anthropic (Claude)',
    'Claude 原生 Messages API 协议',
    'https://api.anthropic.com',
    ['claude-sonnet-4-20250514', 'claude-3-7-sonnet-20250219', 'claude-3-5-haiku-20241022'],
    '支持官方及 Anthropic 协议代理地址',
  ),
  preset(
    'gemini',
    'Google Gemini',
    'Gemini OpenAI 兼容端点',
    'https://generativelanguage.googleapis.com/v1beta/openai',
    ['gemini-2.5-flash', 'gemini-2.5-pro'],
    '在 Google AI Studio 获取 API Key',
  ),
  preset(
    'ollama',
    'Ollama / 本地接口',
    '本机离线模型或局域网 OpenAI 兼容服务',
    'http://127.0.0.1:11434/v1',
    ['qwen2.5:14b', 'llama3.1:8b', 'deepseek-r1:14b'],
    '本地服务无需 API Key，确保 Ollama 已启动即可',
  ),
];

/** An unknown id means the first preset. */
export const findPreset = (id?: string): ProviderPreset =>
  PROVIDER_PRESETS.find((known) => known.id === id) ?? PROVIDER_PRESETS[0]!;

/** The connection to a built-in provider, with what the writer has changed of the preset. */
export const connectionTo = (
  { id, name, defaultBaseUrl, defaultModel }: ProviderPreset,
  { baseUrl, model }: ProviderConfig = {},
): ApiConnection =>
  sanitizeApiConnection({
    id,
    name,
    // Where a vendor has a protocol of its own, both have the same name.
    protocol: id,
    baseUrl: trimmedText(baseUrl) ?? defaultBaseUrl,
    defaultModel: trimmedText(model) ?? defaultModel,
  })!;
