import { isProviderId } from '#shared/model-channels';
import type {
  ConnectionTestResult,
  ProviderProfile,
  SaveProviderPayload,
  TestProviderPayload,
} from '#shared/records/models';
import type { ApiConnection, AppSettings, AppSettingsPatch, ProviderConfig } from '#shared/records/settings';
import { trimmedText, withoutUndefined } from '#shared/values';
import { type AppSettingsStore, sanitizeProviderConfigs } from '../settings';
import {
  applyTarget,
  assertSameEndpoint,
  checkedBaseUrl,
  modelsWith,
  replaceConnection,
  writeWithKeys,
} from './connections';
import { maskApiKey, secretKeyForApiConnection, secretKeyForProvider } from './keys';
import { findPreset, mapLegacyPresetProtocol, PROVIDER_PRESETS, type ProviderPreset } from './presets';
import type { SecretVault } from './vault';

/**
 * The built-in providers with what the user has changed of them. They are the older way to reach a model: once the
 * user has connections, a saved profile also changes the connection with its id.
 */
export class ProviderManager {
  constructor(
    private readonly vault: SecretVault,
    private readonly settings: AppSettingsStore,
  ) {}

  async listProfiles(): Promise<ProviderProfile[]> {
    await this.vault.unlock();
    return PROVIDER_PRESETS.map((preset) => {
      const { apiKey, baseUrl, model } = this.#profile(preset);
      const { apiKeyOptional = false } = preset;
      return { ...preset, apiKeyOptional, baseUrl, model, hasApiKey: apiKey !== '', maskedApiKey: maskApiKey(apiKey) };
    });
  }

  async saveProfile(payload: SaveProviderPayload): Promise<ProviderProfile[]> {
    await this.vault.unlock({ toChange: true });
    if (!isProviderId(payload.providerId)) throw new Error(`未知的模型平台：${payload.providerId}`);
    const preset = findPreset(payload.providerId);
    const { id, defaultBaseUrl, defaultModel } = preset;
    const { apiConnections } = this.settings.load();
    const current = this.#profile(preset);
    const baseUrl =
      payload.baseUrl === undefined ? current.baseUrl : checkedBaseUrl(trimmedText(payload.baseUrl) ?? defaultBaseUrl);
    const model = payload.model === undefined ? current.model : (trimmedText(payload.model) ?? defaultModel);
    const apiKey = trimmedText(payload.apiKey);
    const keepsKey = !payload.clearApiKey && !apiKey;
    if (keepsKey) this.#assertKeyStays(preset, baseUrl);

    const existing = apiConnections?.find((connection) => connection.id === id);
    // The connection may have been moved to a server of the user's own, and stays there. But a new key is for the
    // profile's address.
    const staysWhere = payload.baseUrl === undefined && !apiKey ? existing : undefined;
    const connection: ApiConnection = {
      id,
      name: preset.name,
      protocol: staysWhere?.protocol ?? mapLegacyPresetProtocol(id),
      baseUrl: staysWhere?.baseUrl ?? baseUrl,
      enabledModels: modelsWith(model, [model, ...(existing?.enabledModels ?? [])]),
      defaultModel: model,
      ...(preset.apiKeyOptional && { apiKeyOptional: true }),
    };
    if (keepsKey && this.vault.has(secretKeyForApiConnection(id))) {
      assertSameEndpoint(existing, connection.protocol, connection.baseUrl);
    }

    const key = payload.clearApiKey ? null : apiKey;
    const keys = key === undefined ? {} : { [secretKeyForProvider(id)]: key };
    if (key !== undefined && apiConnections) keys[secretKeyForApiConnection(id)] = key;
    const config: ProviderConfig = withoutUndefined({
      baseUrl: baseUrl === defaultBaseUrl ? undefined : baseUrl,
      model: model === defaultModel ? undefined : model,
    });
    writeWithKeys(this.settings, this.vault, keys, () => {
      this.settings.update({
        providerConfigs: { [id]: config },
        ...(payload.setActive && { activeProviderId: id }),
        ...(apiConnections && { apiConnections: replaceConnection(apiConnections, connection) }),
      });
      const applyTo = payload.applyTo ?? (payload.setActive ? 'both' : 'none');
      applyTarget(this.settings, applyTo, { kind: 'builtin-engine', providerId: id, modelId: model });
    });
    return this.listProfiles();
  }

  /** For patches with provider configurations. Throws when one would take a stored key to another address. */
  async updateSettings(patch: AppSettingsPatch): Promise<AppSettings> {
    await this.vault.unlock();
    const { providerConfigs } = this.settings.load();
    const next = sanitizeProviderConfigs({ ...providerConfigs, ...patch.providerConfigs });
    for (const preset of PROVIDER_PRESETS) {
      this.#assertKeyStays(preset, next[preset.id]?.baseUrl ?? preset.defaultBaseUrl);
    }
    return this.settings.update(patch);
  }

  async testConnection(payload: TestProviderPayload): Promise<ConnectionTestResult> {
    await this.vault.unlock();
    const { testProfile } = await import('./probes');
    const preset = findPreset(payload.providerId);
    return testProfile(preset, this.#profile(preset), payload);
  }

  #assertKeyStays(preset: ProviderPreset, nextBaseUrl: string): void {
    const { protocol } = preset;
    const { baseUrl, apiKey } = this.#profile(preset);
    if (apiKey && nextBaseUrl !== baseUrl) assertSameEndpoint({ protocol, baseUrl }, protocol, nextBaseUrl);
  }

  #profile({ id, defaultBaseUrl, defaultModel }: ProviderPreset) {
    const { baseUrl = defaultBaseUrl, model = defaultModel } = this.settings.load().providerConfigs[id] ?? {};
    return { baseUrl, model, apiKey: trimmedText(this.vault.get(secretKeyForProvider(id))) ?? '' };
  }
}
