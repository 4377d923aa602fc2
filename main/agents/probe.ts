/*
 * Finds out step by step how far a tool can be used, and puts each outcome into the same form of
 * result. A missing program ends the probe before anything is started. Then the version is asked,
 * which also proves that the program starts, and a tool with a login is asked for its models last.
 * What these two questions throw becomes a result with the status `error`.
 */
import { mergeModelOptions } from '#shared/cli-models';
import type { CliInstance, CliModelOption, CliProbeResult } from '#shared/records/agents';
import { withoutUndefined } from '#shared/values';
import { type Environment, streamCliProcess } from '../programs';
import { probeFolder } from './probe-folder';

interface CliWithLogin {
  command: string;
  /** The environment of the tool. */
  env: Environment;
  /**
   * Settled by the caller before the probe, which does not look for a login itself.
   */
  isLoggedIn: boolean;
  authHint: string;
  loggedOutMessage: string;
  /** For a tool that names no models. */
  readyMessage: string;
  /** Returns an empty list when the tool does not tell. */
  probeModels(commandPath: string): Promise<CliModelOption[]>;
}

/** Finds out whether a tool that runs once for each answer can be used. Never rejects. */
export async function probeCliWithLogin(
  { id: cliId, available, commandPath, customConfig }: CliInstance,
  cli: CliWithLogin,
  signal?: AbortSignal,
): Promise<CliProbeResult> {
  const { customModels = [], defaultModel } = customConfig ?? {};
  const result = (found: CliModelOption[], status: Omit<CliProbeResult, 'cliId' | 'models' | 'commandPath'>) => {
    const models = mergeModelOptions(found, customModels);
    // The default that the writer configured wins, then the model that the tool marks as its own,
    // then the first of the merged list.
    const defaultModelId = defaultModel ?? (found.find(({ isDefault }) => isDefault) ?? models[0])?.id;
    return withoutUndefined({ cliId, models, defaultModelId, commandPath, ...status });
  };
  if (!available || !commandPath) {
    const message = `未检测到 ${cli.command} CLI`;
    // `result` copies the path of the instance, which may be set though the tool is not available,
    // so it is overwritten last.
    return { ...result([], { status: 'not_installed', available: false, message }), commandPath: null };
  }
  const probed = { available: true, probedAt: new Date().toISOString() };
  try {
    const { version, exitCode, stderr } = await askVersion(commandPath, cli.env, 6000, signal);
    // A tool that prints a version but exits with another code than 0 still counts as working.
    if (exitCode !== 0 && !version) throw new Error(stderr || `${cli.command} --version 退出码 ${exitCode}`);
    if (!cli.isLoggedIn) {
      const { authHint, loggedOutMessage: message } = cli;
      return result([], { ...probed, status: 'auth_required', authHint, version, message });
    }
    const models = await cli.probeModels(commandPath);
    const ready = result(models, { ...probed, status: 'ready', version, message: cli.readyMessage });
    // The message is set again because the count includes the writer's own models, which are known
    // only after the merge.
    return { ...ready, message: readyMessage(ready.models, cli.readyMessage) };
  } catch (error) {
    return result([], { ...probed, status: 'error', message: (error as Error).message });
  }
}

/** Also shows whether the tool can be started at all. */
export async function askVersion(command: string, env: Environment, timeoutMs: number, signal?: AbortSignal) {
  const options = { cwd: probeFolder(), env, timeoutMs, signal };
  const { exitCode, stdout, stderr } = await streamCliProcess(command, ['--version'], options);
  // Takes the first line and at most 64 characters of it. Without output the empty string becomes
  // `undefined`, which the check of the exit code relies on.
  return { version: stdout.trim().split('\n')[0]?.trim().slice(0, 64) || undefined, exitCode, stderr: stderr.trim() };
}

export const readyMessage = ({ length }: readonly CliModelOption[], withoutModels = '已就绪') =>
  length > 0 ? `已就绪 · ${length} 个模型` : withoutModels;
