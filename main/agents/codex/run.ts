import type { ToolStep } from '#shared/records/assistant';
import { AnswerText } from '../answer-text';
import type { CliTurnResult } from '../driver';
import { CODEX_AUTH_HINT } from '../logins';
import { type CliProcessOptions, streamCliProcess } from '../process';
import { parseCodexJsonlLine } from './json-lines';

export interface CodexRun extends Required<Pick<CliProcessOptions, 'cwd' | 'env' | 'signal' | 'timeoutMs'>> {
  command: string;
  args: readonly string[];
  prompt: string;
  onDelta(text: string): void;
  onThought?(text: string): void;
  onToolStep?(step: ToolStep): void;
}

/** Runs the tool once. Each message may come in pieces or, growing, as a whole again and again. */
export async function executeCodexJsonl(run: CodexRun): Promise<CliTurnResult> {
  const { command, args, cwd, env, signal, timeoutMs, prompt } = run;
  const answer = new AnswerText(run.onDelta);
  const thought = new AnswerText(run.onThought);
  const emittedByItemId = new Map<string, string>();
  let fatalError: string | undefined;
  let transientError: string | undefined;

  const onStdoutLine = (text: string) => {
    const line = parseCodexJsonlLine(text);
    const { itemId = '', textDelta, snapshotText, thoughtDelta, toolStep } = line;
    fatalError = line.error ?? fatalError;
    transientError = line.transientError ?? transientError;
    if (thoughtDelta) thought.add(thoughtDelta);
    const emitted = emittedByItemId.get(itemId) ?? '';
    if (textDelta) {
      if (itemId) emittedByItemId.set(itemId, emitted + textDelta);
      answer.add(textDelta);
    } else if (snapshotText && snapshotText !== emitted) {
      emittedByItemId.set(itemId, snapshotText);
      answer.add(snapshotText.startsWith(emitted) ? snapshotText.slice(emitted.length) : snapshotText);
    }
    if (toolStep) run.onToolStep?.(toolStep);
  };

  const options = { cwd, env, signal, timeoutMs, stdinText: prompt, onStdoutLine };
  const { exitCode, stderr } = await streamCliProcess(command, args, options);
  if (fatalError !== undefined) throw explained(fatalError);
  if (exitCode !== 0) throw explained(stderr.trim() || (transientError ?? `codex 退出码 ${exitCode}`));
  if (!answer.text.trim() && transientError !== undefined) throw new Error(transientError);
  return { text: answer.text.trim(), thought: thought.text.trim() };
}

function explained(message: string): Error {
  const missesLogin = /unauthorized|authentication|401|login/i.test(message);
  return new Error(missesLogin ? `${message}（${CODEX_AUTH_HINT}）` : message);
}
