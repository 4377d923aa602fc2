import type { ToolStep } from '#shared/records/assistant';
import { streamCliProcess } from '../../programs';
import { AnswerText } from '../answer-text';
import type { CliTurnResult } from '../driver';
import { CLAUDE_AUTH_HINT } from '../logins';
import { failure, type OneShotRun, reconnectingStep, SILENCE_MS } from '../one-shot';
import { parseClaudeStreamJsonLine } from './stream-json';
import { ThoughtStream } from './thoughts';

const failed = (said: string) => failure(said, /authentication|not logged in|401|login/i, CLAUDE_AUTH_HINT);

/**
 * Runs the tool once. It may stream its answer, tell it message by message, or only at the end. The first of these
 * that comes is what counts, because the others repeat it.
 */
export async function executeClaudeStream(run: OneShotRun): Promise<CliTurnResult> {
  const { command, args, cwd, env, signal, prompt, onToolStep } = run;
  const streamed = new AnswerText(run.onDelta);
  const thoughts = new ThoughtStream(run.onThought);
  /** What has been streamed of the present message. */
  let said = '';
  const messages: string[] = [];
  const steps = new Map<string, ToolStep>();
  let resultText = '';
  const showConnection = reconnectingStep(onToolStep);

  const tell = (step: ToolStep) => {
    steps.set(step.id, step);
    onToolStep?.(step);
  };
  const onStdoutLine = (text: string) => {
    const line = parseClaudeStreamJsonLine(text);
    // This also ends the tool, which may want to go on trying.
    if (line.error !== undefined) throw failed(line.error);
    if (line.isRetry || line.messageId) showConnection(line.isRetry === true);
    thoughts.add(line);
    if (line.isMessageStart || line.isTurnBoundary) said = '';
    if (line.isRetry && said) {
      streamed.takeBack(said);
      run.onTakenBack?.(said);
      said = '';
    }
    if (line.textDelta) {
      streamed.add(line.textDelta);
      said += line.textDelta;
    }
    if (line.snapshotText) addSnapshot(messages, line.snapshotText);
    resultText = line.resultText ?? resultText;
    line.toolSteps?.forEach(tell);
    const { toolResult } = line;
    const step = toolResult && steps.get(toolResult.id);
    if (step) tell({ ...step, status: toolResult.isError ? 'error' : 'done' });
  };

  const options = { cwd, env, signal, timeoutMs: SILENCE_MS, stdinText: prompt, onStdoutLine };
  const { exitCode, stderr } = await streamCliProcess(command, args, options);
  if (exitCode !== 0) throw failed(stderr.trim() || `claude 退出码 ${exitCode}`);
  if (!streamed.text) streamed.add(messages.join('\n\n').trim() || resultText.trim());
  return { text: streamed.text.trim(), thought: thoughts.text.trim() };
}

/** A message that grows is told again from its beginning. */
function addSnapshot(messages: string[], text: string): void {
  const last = messages.at(-1);
  if (last !== undefined && text.startsWith(last)) messages[messages.length - 1] = text;
  else messages.push(text);
}
