import { randomUUID } from 'node:crypto';
import { isProviderId } from '#shared/model-channels';
import type {
  ApplyTo,
  ConnectionTestResult,
  ListedApiConnection,
  ModelListResult,
  ProbeConnectionPayload,
  SaveApiConnectionPayload,
} from '#shared/records/models';
import type {
  ApiConnection,
  ApiProtocol,
  BuiltinEngineTarget,
  ChannelTarget,
  ProviderId,
} from '#shared/records/settings';
import { cutText } from '#shared/text/cut';
import { trimmedText, withoutUndefined } from '#shared/values';
import { attempt } from '../attempt';
import { type AppSettingsStore, protocolOf, VALID_CONNECTION_ID_RE } from '../settings';
import { isSameBoundEndpoint, isValidEndpointBaseUrl } from './addresses';
import { isKeyOptional, maskApiKey, secretKeyForApiConnection, secretKeyForProvider, storedApiKey } from './keys';
import { mapLegacyPresetProtocol, PROVIDER_PRESETS } from './presets';
import type { SecretVault } from './vault';

/** A connection with its key and the model to call. */
export interface ResolvedConnection {
  id: string;
  name: string;
  protocol: ApiProtocol;
  /** As it was stored. */
  baseUrl: string;
  /** Empty when the connection has no model. */
  model: string;
  /** Empty when there is none. Never log it, show it or put it into arguments of a process. */
  apiKey: string;
  hasApiKey: boolean;
  apiKeyOptional: boolean;
  /** The built-in provider of the same id, or else "openai". Absent when there is no such connection. */
  providerId?: ProviderId;
}

const MAX_NAME_CHARS = 64;

/**
 * The user's model endpoints. Their records are part of the settings, their keys lie in the vault. A key is used only
 * for the address and protocol that it was saved for.
 */
export class ApiConnectionManager {
  constructor(
    private readonly vault: SecretVault,
    private readonly settings: AppSettingsStore,
  ) {}

  /** Converts the provider profiles of earlier versions, once, and returns all connections. */
  async ensureMigrated(): Promise<ApiConnection[]> {
    await this.vault.unlock();
    return this.#connections();
  }

  async listConnections(): Promise<ListedApiConnection[]> {
    const connections = await this.ensureMigrated();
    return connections.map((connection) => {
      const apiKey = storedApiKey(this.vault, connection.id);
      const apiKeyOptional = isKeyOptional(connection);
      return { ...connection, apiKeyOptional, hasApiKey: apiKey !== '', maskedApiKey: maskApiKey(apiKey) };
    });
  }

  /**
   * Without an id it is the connection of the assistant, or else the first. Never rejects for a connection that does
   * not exist: the result then has no key.
   */
  async resolveConnection(connectionId?: string, model?: string): Promise<ResolvedConnection> {
    await this.vault.unlock();
    // From here on nothing waits, or an old address could get a new key.
    const connections = this.#connections();
    const { assistantTarget, activeProviderId } = this.settings.load();
    const given = trimmedText(connectionId);
    const ofAssistant = assistantTarget.kind === 'builtin-engine' ? assistantTarget : undefined;
    const id = given ?? ofAssistant?.connectionId ?? ofAssistant?.providerId ?? activeProviderId;
    const connection = connections.find((known) => known.id === id) ?? (given ? undefined : connections[0]);
    const requestedModel = trimmedText(model);
    if (!connection) {
      return {
        id,
        name: 'API 接口',
        protocol: 'openai',
        baseUrl: 'https://api.openai.com/v1',
        model: requestedModel ?? '',
        apiKey: '',
        hasApiKey: false,
        apiKeyOptional: false,
      };
    }
    const { name, protocol, baseUrl, defaultModel, enabledModels } = connection;
    const apiKey = storedApiKey(this.vault, connection.id);
    return {
      id: connection.id,
      name,
      protocol,
      baseUrl,
      model: requestedModel ?? (defaultModel || enabledModels[0] || ''),
      apiKey,
      hasApiKey: apiKey !== '',
      apiKeyOptional: isKeyOptional(connection),
      providerId: isProviderId(connection.id) ? connection.id : 'openai',
    };
  }

