import { existsSync } from 'node:fs';
import { mergeModelOptions } from '#shared/cli-models';
import type { CliInstance, CliModelOption, CliProbeResult } from '#shared/records/agents';
import type { CustomCliConfig } from '#shared/records/settings';
import { withoutUndefined } from '#shared/values';
import { loadedLater } from '../loaded-later';
import { type Environment, locateProgram, type NamedProgram } from '../programs';
import type { AppSettingsStore } from '../settings';
import type { CliDriver } from './driver';
import { buildExternalCliEnv } from './environment';
import { CLAUDE_AUTH_HINT, CODEX_AUTH_HINT, hasClaudeAuth, hasCodexAuth } from './logins';
import { PRESET_CLIS } from './presets';
import { askVersion } from './probe';

interface CliRegistryOptions {
  settingsStore: Pick<AppSettingsStore, 'load' | 'saveCustomCli' | 'deleteCustomCli'>;
  env?: Environment;
  platform?: NodeJS.Platform;
}

/**
 * All agent tools: the preset ones, found or not, and those that the writer added. Listing them starts no process,
 * so what is known of one is little until it is probed.
 */
export class CliRegistry {
  readonly #settings: CliRegistryOptions['settingsStore'];
  readonly #env: Environment;
  readonly #platform: NodeJS.Platform;
  /** Where each program lies; null when it was not found. */
  readonly #binaries = new Map<string, string | null>();
  readonly #probes = new Map<string, CliProbeResult>();
  readonly #versions = new Map<string, Promise<string | undefined>>();
  readonly #probing = new Set<Promise<CliProbeResult>>();
  readonly #stopping = new AbortController();
  readonly #drivers: Record<'agy' | 'codex' | 'claude' | 'acp' | 'headless', CliDriver>;

