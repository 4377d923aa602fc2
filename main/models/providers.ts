/*
 * Reads, saves and tests the profiles of the preset vendors. A profile is put together on demand
 * from the preset, the differences stored under providerConfigs, and the key in the vault, which
 * is why the public methods unlock the vault first. A save and a settings patch both pass
 * #assertKeyStays before the new configuration is stored, and a test withholds the stored key when
 * the address differs, so that a key entered for one address is not silently carried to another.
 */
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
import { type ApiConnectionManager, assertEndpoint, assertSameEndpoint } from './connections';
import { secretKeyForProvider, shownOfKey } from './keys';
import { connectionTo, findPreset, PROVIDER_PRESETS, type ProviderPreset } from './presets';
import type { SecretVault } from './vault';

/**
 * The older way to name a model, by its vendor. A profile is a connection to the vendor, of which only the key and what
 * differs from the preset are stored. Saving one also changes the connection with its id, which is what is asked.
 */
export class ProviderManager {
  constructor(
    private readonly vault: SecretVault,
    private readonly settings: AppSettingsStore,
    private readonly connections: ApiConnectionManager,
  ) {}

  async listProfiles(): Promise<ProviderProfile[]> {
    await this.vault.unlock();
    return PROVIDER_PRESETS.map((preset) => {
      const { baseUrl, defaultModel: model, apiKeyOptional = false, apiKey } = this.#profile(preset);
      // The preset is spread first so that the stored address and model win over it. The key goes
      // in only as what shownOfKey makes of it.
      return { ...preset, apiKeyOptional, baseUrl, model, ...shownOfKey(apiKey) };
    });
  }

  async saveProfile({ providerId: id, ...payload }: SaveProviderPayload): Promise<ProviderProfile[]> {
    await this.vault.unlock({ toChange: true });
    // Has to come before the settings are loaded below: until the migration has run there may be
    // no apiConnections in which to find the existing one.
    await this.connections.ensureMigrated();
    if (!isProviderId(id)) throw new Error(`未知的模型平台：${id}`);
    const preset = findPreset(id);
    const { providerConfigs, apiConnections } = this.settings.load();
    const profile = connectionTo(preset, { ...providerConfigs[id], ...withoutUndefined(payload) });
    assertEndpoint(profile.baseUrl);
    const apiKey = trimmedText(payload.apiKey);
    // The stored key stays in use only when no new one is typed and it is not being cleared, so
    // only then must the new address suit it.
    if (!payload.clearApiKey && !apiKey) this.#assertKeyStays(preset, profile);

    const existing = apiConnections?.find((connection) => connection.id === id);
    // The connection may have been moved to a server of the user's own, and stays there. But a new key is for the
    // profile's address.
    const { protocol, baseUrl } = (payload.baseUrl === undefined && !apiKey && existing) || profile;
    // Models enabled on the connection but not in the profile are kept, after the profile's own.
    const enabledModels = [...profile.enabledModels, ...(existing?.enabledModels ?? [])];
    const applyTo = payload.applyTo ?? (payload.setActive ? 'both' : 'none');
    // Later entries win: the address chosen above replaces the one in the profile. The
    // providerConfigs entry still records the profile's own address, so the two can differ when
    // the connection has been moved.
    this.connections.store(
      { ...payload, ...profile, protocol, baseUrl, enabledModels, applyTo },
      {
        settings: {
          providerConfigs: { [id]: changesOf(profile, preset) },
          ...(payload.setActive && { activeProviderId: id }),
        },
        keys: apiKey ? { [secretKeyForProvider(id)]: apiKey } : {},
        target: { kind: 'builtin-engine', providerId: id, modelId: profile.defaultModel },
      },
    );
    return this.listProfiles();
  }

  /** For patches with provider configurations. Throws when one would take a stored key to another address. */
  async updateSettings(patch: AppSettingsPatch): Promise<AppSettings> {
    await this.vault.unlock();
    const { providerConfigs } = this.settings.load();
    const next = sanitizeProviderConfigs({ ...providerConfigs, ...patch.providerConfigs });
    // Every preset is checked before the update, so one refused address leaves the whole patch
    // unsaved.
    for (const preset of PROVIDER_PRESETS) this.#assertKeyStays(preset, connectionTo(preset, next[preset.id]));
    return this.settings.update(patch);
  }

  async testConnection(payload: TestProviderPayload): Promise<ConnectionTestResult> {
    await this.vault.unlock();
    const { testEndpoint } = await import('./probes');
    const preset = findPreset(payload.providerId);
    const profile = this.#profile(preset);
    const withoutSlashes = (address: string) => address.replace(/\/+$/, '');
    const baseUrl = withoutSlashes(trimmedText(payload.baseUrl) ?? profile.baseUrl);
    // Null says that a key exists but belongs to another address, and an empty string that there
    // is none; testEndpoint answers them differently. With a stored address ending in "/v1", a
    // typed "/v1/" still counts as the same and "/v2" gives null. A key typed in the payload goes
    // before both.
    const storedKey = profile.apiKey && baseUrl !== withoutSlashes(profile.baseUrl) ? null : profile.apiKey;
    return testEndpoint(
      { providerId: preset.id, model: trimmedText(payload.model) ?? profile.defaultModel },
      { ...profile, baseUrl, apiKey: trimmedText(payload.apiKey) ?? storedKey },
      {
        messages: {
          keyIsForAnother: '修改接口地址后，请重新填写 API 密钥再测试连接。',
          invalidAddress: 'Base URL 无效（远程服务须使用 HTTPS，本地服务可使用 http://127.0.0.1 或 localhost）。',
          noKey: `请先填写 ${preset.name} 的 API Key。`,
          refused: '鉴权失败（401/403），请检查 API Key 是否有效。',
          // An empty refusal adds nothing, not even the colon.
          failed: (status, refusal) => `请求失败（HTTP ${status}）${refusal && `: ${refusal.slice(0, 180)}`}`,
          noContent: 'Anthropic 响应结构异常，请检查地址与模型名。',
          noChoices: '接口未返回 choices，请检查 Base URL 与模型名称。',
        },
      },
    );
  }

  #assertKeyStays(preset: ProviderPreset, next: ApiConnection): void {
    const profile = this.#profile(preset);
    if (profile.apiKey && next.baseUrl !== profile.baseUrl) assertSameEndpoint(profile, next);
  }

  #profile(preset: ProviderPreset) {
    const apiKey = trimmedText(this.vault.get(secretKeyForProvider(preset.id))) ?? '';
    return { ...connectionTo(preset, this.settings.load().providerConfigs[preset.id]), apiKey };
  }
}

/** What is stored of a profile. */
const changesOf = ({ baseUrl, defaultModel: model }: ApiConnection, preset: ProviderPreset): ProviderConfig => ({
  baseUrl: baseUrl === preset.defaultBaseUrl ? undefined : baseUrl,
  model: model === preset.defaultModel ? undefined : model,
});