  /** Slots that used a model which the connection no longer has get its default. */
  async saveConnection(payload: SaveApiConnectionPayload): Promise<ListedApiConnection[]> {
    await this.vault.unlock({ toChange: true });
    const connections = this.#connections();
    const name = trimmedText(payload.name);
    if (!name) throw new Error('请填写 API 接口名称。');
    const baseUrl = checkedBaseUrl(payload.baseUrl);
    const protocol = protocolOf(payload.protocol);
    const id = trimmedText(payload.id) ?? randomUUID();
    if (!VALID_CONNECTION_ID_RE.test(id)) throw new Error('API 接口标识格式无效。');
    const existing = connections.find((connection) => connection.id === id);
    const apiKey = trimmedText(payload.apiKey);
    const keepsKey = !payload.clearApiKey && !apiKey;
    if (keepsKey && storedApiKey(this.vault, id)) assertSameEndpoint(existing, protocol, baseUrl);

    const listed = (payload.enabledModels ?? []).flatMap((model) => trimmedText(model) ?? []);
    const defaultModel = trimmedText(payload.defaultModel) ?? listed[0] ?? '';
    const connection: ApiConnection = withoutUndefined({
      id,
      name: cutText(name, MAX_NAME_CHARS),
      protocol,
      baseUrl,
      enabledModels: modelsWith(defaultModel, listed),
      defaultModel,
      apiKeyOptional: isKeyOptional({ ...payload, protocol }) || undefined,
    });
    const keys: Record<string, string | null> = {};
    if (payload.clearApiKey) Object.assign(keys, withoutKeys(id));
    else if (apiKey) keys[secretKeyForApiConnection(id)] = apiKey;
    const { assistantTarget, expansionTarget } = this.settings.load();
    const isRemoved = (model: string) =>
      existing?.enabledModels.includes(model) && !connection.enabledModels.includes(model);
    const orDefault = (target: ChannelTarget) =>
      isServedBy(id, target) && isRemoved(target.modelId) ? { ...target, modelId: defaultModel } : target;
    writeWithKeys(this.settings, this.vault, keys, () => {
      this.settings.update({
        apiConnections: replaceConnection(connections, connection),
        assistantTarget: orDefault(assistantTarget),
        expansionTarget: orDefault(expansionTarget),
      });
      applyTarget(this.settings, payload.applyTo, targetOf(connection));
    });
    return this.listConnections();
  }

  /** Slots that used the connection get the first of the others. */
  async deleteConnection(connectionId: string): Promise<ListedApiConnection[]> {
    const id = connectionId.trim();
    await this.vault.unlock();
    // From here on nothing waits, or a connection that is saved meanwhile would be lost.
    const rest = this.#connections().filter((connection) => connection.id !== id);
    const fallback: BuiltinEngineTarget = rest[0] ? targetOf(rest[0]) : { kind: 'builtin-engine', modelId: '' };
    const { assistantTarget, expansionTarget } = this.settings.load();
    const orFallback = (target: ChannelTarget) => (isServedBy(id, target) ? fallback : target);
    writeWithKeys(this.settings, this.vault, withoutKeys(id), () => {
      this.settings.update({
        apiConnections: rest,
        // An empty record removes the stored one.
        providerConfigs: isProviderId(id) ? { [id]: {} } : {},
        assistantTarget: orFallback(assistantTarget),
        expansionTarget: orFallback(expansionTarget),
      });
    });
    return this.listConnections();
  }

  areKeysLost = (): Promise<boolean> => this.vault.isLost();

  /** Lets keys be typed in again where those that are stored cannot be decrypted any more. */
  async setLostKeysAside(): Promise<ListedApiConnection[]> {
    await this.vault.setLostAside();
    return this.listConnections();
  }

