/*
 * Runs Codex for one answer and puts its text and thoughts together from the lines it prints,
 * passing new parts on as they come. What each item has said so far is kept by its id, so that a
 * growing text adds only what is new. Errors are merely noted while lines come in, and judged
 * after the process has ended.
 */
import { streamCliProcess } from '../../programs';
import { AnswerText } from '../answer-text';
import type { CliTurnResult } from '../driver';
import { CODEX_AUTH_HINT } from '../logins';
import { failure, type OneShotRun, reconnectingStep, SILENCE_MS } from '../one-shot';
import { parseCodexJsonlLine } from './json-lines';

const failed = (said: string) => failure(said, /unauthorized|authentication|401|login/i, CODEX_AUTH_HINT);

/** Runs the tool once. Each message may come in pieces or, growing, as a whole again and again. */
export async function executeCodexJsonl(run: OneShotRun): Promise<CliTurnResult> {
  const { command, args, cwd, env, signal, prompt } = run;
  const answer = new AnswerText(run.onDelta);
  const thought = new AnswerText(run.onThought);
  const emittedByItemId = new Map<string, string>();
  let fatalError: string | undefined;
  let transientError: string | undefined;
  const showConnection = reconnectingStep(run.onToolStep);

  const onStdoutLine = (text: string) => {
    const line = parseCodexJsonlLine(text);
    const { itemId = '', textDelta, snapshotText, thoughtDelta, toolStep } = line;
    fatalError = line.error ?? fatalError;
    transientError = line.transientError ?? transientError;
    // A line about an item shows that the connection works again. Lines with neither leave the
    // display as it is.
    if (line.transientError || itemId) showConnection(line.transientError !== undefined);
    if (thoughtDelta) thought.add(thoughtDelta);
    const emitted = emittedByItemId.get(itemId) ?? '';
    if (itemId && !emitted && answer.text && (textDelta || snapshotText)) answer.add('\n\n');
    if (textDelta) {
      if (itemId) emittedByItemId.set(itemId, emitted + textDelta);
      answer.add(textDelta);
    } else if (snapshotText && snapshotText !== emitted) {
      emittedByItemId.set(itemId, snapshotText);
      // With `Hel` already passed on, the whole text `Hello` adds `lo`. A text that does not
      // continue the earlier one is added in full.
      answer.add(snapshotText.startsWith(emitted) ? snapshotText.slice(emitted.length) : snapshotText);
    }
    if (toolStep) run.onToolStep?.(toolStep);
  };

  const options = { cwd, env, signal, timeoutMs: SILENCE_MS, stdinText: prompt, onStdoutLine };
  const { exitCode, stderr } = await streamCliProcess(command, args, options);
  // A reported error counts even when the exit code is 0.
  if (fatalError !== undefined) throw failed(fatalError);
  if (exitCode !== 0) throw failed(stderr.trim() || (transientError ?? `codex 退出码 ${exitCode}`));
  // A run that ends with code 0 but no answer still fails if a retry was reported. With an answer,
  // the retry no longer matters.
  if (!answer.text.trim() && transientError !== undefined) throw new Error(transientError);
  return { text: answer.text.trim(), thought: thought.text.trim() };
}
