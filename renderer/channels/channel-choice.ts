import { findChosenModel, type NormalizedCliModel, normalizeCliModels } from '#shared/cli-models';
import { makeChannelKey } from '#shared/model-channels';
import {
  inferSupportedEfforts,
  isReasoningEffort,
  isReasoningEffortLevel,
  type ReasoningEffort,
} from '#shared/reasoning-efforts';
import type { CliInstance } from '#shared/records/agents';
import type { ListedApiConnection } from '#shared/records/models';
import {
  type AppSettings,
  type BuiltinEngineTarget,
  type ChannelSlot,
  type ChannelTarget,
  CLI_DEFAULT_MODEL_ID,
  type ReasoningEffortLevel,
} from '#shared/records/settings';
import { withoutUndefined } from '#shared/values';
import type { FlatSelectGroup, FlatSelectOption } from '../controls/fields/flat-select';

export const CUSTOM_MODEL_SENTINEL = '__qv_custom_model__';
export const UNCONFIGURED_CHANNEL_VALUE = '__qv_unconfigured__';

export const REASONING_EFFORT_LABELS: Readonly<Record<ReasoningEffortLevel, string>> = {
  default: '默认',
  off: '关闭',
  low: '低',
  medium: '中',
  high: '高',
  xhigh: '极高',
  max: '最高',
  ultra: '超深',
};

interface Channels {
  settings: AppSettings | null;
  apiConnections: readonly ListedApiConnection[];
  clis: readonly CliInstance[];
}

interface ChannelChoice {
  /** The values of the three selects, with what can be chosen in each. */
  channel: string;
  channels: FlatSelectGroup[];
  model: string;
  models: FlatSelectOption[];
  effort: ReasoningEffortLevel;
  efforts: ReasoningEffort[];
  isUnconfigured: boolean;
  /** The tool that serves the slot, when it is one and is known. */
  cli?: CliInstance;
  /** What to save after a choice; null when that changes nothing. */
  withChannel(value: string): ChannelTarget | null;
  withModel(id: string): ChannelTarget | null;
  withEffort(level: string): ChannelTarget;
}

/** What serves a slot, as the writer sees it, and what each further choice makes of it. */
export function channelChoice(slot: ChannelSlot, { settings, apiConnections, clis }: Channels): ChannelChoice {
  const target = settings?.[`${slot}Target`] ?? firstTarget(apiConnections, settings);
  const remembered = settings?.[`${slot}ModelByChannel`] ?? {};
  const isCli = target.kind === 'external-cli';
  const cli = isCli ? clis.find(({ id }) => id === target.cliInstanceId) : undefined;
  const connection = isCli
    ? undefined
    : apiConnections.find(({ id }) => id === (target.connectionId ?? target.providerId));
  const isUnconfigured = !isCli && !connection;
  /** Nobody can have chosen a connection where there is none. */
  const isUnread = !isCli && target.connectionId !== undefined && apiConnections.length === 0;
  const missing = isUnread ? '暂未读到 API 接口' : apiConnections.length === 0 ? '未配置 API 接口' : '未选择渠道';

  const modelId = target.modelId.trim();
  const cliId = cli?.id ?? (isCli ? target.cliInstanceId : '');
  const models = isCli ? cliModels(cliId, cli) : modelsOfService(connection?.enabledModels, modelId);
  const chosen = resolveNormalizedSelectionForUi(models, modelId, target.reasoningEffort);
  const model = isCli || modelId ? chosen.baseModelId : '';
  const ownModelId = cli?.probe.defaultModelId?.trim();
  const ownModel = ownModelId && resolveNormalizedSelectionForUi(models, ownModelId).baseModelId;

  function effortsOf(id: string): ReasoningEffort[] {
    if (!isCli) return inferSupportedEffortsForApi(id);
    return models.find((listed) => listed.id === id)?.supportedEfforts ?? inferSupportedEfforts(cliId, id);
  }

  function withModelAndEffort(modelId: string, reasoningEffort: ReasoningEffort | undefined): ChannelTarget {
    if (isCli) {
      const { kind, cliInstanceId } = target;
      return withoutUndefined({ kind, cliInstanceId, modelId: modelId || CLI_DEFAULT_MODEL_ID, reasoningEffort });
    }
    const { kind, connectionId, providerId } = target;
    return withoutUndefined({ kind, connectionId, providerId, modelId, reasoningEffort });
  }

  const efforts = effortsOf(model === CLI_DEFAULT_MODEL_ID && ownModel ? ownModel : model);
  const isListed = models.some(({ id }) => id === model);
  return {
    channel: isCli
      ? `cli:${target.cliInstanceId || 'agy'}`
      : connection
        ? `api:${connection.id}`
        : UNCONFIGURED_CHANNEL_VALUE,
    channels: channelGroups(apiConnections, clis, cli, isUnconfigured ? missing : null),
    model: isUnconfigured ? '' : model,
    models: isUnconfigured
      ? [{ value: '', label: isUnread ? modelId : '请先添加 API 接口' }]
      : [
          ...(isCli
            ? [{ value: CLI_DEFAULT_MODEL_ID, label: `默认 (${nameOf(models, ownModel) ?? 'CLI 当前模型'})` }]
            : []),
          ...(!isCli && models.length === 0 ? [{ value: '', label: '请先添加模型' }] : []),
          ...models.map(({ id, name }) => ({ value: id, label: name || id })),
          ...(model && model !== CLI_DEFAULT_MODEL_ID && !isListed ? [{ value: model, label: model }] : []),
          { value: CUSTOM_MODEL_SENTINEL, label: '手动输入模型…' },
        ],
    effort: efforts.includes(chosen.effort as ReasoningEffort) ? chosen.effort : 'default',
    efforts,
    isUnconfigured,
    cli,

    withChannel(value) {
      const [, type, id = ''] = /^(api|cli):(.*)$/s.exec(value) ?? [];
      if (type === 'cli') {
        const next = { kind: 'external-cli', cliInstanceId: id, modelId: CLI_DEFAULT_MODEL_ID } as const;
        return { ...next, modelId: remembered[makeChannelKey(next)] || next.modelId };
      }
      const found = type && apiConnections.find((listed) => listed.id === id);
      if (!found) return null;
      const next = targetOf(found);
      return { ...next, modelId: remembered[makeChannelKey(next)] || next.modelId };
    },
    withModel(typed) {
      const id = typed.trim();
      if (!id) return null;
      const isKept = isReasoningEffort(chosen.effort) && effortsOf(id).includes(chosen.effort);
      return withModelAndEffort(id, isKept ? (chosen.effort as ReasoningEffort) : undefined);
    },
    withEffort: (level) => withModelAndEffort(model, isReasoningEffort(level) ? level : undefined),
  };
}

