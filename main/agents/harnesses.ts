import { resolve } from 'node:path';
import type { HarnessInfo, HarnessOverview } from '#shared/records/agents';
import type { HarnessId } from '#shared/records/settings';
import { type Environment, locateProgram } from '../programs';
import { type IsolatedOpencode, type IsolatedOpencodeInput, isolateOpencode } from './isolated-opencode';
import { PRESET_CLIS, type PresetCli } from './presets';

const BUILTIN_ENGINE: HarnessInfo = {
  id: 'builtin-engine',
  name: '内置写作引擎',
  available: true,
  commandPath: null,
  source: 'builtin-engine',
  description: '内置纯本地写作引擎，支持流式对话与作品辅助工具。',
  supportsAcp: false,
};

/** This list is shown in an order of its own. */
const LISTED: readonly (readonly [id: PresetCli['id'], description: string])[] = [
  ['opencode-system', '连接本机已安装的 OpenCode。'],
  ['gemini', '连接本机已登录的 Gemini 服务。'],
  ['claude', '连接本机已登录的 Claude 服务。'],
  ['codex', '连接本机已登录的 OpenAI Codex。'],
  ['agy', '连接本机已登录的 Antigravity 服务。'],
  ['codebuddy', '连接本机已登录的腾讯云 CodeBuddy CLI'],
  ['qoder', '连接本机已登录的 Qoder CLI'],
];

/** Knows which engines the assistant could use here, and keeps OpenCode away from the writer's own set-up of it. */
export class HarnessRegistry {
  readonly #userDataDir: string;
  readonly #env: Environment;
  readonly #platform: NodeJS.Platform;
  #cachedDetections: HarnessInfo[] | null = null;

  constructor(userDataDir: string, env: Environment = process.env, platform: NodeJS.Platform = process.platform) {
    this.#userDataDir = resolve(userDataDir);
    this.#env = env;
    this.#platform = platform;
  }

  /** Tools that were installed since the last detection are found only with `forceRefresh`. */
  detectAll(forceRefresh = false): HarnessInfo[] {
    if (!this.#cachedDetections || forceRefresh) {
      this.#cachedDetections = [BUILTIN_ENGINE, ...LISTED.map((listed) => this.#detect(...listed))];
    }
    return this.#cachedDetections;
  }

  getActiveConfig(selectedHarness: HarnessId): HarnessOverview {
    const harnesses = this.detectAll();
    return { selectedHarness, resolvedHarness: resolveHarness(selectedHarness, harnesses), harnesses };
  }

  /**
   * Writes a whole OpenCode home in which every tool is denied that the assistant does not offer. Returns the
   * variables that lead OpenCode there.
   */
  writeIsolatedOpencodeConfig(input: IsolatedOpencodeInput): IsolatedOpencode {
    return isolateOpencode(this.#userDataDir, input);
  }

  #detect(id: PresetCli['id'], description: string): HarnessInfo {
    const preset = PRESET_CLIS.find((cli) => cli.id === id)!;
    const commandPath = locateProgram(preset, this.#env, this.#platform);
    const { name } = preset;
    return { id, name, available: commandPath !== null, commandPath, source: 'system', description, supportsAcp: true };
  }
}

/** The engine that is used for a choice: the built-in one when the chosen tool is not there. */
function resolveHarness(selected: HarnessId, harnesses: readonly HarnessInfo[]): HarnessInfo['id'] {
  return harnesses.find(({ id, available }) => id === selected && available)?.id ?? 'builtin-engine';
}
