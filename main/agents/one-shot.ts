import type { CliInstance } from '#shared/records/agents';
import type { ToolStep } from '#shared/records/assistant';
import type { CliProcessOptions } from '../programs';

/** One start of a tool that answers and ends. */
export interface OneShotRun extends Required<Pick<CliProcessOptions, 'cwd' | 'env' | 'signal'>> {
  command: string;
  args: readonly string[];
  prompt: string;
  onDelta(text: string): void;
  onTakenBack?(text: string): void;
  onThought?(text: string): void;
  onToolStep?(step: ToolStep): void;
}

/**
 * How long (ms) a tool may be silent. Most print nothing while their model thinks, and some models think for more than
 * ten minutes. The writer can stop a tool that is stuck.
 */
export const SILENCE_MS = 1_200_000;

export function commandOf({ id, commandPath }: CliInstance): string {
  if (!commandPath) throw new Error(`未检测到 ${id} 可执行文件`);
  return commandPath;
}

/**
 * Tells the caller of an expansion from time to time that the tool is still at work, as it may think for long. A tool
 * that is stuck is ended by the limit of its run.
 */
export async function withSignsOfLife<T>(run: Promise<T>, onChunk: (text: string) => void): Promise<T> {
  const timer = setInterval(onChunk, 10_000, '');
  return run.finally(() => clearInterval(timer));
}

/** Shows the writer that a tool tries to reach its model again, which it may do for minutes, until it is told that it has. */
export function reconnectingStep(onToolStep: OneShotRun['onToolStep']): (isLost: boolean) => void {
  let wasLost = false;
  return (isLost) => {
    const status = isLost ? 'running' : 'done';
    if (isLost !== wasLost) onToolStep?.({ id: 'reconnecting', tool: 'reconnect', label: '重新连接模型服务', status });
    wasLost = isLost;
  };
}

/** The error for what a tool said. It tells how to log in when the tool seems to miss that. */
export function failure(said: string, missingLogin: RegExp, authHint: string): Error {
  return new Error(refusedOption(said) ?? (missingLogin.test(said) ? `${said}（${authHint}）` : said));
}

/** What an old version says of an option that it doesn't know yet. Some put a page of advice behind that. */
export function refusedOption(said: string): string | undefined {
  const [line] = /^.*(unknown|unexpected) (option|argument).*$/im.exec(said) ?? [];
  return line && `${line.trim()}（此工具可能版本过旧，请更新后重试）`;
}
