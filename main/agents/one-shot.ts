import type { CliInstance } from '#shared/records/agents';
import type { ToolStep } from '#shared/records/assistant';
import type { CliProcessOptions } from '../programs';

/** One start of a tool that answers and ends. */
export interface OneShotRun extends Required<Pick<CliProcessOptions, 'cwd' | 'env' | 'signal' | 'timeoutMs'>> {
  command: string;
  args: readonly string[];
  prompt: string;
  onDelta(text: string): void;
  onThought?(text: string): void;
  onToolStep?(step: ToolStep): void;
}

export function commandOf({ id, commandPath }: CliInstance): string {
  if (!commandPath) throw new Error(`未检测到 ${id} 可执行文件`);
  return commandPath;
}

/** The error for what a tool said. It tells how to log in when the tool seems to miss that. */
export function failure(said: string, missingLogin: RegExp, authHint: string): Error {
  return new Error(missingLogin.test(said) ? `${said}（${authHint}）` : said);
}
