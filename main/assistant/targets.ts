/*
 * Turns the stored choice of who answers into a channel, a model and the labels shown for them. A
 * CLI target is looked up among the CLI instances and the preset ids, while a built-in one goes
 * through the model connections and falls back on the settings. The result can then be given to
 * `buildTargetIdentity`, which reduces it to one comparable string and one label. No state is kept
 * between calls.
 */
import {
  type AppSettings,
  type BuiltinEngineTarget,
  type ChannelTarget,
  CLI_DEFAULT_MODEL_ID,
  type CliProtocol,
  type HarnessId,
  VALID_HARNESS_IDS,
} from '#shared/records/settings';
import { withoutUndefined } from '#shared/values';
import type { ResolvedConnection } from '../models';
import type { AssistantServices } from './given';

/** Which channel and model answer the assistant now. */
export interface ResolvedAssistantTarget {
  /**
   * For a CLI this is the stored object itself, blank ids included, so whoever reads it has to
   * apply the defaults again. For the built-in engine it is rebuilt from the resolved connection.
   */
  target: ChannelTarget;
  selectedHarness: HarnessId;
  resolvedHarness: Exclude<HarnessId, 'auto'> | 'custom-cli';
  /** The text that the writer sees, as `modelLabel`. */
  channelLabel: string;
  modelLabel: string;
  cliProtocol?: CliProtocol;
}

interface TargetIdentity {
  /** Changes when another channel or model answers. */
  signature: string;
  label: string;
}

type Services = Pick<AssistantServices, 'settings' | 'connections' | 'clis'>;

/** Needs neither a key nor an installed CLI: a turn that lacks them says so itself. */
export async function resolveAssistantTarget(
  services: Services,
  settings: AppSettings = services.settings.load(),
): Promise<ResolvedAssistantTarget> {
  const { assistantTarget: stored } = settings;
  if (stored.kind === 'builtin-engine') return resolveBuiltin(services, stored, settings);
  const cliId = stored.cliInstanceId.trim() || 'agy';
  const modelId = stored.modelId.trim() || CLI_DEFAULT_MODEL_ID;
  const instance = services.clis.getInstance(cliId);
  const defaultModel = instance?.probe.defaultModelId;
  // `find` returns the id with its narrowed type. An id outside the presets resolves to
  // `custom-cli`, and `selectedHarness` then repeats the setting.
  const preset = PRESET_CLI_IDS.find((id) => id === cliId);
  return withoutUndefined({
    target: stored,
    selectedHarness: preset ?? settings.activeHarnessId,
    resolvedHarness: preset ?? 'custom-cli',
    channelLabel: instance?.name ?? cliId,
    modelLabel: modelId !== CLI_DEFAULT_MODEL_ID ? modelId : defaultModel ? `默认 (${defaultModel})` : 'CLI 默认模型',
    cliProtocol: instance?.protocol,
  });
}

type PresetCliId = Exclude<HarnessId, 'auto' | 'builtin-engine'>;

const PRESET_CLI_IDS = VALID_HARNESS_IDS.filter((id): id is PresetCliId => id !== 'auto' && id !== 'builtin-engine');

async function resolveBuiltin(
  { connections }: Services,
  stored: BuiltinEngineTarget,
  settings: AppSettings,
): Promise<ResolvedAssistantTarget> {
  // Used only when resolving fails, to find the connection's name and default model in the
  // settings.
  const connectionId = stored.connectionId ?? stored.providerId ?? settings.activeProviderId;
  const connection = await connections.resolveConnection(stored).catch(
    // Without the vault no model can be asked, but the conversations can still be read.
    (): Pick<ResolvedConnection, 'id' | 'name' | 'model' | 'providerId'> => {
      const known = settings.apiConnections?.find(({ id }) => id === connectionId);
      return { id: connectionId, name: known?.name ?? 'API 接口', model: stored.modelId || known?.defaultModel || '' };
    },
  );
  return {
    target: withoutUndefined({
      kind: 'builtin-engine',
      connectionId: stored.connectionId ?? connection.id,
      providerId: connection.providerId ?? stored.providerId,
      modelId: connection.model,
      reasoningEffort: stored.reasoningEffort,
      options: stored.options,
    }),
    selectedHarness: 'builtin-engine',
    resolvedHarness: 'builtin-engine',
    channelLabel: connection.name,
    modelLabel: connection.model,
  };
}

export function buildTargetIdentity({ target, channelLabel, modelLabel }: ResolvedAssistantTarget): TargetIdentity {
  const modelId = target.modelId.trim();
  // Repeats the defaults of `resolveAssistantTarget`, so a blank CLI id and `agy` give the same
  // signature. Connection `c1` with model `m1` becomes `builtin-engine:c1:m1`. The channel's name
  // stays out of it, so a renamed channel changes the label alone.
  const parts =
    target.kind === 'external-cli'
      ? [target.cliInstanceId.trim() || 'agy', modelId || CLI_DEFAULT_MODEL_ID]
      : [target.connectionId?.trim() || target.providerId || 'builtin', modelId || modelLabel];
  return { signature: [target.kind, ...parts].join(':'), label: `${channelLabel} (${modelLabel})` };
}
