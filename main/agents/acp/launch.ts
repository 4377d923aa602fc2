import { win32 } from 'node:path';
import type { CliInstance } from '#shared/records/agents';
import { buildExternalCliEnv } from '../environment';

/** How an agent is started. */
export interface AcpLaunchSpec {
  command: string;
  args: string[];
  env: Record<string, string>;
}

/** `opencodeEnvVars` lead OpenCode to a configuration of ours, so the writer's own variables for it must not remain. */
export function buildAcpLaunchSpec(instance: CliInstance, opencodeEnvVars?: Record<string, string>): AcpLaunchSpec {
  const { id, name, command, commandPath, customConfig } = instance;
  if (!commandPath) throw new Error(`未检测到 ${name} 可执行文件（${command}）`);
  const isOpencode = id === 'opencode-system';
  const env = buildExternalCliEnv(process.env, customConfig?.envVars, isOpencode ? ['OPENCODE_'] : []);
  return {
    command: commandPath,
    args: resolveAcpLaunchArgs(instance),
    env: { ...env, ...(isOpencode && opencodeEnvVars) },
  };
}

function resolveAcpLaunchArgs({ id, customConfig }: CliInstance): string[] {
  if (customConfig) return customConfig.args;
  if (id === 'opencode-system') return ['acp'];
  return id === 'agy' ? ['acp', '--sandbox', '--include-default-customizations=false'] : ['--acp'];
}

/** Tells the writer how to log in to the tool. */
export function resolveAcpAuthHint({ id, commandPath }: CliInstance, fallbackHint: string): string {
  if (id === 'codebuddy') return '请在终端运行 codebuddy 完成登录后重试';
  if (id !== 'qoder') return fallbackHint;
  // Takes both kinds of slashes for separators.
  const program = win32.basename(commandPath ?? '').toLowerCase();
  const [, command = 'qodercli'] = /^(qoder|qoderclicn)(\.(exe|cmd|bat))?$/.exec(program) ?? [];
  const prefix = command === 'qoderclicn' ? 'QODERCN' : 'QODER';
  return `请在终端运行 ${command} 登录或配置 ${prefix}_PERSONAL_ACCESS_TOKEN 后重试`;
}
