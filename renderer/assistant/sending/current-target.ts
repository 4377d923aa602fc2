import type { CliInstance } from '#shared/records/agents';
import type { BookRuntimeState } from '#shared/records/assistant';
import { type ApiConnection, type AppSettings, CLI_DEFAULT_MODEL_ID } from '#shared/records/settings';

/** The channel and the model that will answer the next message. */
interface CurrentTargetInfo {
  /** Compared with the signature of the thread's last answer. */
  signature: string;
  label: string;
  hasModel: boolean;
}

type Runtime = Pick<BookRuntimeState, 'currentTargetSignature' | 'currentTargetLabel' | 'activeModel'>;
type Settings = Pick<AppSettings, 'assistantTarget' | 'activeProviderId'>;

/** The back end knows best; the settings tell it until the first state has arrived. */
export function resolveCurrentTargetInfo(
  runtime: Runtime | null | undefined,
  settings: Settings | null,
  apiConnections: readonly ApiConnection[],
  clis: readonly CliInstance[],
): CurrentTargetInfo {
  if (runtime?.currentTargetSignature) {
    const label = runtime.currentTargetLabel || runtime.activeModel || '当前模型';
    return { signature: runtime.currentTargetSignature, label, hasModel: true };
  }
  const target = settings?.assistantTarget;
  const modelId = target?.modelId?.trim();
  if (target?.kind === 'external-cli') {
    const id = target.cliInstanceId.trim() || 'agy';
    const cli = clis.find((cli) => cli.id === id);
    const model = modelId || CLI_DEFAULT_MODEL_ID;
    const known = cli?.probe?.defaultModelId;
    const ofCli = known ? `默认 (${known})` : 'CLI 默认模型';
    return {
      signature: `external-cli:${id}:${model}`,
      label: `${cli?.name ?? id} (${model === CLI_DEFAULT_MODEL_ID ? ofCli : model})`,
      hasModel: true,
    };
  }
  const id =
    target?.connectionId?.trim() ||
    target?.providerId ||
    settings?.activeProviderId ||
    apiConnections[0]?.id ||
    'builtin';
  const connection = apiConnections.find((connection) => connection.id === id);
  const model = modelId || connection?.defaultModel || connection?.enabledModels[0] || '';
  return {
    signature: `builtin-engine:${id}:${model}`,
    label: `${connection?.name ?? id} (${model || '未选择模型'})`,
    hasModel: model !== '',
  };
}
