import { randomUUID } from 'node:crypto';
import { isProviderId, makeChannelKey } from '#shared/model-channels';
import type {
  ConnectionTestResult,
  ListedApiConnection,
  ModelListResult,
  ProbeConnectionPayload,
  SaveApiConnectionPayload,
} from '#shared/records/models';
import {
  type ApiConnection,
  type ApiProtocol,
  type AppSettings,
  type BuiltinEngineTarget,
  type ChannelTarget,
  CLI_DEFAULT_MODEL_ID,
  type ProviderId,
} from '#shared/records/settings';
import { trimmedText, withoutUndefined } from '#shared/values';
import { attempt } from '../attempt';
import { type AppSettingsStore, protocolOf, sanitizeApiConnection } from '../settings';
import { type Endpoint, isSameEndpoint, isValidEndpointBaseUrl } from './addresses';
import { isKeyOptional, secretKeyForApiConnection, secretKeyForProvider, shownOfKey, storedApiKey } from './keys';
import { connectionTo, PROVIDER_PRESETS } from './presets';
import type { ProbedEndpoint } from './probes';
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

/** What is stored together with a connection, or not at all. */
interface GoesWith {
  settings?: Partial<AppSettings>;
  keys?: Record<string, string>;
  /** For the slots that use the connection from now on, instead of its own. */
  target?: BuiltinEngineTarget;
}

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
      const apiKeyOptional = isKeyOptional(connection);
      return { ...connection, apiKeyOptional, ...shownOfKey(storedApiKey(this.vault, connection.id)) };
    });
  }

  /**
   * What a slot with this target asks. When it names no connection, as those of agent tools, it is the assistant's, or
   * else the first. Never rejects for a connection that does not exist: the result then has no key.
   */
  async resolveConnection(target: ChannelTarget | Partial<BuiltinEngineTarget>): Promise<ResolvedConnection> {
    await this.vault.unlock();
    // From here on nothing waits, or an old address could get a new key.
    const connections = this.#connections();
    const { assistantTarget, activeProviderId } = this.settings.load();
    const given = idOfConnection(target);
    const id = given ?? idOfConnection(assistantTarget) ?? activeProviderId;
    const connection = connections.find((known) => known.id === id) ?? (given ? undefined : connections[0]);
    const isOfAgent = target.kind === 'external-cli' || target.modelId === CLI_DEFAULT_MODEL_ID;
    const requestedModel = isOfAgent ? undefined : trimmedText(target.modelId);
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

  /** Slots that use a model which the connection no longer has get its default, now or when they come back to it. */
  async saveConnection(payload: SaveApiConnectionPayload): Promise<ListedApiConnection[]> {
    await this.vault.unlock({ toChange: true });
    this.store(payload);
    return this.listConnections();
  }

  /** The same without waiting, for a vault that is unlocked. What goes with the connection is stored only with it. */
  store(payload: SaveApiConnectionPayload, { settings, keys, target }: GoesWith = {}): void {
    const connections = this.#connections();
    if (!trimmedText(payload.name)) throw new Error('请填写 API 接口名称。');
    assertEndpoint(payload.baseUrl);
    const id = trimmedText(payload.id) ?? randomUUID();
    const connection = sanitizeApiConnection({ ...payload, id });
    if (!connection) throw new Error('API 接口标识格式无效。');
    const existing = connections.find((known) => known.id === id);
    const apiKey = trimmedText(payload.apiKey);
    if (!payload.clearApiKey && !apiKey && storedApiKey(this.vault, id)) assertSameEndpoint(existing, connection);

    const before = this.settings.load();
    const isRemoved = (model = '') =>
      existing?.enabledModels.includes(model) && !connection.enabledModels.includes(model);
    const orDefault = (slot: ChannelTarget) =>
      idOfConnection(slot) === id && isRemoved(slot.modelId) ? { ...slot, modelId: connection.defaultModel } : slot;
    const channel = makeChannelKey(targetOf(connection));
    const remembered = (models: Record<string, string>) =>
      isRemoved(models[channel]) ? { [channel]: connection.defaultModel } : {};
    const newKeys = apiKey ? { ...keys, [secretKeyForApiConnection(id)]: apiKey } : {};
    this.#writeWithKeys(payload.clearApiKey ? withoutKeys(id) : newKeys, () => {
      this.settings.update({
        ...settings,
        apiConnections: existing
          ? connections.with(connections.indexOf(existing), connection)
          : [...connections, connection],
        assistantTarget: orDefault(before.assistantTarget),
        expansionTarget: orDefault(before.expansionTarget),
        assistantModelByChannel: remembered(before.assistantModelByChannel),
        expansionModelByChannel: remembered(before.expansionModelByChannel),
      });
      for (const slot of ['assistant', 'expansion'] as const) {
        if (payload.applyTo !== slot && payload.applyTo !== 'both') continue;
        this.settings.setChannelTarget(slot, target ?? targetOf(connection));
      }
    });
  }

  /** Slots that used the connection get the first of the others. */
  async deleteConnection(connectionId: string): Promise<ListedApiConnection[]> {
    const id = connectionId.trim();
    await this.vault.unlock();
    // From here on nothing waits, or a connection that is saved meanwhile would be lost.
    const rest = this.#connections().filter((connection) => connection.id !== id);
    const fallback: BuiltinEngineTarget = rest[0] ? targetOf(rest[0]) : { kind: 'builtin-engine', modelId: '' };
    const { assistantTarget, expansionTarget } = this.settings.load();
    const orFallback = (slot: ChannelTarget) => (idOfConnection(slot) === id ? fallback : slot);
    this.#writeWithKeys(withoutKeys(id), () => {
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
    const { listModels } = await import('./probes');
    return listModels(await this.#asTyped(payload));
  }

  async testConnection(payload: ProbeConnectionPayload, timeoutMs?: number): Promise<ConnectionTestResult> {
    const { testEndpoint } = await import('./probes');
    const tested = { connectionId: payload.id, model: trimmedText(payload.model) ?? '' };
    return testEndpoint(tested, await this.#asTyped(payload), { timeoutMs });
  }

  /** An endpoint that need not be saved yet. It gets a stored key only when that is for it. */
  async #asTyped({ id, baseUrl, apiKeyOptional, ...payload }: ProbeConnectionPayload): Promise<ProbedEndpoint> {
    const endpoint = { protocol: protocolOf(payload.protocol), baseUrl, apiKeyOptional };
    const connectionId = trimmedText(id);
    const apiKey = trimmedText(payload.apiKey);
    if (apiKey || !connectionId) return { ...endpoint, apiKey: apiKey ?? '' };
    const saved = await this.resolveConnection({ connectionId });
    return { ...endpoint, apiKey: !saved.apiKey || isSameEndpoint(saved, endpoint) ? saved.apiKey : null };
  }

  #connections(): ApiConnection[] {
    const { apiConnections, providerConfigs, assistantTarget, expansionTarget } = this.settings.load();
    if (apiConnections) return apiConnections;
    const keys: Record<string, string> = {};
    const migrated: ApiConnection[] = [];
    for (const preset of PROVIDER_PRESETS) {
      const { id } = preset;
      const apiKey = trimmedText(this.vault.get(secretKeyForProvider(id)));
      if (!apiKey && !providerConfigs[id]) continue;
      const ownKey = secretKeyForApiConnection(id);
      if (apiKey && !trimmedText(this.vault.get(ownKey))) keys[ownKey] = apiKey;
      migrated.push(connectionTo(preset, providerConfigs[id]));
    }
    const connected = (target: ChannelTarget) =>
      target.kind === 'builtin-engine' && !target.connectionId && migrated.some(({ id }) => id === target.providerId)
        ? { ...target, connectionId: target.providerId }
        : target;
    this.#writeWithKeys(keys, () => {
      this.settings.update({
        apiConnections: migrated,
        assistantTarget: connected(assistantTarget),
        expansionTarget: connected(expansionTarget),
      });
    });
    return this.settings.load().apiConnections ?? migrated;
  }

  /**
   * Changes settings and keys together. When either fails, the settings are put back: an old key must never belong to
   * a new address.
   */
  #writeWithKeys(keys: Record<string, string | null>, changeSettings: () => void): void {
    const before = this.settings.load();
    try {
      changeSettings();
      this.vault.update(keys);
    } catch (error) {
      attempt(() => this.settings.save(before));
      throw error;
    }
  }
}

/** The connection that a slot with this target uses. */
const idOfConnection = ({ connectionId, providerId }: Partial<Omit<BuiltinEngineTarget, 'kind'>>) =>
  connectionId ?? providerId;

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

/** Throws when no endpoint may have this address. */
export function assertEndpoint(baseUrl: unknown): void {
  if (isValidEndpointBaseUrl(baseUrl)) return;
  throw new Error(
    '接口地址无效（远程服务须使用 HTTPS，本地服务可使用 http://127.0.0.1 或 localhost，且不可包含查询参数）。',
  );
}

/** Throws when a stored key would be sent to another endpoint from now on, or when nobody knows which it was for. */
export function assertSameEndpoint(saved: Endpoint | undefined, next: Endpoint): void {
  if (saved && isSameEndpoint(saved, next)) return;
  throw new Error('修改接口地址或协议后，请重新填写 API 密钥（或先清除旧密钥）。');
}