  constructor({ settingsStore, env = process.env, platform = process.platform }: CliRegistryOptions) {
    this.#settings = settingsStore;
    this.#env = env;
    this.#platform = platform;
    this.#drivers = {
      agy: loadedLater(async () => new (await import('./acp/agy-driver')).AgyCliDriver()),
      codex: loadedLater(async () => new (await import('./codex/driver')).CodexCliDriver(env)),
      claude: loadedLater(async () => new (await import('./claude/driver')).ClaudeCliDriver(env)),
      acp: loadedLater(async () => new (await import('./acp/driver')).AcpGenericDriver()),
      headless: loadedLater(async () => new (await import('./headless-driver')).HeadlessTemplateDriver()),
    };
  }

  /** Programs that were installed are noticed only with `forceRefresh`. */
  listInstances(forceRefresh = false): CliInstance[] {
    if (forceRefresh) this.#binaries.clear();
    const presets = PRESET_CLIS.map((preset): CliInstance => {
      const { id, name, description, protocol, command } = preset;
      const commandPath = this.#locate(`preset:${id}`, preset);
      const models = id === 'opencode-system' ? this.#modelsOfConnection() : undefined;
      const probe = this.#firstStatus(id, preset, commandPath, models);
      const found = { commandPath, available: commandPath !== null, supportsExpansion: true, probe };
      return { id, name, description, source: 'preset', protocol, command, ...found };
    });
    const custom = this.#settings.load().customClis.map((customConfig): CliInstance => {
      const { id, name, protocol, command } = customConfig;
      const description = customConfig.description ?? `自定义本机工具（${name}）`;
      const commandPath = this.#locate(`custom:${id}:${command}`, { command });
      const probe = this.#firstStatus(id, { command }, commandPath, customConfig);
      const found = { commandPath, available: commandPath !== null, supportsExpansion: true, customConfig, probe };
      return { id, name, description, source: 'custom', protocol, command, ...found };
    });
    return [...presets, ...custom];
  }

  getInstance(id: string, forceRefresh = false): CliInstance | null {
    const wanted = id.trim();
    if (!wanted) return null;
    return this.listInstances(forceRefresh).find((instance) => instance.id === wanted) ?? null;
  }

  getDriverForInstance(id: string): CliDriver {
    if (id === 'agy' || id === 'codex' || id === 'claude') return this.#drivers[id];
    if (PRESET_CLIS.some((preset) => preset.id === id)) return this.#drivers.acp;
    const custom = this.#settings.load().customClis.find((cli) => cli.id === id);
    return custom?.protocol === 'headless-cli' ? this.#drivers.headless : this.#drivers.acp;
  }

  /** Starts the tool to learn its state. Later listings show what it said. */
  async probeInstance(id: string, signal = this.#stopping.signal): Promise<CliProbeResult> {
    const instance = this.getInstance(id, true);
    if (!instance) {
      const message = `未知 CLI 实例: ${id}`;
      return { cliId: id, status: 'error', available: false, models: [], commandPath: null, message };
    }
    const probing = this.getDriverForInstance(instance.id).probe(instance, signal);
    this.#probing.add(probing);
    const result = await probing.finally(() => this.#probing.delete(probing));
    this.#probes.set(instance.id, result);
    return result;
  }

  /** Undefined when the tool does not tell. It is asked only once, as some take a second to answer. */
  versionOf({ commandPath }: CliInstance): Promise<string | undefined> {
    const path = commandPath ?? '';
    const version =
      this.#versions.get(path) ??
      askVersion(path, buildExternalCliEnv(this.#env), 6000, this.#stopping.signal).then(
        (answer) => answer.version,
        () => undefined,
      );
    this.#versions.set(path, version);
    return version;
  }

  /** Ends running probes, and waits until they have removed their folders. */
  async stop(): Promise<void> {
    this.#stopping.abort();
    await Promise.allSettled(this.#probing);
  }

  saveCustomCli(config: CustomCliConfig): CliInstance[] {
    this.#settings.saveCustomCli(config);
    // The settings keep the id in this form.
    this.#probes.delete(config.id.trim().toLowerCase());
    return this.listInstances(true);
  }

  deleteCustomCli(id: string): CliInstance[] {
    this.#settings.deleteCustomCli(id);
    this.#probes.delete(id.trim());
    return this.listInstances(true);
  }

  /** OpenCode is given one of the writer's connections to work with. */
  #modelsOfConnection(): Partial<CustomCliConfig> {
    const { apiConnections = [], activeProviderId } = this.#settings.load();
    const connection = apiConnections.find(({ id }) => id === activeProviderId) ?? apiConnections[0];
    return { customModels: connection?.enabledModels, defaultModel: connection?.defaultModel };
  }

  #locate(cacheKey: string, program: NamedProgram): string | null {
    const known = this.#binaries.get(cacheKey);
    // Some tools move when they are updated.
    if (known === null || (known && existsSync(known))) return known;
    const path = locateProgram(program, this.#env, this.#platform);
    this.#binaries.set(cacheKey, path);
    return path;
  }

  /** What the last probe said, as long as it was about the same program; else what can be told from outside. */
  #firstStatus(
    cliId: string,
    program: NamedProgram,
    commandPath: string | null,
    { customModels = [], defaultModel }: Partial<CustomCliConfig> = {},
  ): CliProbeResult {
    const probed = this.#probes.get(cliId);
    if (probed?.commandPath === commandPath) {
      const models = mergeModelOptions(probed.models, customModels);
      return withoutUndefined({ ...probed, models, defaultModelId: defaultModel ?? probed.defaultModelId });
    }
    const models = mergeModelOptions([], customModels);
    const defaultModelId = defaultModel ?? models[0]?.id;
    const state = commandPath ? this.#loginState(cliId, models) : this.#absence(program);
    return withoutUndefined({ cliId, available: commandPath !== null, models, defaultModelId, commandPath, ...state });
  }

  #absence({ command, envOverrideKey }: NamedProgram): Pick<CliProbeResult, 'status' | 'message'> {
    const override = envOverrideKey && this.#env[envOverrideKey]?.trim();
    const message = override
      ? `环境变量 ${envOverrideKey} 指定的路径无效或不可执行：${override}`
      : `未检测到 ${command}`;
    return { status: 'not_installed', message };
  }

  #loginState(
    cliId: string,
    models: readonly CliModelOption[],
  ): Pick<CliProbeResult, 'status' | 'message' | 'authHint'> {
    const loggedOut = { status: 'auth_required', message: '已安装但未登录' } as const;
    if (cliId === 'codex' && !hasCodexAuth(this.#env)) return { ...loggedOut, authHint: CODEX_AUTH_HINT };
    if (cliId === 'claude' && !hasClaudeAuth(this.#env, this.#platform)) {
      return { ...loggedOut, authHint: CLAUDE_AUTH_HINT };
    }
    const message = models.length > 0 ? `可用 · ${models.length} 个模型` : '已连接（可刷新可用模型）';
    return { status: 'ready', message };
  }
}