/** The connection with its default model, or else its first. */
export const targetOf = ({ id, defaultModel, enabledModels }: ListedApiConnection): BuiltinEngineTarget => ({
  kind: 'builtin-engine',
  connectionId: id,
  modelId: defaultModel || enabledModels[0] || '',
});

/** Shown until the writer has chosen something. */
const firstTarget = ([first]: readonly ListedApiConnection[], settings: AppSettings | null): ChannelTarget =>
  first
    ? targetOf(first)
    : { kind: 'builtin-engine', providerId: settings?.activeProviderId ?? 'deepseek', modelId: '' };

function cliModels(cliId: string, cli: CliInstance | undefined): NormalizedCliModel[] {
  const listed = cli?.probe.models ?? [];
  // It works with one of the writer's connections.
  return cliId === 'opencode-system' ? modelsOfService(listed.map(({ id }) => id)) : normalizeCliModels(cliId, listed);
}

/** Each as the service calls it: there, "qwen-max" is a model and not the effort of one. */
function modelsOfService(listed: readonly string[] = [], chosen = ''): NormalizedCliModel[] {
  const ids = new Set(listed);
  if (chosen) ids.add(chosen);
  return [...ids].map((id) => ({ id, name: id }));
}

function channelGroups(
  apiConnections: readonly ListedApiConnection[],
  clis: readonly CliInstance[],
  used: CliInstance | undefined,
  /** Shown while no channel is chosen. */
  missing: string | null,
): FlatSelectGroup[] {
  const groups = [
    { label: '', options: missing ? [{ value: UNCONFIGURED_CHANNEL_VALUE, label: missing }] : [] },
    { label: 'API 接口', options: apiConnections.map(({ id, name }) => ({ value: `api:${id}`, label: name })) },
    {
      label: '本机工具',
      options: clis
        .filter((cli) => cli.available || cli === used)
        .map(({ id, name, available, probe }) => ({
          value: `cli:${id}`,
          label: probe.status === 'auth_required' ? `${name}（需登录）` : name,
          disabled: !available,
        })),
    },
  ];
  return groups.filter(({ options }) => options.length > 0);
}

const nameOf = (models: readonly NormalizedCliModel[], id: string | undefined) =>
  id ? models.find((model) => model.id === id)?.name || id : undefined;

/** The listed model and the effort that a stored choice means. */
function resolveNormalizedSelectionForUi(
  models: readonly NormalizedCliModel[],
  rawModelId: string,
  rawEffort?: unknown,
): { baseModelId: string; effort: ReasoningEffortLevel } {
  const id = rawModelId.trim() || CLI_DEFAULT_MODEL_ID;
  const effort = isReasoningEffortLevel(rawEffort) ? rawEffort : 'default';
  if (id === CLI_DEFAULT_MODEL_ID) return { baseModelId: id, effort };
  const found = findChosenModel(models, id);
  return { baseModelId: found.model?.id ?? id, effort: effort === 'default' ? (found.effort ?? effort) : effort };
}

const DEFAULT_API_REASONING_EFFORTS = ['off', 'low', 'medium', 'high', 'xhigh'] as const;

/** Whoever serves a model behind an interface decides what it makes of the effort, so there is always a choice. */
const inferSupportedEffortsForApi = (modelId: string): ReasoningEffort[] =>
  /claude|gpt-5|(^|[-_/])o[134]([-_]|$)/.test(modelId.trim().toLowerCase())
    ? [...DEFAULT_API_REASONING_EFFORTS, 'max']
    : [...DEFAULT_API_REASONING_EFFORTS];