  async fetchModels(payload: ProbeConnectionPayload): Promise<ModelListResult> {
    const { probeFetchConnectionModels } = await import('./probes');
    return probeFetchConnectionModels(await this.#keyFor(payload), payload);
  }

  async testConnection(payload: ProbeConnectionPayload, timeoutMs?: number): Promise<ConnectionTestResult> {
    const { probeTestConnection } = await import('./probes');
    return probeTestConnection(await this.#keyFor(payload), payload, timeoutMs);
  }

  /**
   * The key for a test of an endpoint that need not be saved yet. Null when the stored key may not be sent there.
   */
  async #keyFor({ id, protocol, baseUrl, apiKey }: ProbeConnectionPayload): Promise<string | null> {
    const typed = trimmedText(apiKey);
    const savedId = trimmedText(id);
    if (typed || !savedId) return typed ?? '';
    await this.vault.unlock();
    const saved = this.#connections().find((connection) => connection.id === savedId);
    const stored = saved ? storedApiKey(this.vault, savedId) : '';
    return !saved || !stored || isSameBoundEndpoint(saved, protocolOf(protocol), baseUrl) ? stored : null;
  }

  #connections(): ApiConnection[] {
    const { apiConnections, providerConfigs, assistantTarget, expansionTarget } = this.settings.load();
    if (apiConnections) return apiConnections;
    const keys: Record<string, string> = {};
    const migrated: ApiConnection[] = [];
    for (const { id, name, defaultBaseUrl, defaultModel, apiKeyOptional } of PROVIDER_PRESETS) {
      const { baseUrl, model = defaultModel } = providerConfigs[id] ?? {};
      const apiKey = trimmedText(this.vault.get(secretKeyForProvider(id)));
      if (!apiKey && !providerConfigs[id]) continue;
      const ownKey = secretKeyForApiConnection(id);
      if (apiKey && !trimmedText(this.vault.get(ownKey))) keys[ownKey] = apiKey;
      const protocol = mapLegacyPresetProtocol(id);
      const connection = { id, name, protocol, baseUrl: baseUrl ?? defaultBaseUrl, apiKeyOptional };
      migrated.push(withoutUndefined({ ...connection, enabledModels: [model], defaultModel: model }));
    }
    const connected = (target: ChannelTarget) =>
      target.kind === 'builtin-engine' && !target.connectionId && migrated.some(({ id }) => id === target.providerId)
        ? { ...target, connectionId: target.providerId }
        : target;
    writeWithKeys(this.settings, this.vault, keys, () => {
      this.settings.update({
        apiConnections: migrated,
        assistantTarget: connected(assistantTarget),
        expansionTarget: connected(expansionTarget),
      });
    });
    return this.settings.load().apiConnections ?? migrated;
  }
}

const isServedBy = (id: string, target: ChannelTarget) =>
  target.kind === 'builtin-engine' && (target.connectionId ?? target.providerId) === id;

const withoutKeys = (id: string): Record<string, null> => ({
  [secretKeyForApiConnection(id)]: null,
  ...(isProviderId(id) && { [secretKeyForProvider(id)]: null }),
});

const targetOf = ({ id, defaultModel, enabledModels }: ApiConnection): BuiltinEngineTarget =>
  withoutUndefined({
    kind: 'builtin-engine',
    connectionId: id,
    providerId: isProviderId(id) ? id : undefined,
    modelId: defaultModel || enabledModels[0] || '',
  });

/** The address as the user typed it, without blanks around it. Throws when no endpoint may have it. */
export function checkedBaseUrl(baseUrl: unknown): string {
  if (isValidEndpointBaseUrl(baseUrl)) return String(baseUrl).trim();
  throw new Error(
    '接口地址无效（远程服务须使用 HTTPS，本地服务可使用 http://127.0.0.1 或 localhost，且不可包含查询参数）。',
  );
}

/** Throws when a stored key would be sent to another endpoint from now on, or when nobody knows which it was for. */
export function assertSameEndpoint(
  saved: Pick<ApiConnection, 'protocol' | 'baseUrl'> | undefined,
  protocol: ApiProtocol,
  baseUrl: string,
): void {
  if (saved && isSameBoundEndpoint(saved, protocol, baseUrl)) return;
  throw new Error('修改接口地址或协议后，请重新填写 API 密钥（或先清除旧密钥）。');
}

/** The models, each once. The default one comes first when it was missing. */
export function modelsWith(defaultModel: string, models: readonly string[]): string[] {
  const distinct = [...new Set(models)].filter(Boolean);
  return !defaultModel || distinct.includes(defaultModel) ? distinct : [defaultModel, ...distinct];
}

/** A new connection becomes the last. */
export function replaceConnection(connections: readonly ApiConnection[], connection: ApiConnection): ApiConnection[] {
  const at = connections.findIndex(({ id }) => id === connection.id);
  return at < 0 ? [...connections, connection] : connections.with(at, connection);
}

export function applyTarget(settings: AppSettingsStore, applyTo: ApplyTo = 'none', target: BuiltinEngineTarget): void {
  if (applyTo === 'assistant' || applyTo === 'both') settings.setChannelTarget('assistant', target);
  if (applyTo === 'expansion' || applyTo === 'both') settings.setChannelTarget('expansion', target);
}

/**
 * Changes settings and keys together. When either fails, the settings are put back: an old key must never belong to
 * a new address.
 */
export function writeWithKeys(
  settings: AppSettingsStore,
  vault: SecretVault,
  keys: Record<string, string | null>,
  changeSettings: () => void,
): void {
  const before = settings.load();
  try {
    changeSettings();
    vault.update(keys);
  } catch (error) {
    attempt(() => settings.save(before));
    throw error;
  }
}
