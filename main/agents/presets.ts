import type { CliProtocol, HarnessId } from '#shared/records/settings';

export interface PresetCli {
  id: Exclude<HarnessId, 'auto' | 'builtin-engine'>;
  name: string;
  command: string;
  /** Other names of the same program, tried in this order. */
  fallbackCommands?: readonly string[];
  /** The environment variable that names the program instead of the command. */
  envOverrideKey?: string;
  protocol: CliProtocol;
  description: string;
}

/** The agent tools that the application knows, in the order in which they are listed. */
export const PRESET_CLIS: readonly PresetCli[] = [
  {
    id: 'agy',
    name: 'Antigravity',
    command: 'agy',
    envOverrideKey: 'QUILVANE_AGY_BIN',
    protocol: 'acp-stdio',
    description: '连接本机已登录的 Antigravity 服务',
  },
  {
    id: 'codex',
    name: 'Codex',
    command: 'codex',
    protocol: 'headless-cli',
    description: '连接本机已登录的 OpenAI Codex',
  },
  {
    id: 'claude',
    name: 'Claude Code',
    command: 'claude',
    protocol: 'headless-cli',
    description: '连接本机已登录的 Claude 服务',
  },
  {
    id: 'gemini',
    name: 'Gemini',
    command: 'gemini',
    protocol: 'acp-stdio',
    description: '连接本机已登录的 Gemini 服务',
  },
  {
    id: 'opencode-system',
    name: 'OpenCode',
    command: 'opencode',
    protocol: 'acp-stdio',
    description: '连接本机已安装的 OpenCode',
  },
  {
    id: 'codebuddy',
    name: 'CodeBuddy',
    command: 'codebuddy',
    envOverrideKey: 'QUILVANE_CODEBUDDY_BIN',
    protocol: 'acp-stdio',
    description: '连接本机已登录的腾讯云 CodeBuddy CLI',
  },
  {
    id: 'qoder',
    name: 'Qoder',
    command: 'qodercli',
    fallbackCommands: ['qoderclicn', 'qoder'],
    envOverrideKey: 'QUILVANE_QODER_BIN',
    protocol: 'acp-stdio',
    description: '连接本机已登录的 Qoder CLI',
  },
];
