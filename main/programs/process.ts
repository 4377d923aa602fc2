import { keepEnd } from '#shared/text/cut';
import { waitAwake } from '../time-limit';
import type { Environment } from './executables';
import { LineCutter } from './lines';
import { RunningProgram } from './running-program';

export interface CliProcessOptions {
  /** The working folder. It is made if it is missing. */
  cwd: string;
  /** All variables that the program gets. */
  env: Environment;
  /** What the program reads. Its input is closed after that, and at once without a text. */
  stdinText?: string;
  signal?: AbortSignal;
  /** How long (ms) the program may be silent. */
  timeoutMs?: number;
  /** How long (ms) it may run in all. */
  maxTimeoutMs?: number;
  /** Called for each line that is not blank, without the blanks around it. */
  onStdoutLine?(line: string): void;
  onStdoutChunk?(chunk: string): void;
  onStderrChunk?(chunk: string): void;
}

interface CliProcessResult {
  /** Null when a signal ended the program. */
  exitCode: number | null;
  /** The end of what it printed. All of it goes through the callbacks. */
  stdout: string;
  stderr: string;
}

export const CANCELLED = '操作已取消';

const MAX_STDOUT_CHARS = 512_000;
const MAX_STDERR_CHARS = 32_000;
/** How long (ms) a failed run waits for its program to end. */
const END_PATIENCE = 1500;
/** No answer is that long. A tool that prints without end would fill the memory. */
const MAX_OUTPUT_CHARS = 128 * 2 ** 20;

/**
 * Runs a program to its end. Any exit code is a result. It fails when the program can't be started, is silent or
 * runs for too long, or is cancelled; then everything that the program has started is ended too, and no callback is
 * called any more.
 */
export async function streamCliProcess(
  command: string,
  args: readonly string[],
  options: CliProcessOptions,
): Promise<CliProcessResult> {
  const { signal } = options;
  if (signal?.aborted) throw new Error(CANCELLED);
  const idleLimit = Math.max(1000, options.timeoutMs ?? 120_000);
  const hardLimit = Math.max(idleLimit, options.maxTimeoutMs ?? Math.max(900_000, idleLimit * 3));
  const program = new RunningProgram(command, args, options);
  const { child } = program;

  return new Promise((resolve, reject) => {
    let settled = false;
    const settle = (outcome: () => unknown) => {
      if (settled) return;
      settled = true;
      idle.end();
      hard.end();
      signal?.removeEventListener('abort', cancel);
      outcome();
    };
    // Callers delete the folder in which the program works, so it should not write there any more.
    const fail = (error: unknown) => settle(() => program.close(END_PATIENCE).then(() => reject(error)));
    const cancel = () => fail(new Error(CANCELLED));
    const idle = waitAwake(idleLimit, () => fail(new Error(`命令响应空闲超时（>${seconds(idleLimit)}s 无输出）`)));
    const hard = waitAwake(hardLimit, () => fail(new Error(`命令总执行时间超过上限（>${seconds(hardLimit)}s）`)));
    signal?.addEventListener('abort', cancel);

    const stdout = new Tail(MAX_STDOUT_CHARS);
    const stderr = new Tail(MAX_STDERR_CHARS);
    const lines = new LineCutter();
    let printed = 0;
    const passOn = (found: string[]) => {
      for (const line of found) if (!settled) options.onStdoutLine?.(line);
    };
    /** What a caller does with the output may fail. That ends the run, not the application. */
    const listen = (hear: (chunk: string) => void) => (chunk: string) => {
      if (settled) return;
      idle.refresh();
      printed += chunk.length;
      if (printed > MAX_OUTPUT_CHARS) return fail(new Error('命令输出过多，已停止运行'));
      try {
        hear(chunk);
      } catch (error) {
        fail(error);
      }
    };
    child.stdout.on(
      'data',
      listen((chunk) => {
        stdout.add(chunk);
        options.onStdoutChunk?.(chunk);
        if (options.onStdoutLine) passOn(lines.add(chunk));
      }),
    );
    child.stderr.on(
      'data',
      listen((chunk) => {
        stderr.add(chunk);
        options.onStderrChunk?.(chunk);
      }),
    );
    child.once('error', fail);
    child.once('close', (exitCode) => {
      listen(() => passOn(lines.end()))('');
      settle(() => resolve({ exitCode, stdout: stdout.text, stderr: stderr.text }));
    });
    child.stdin.end(options.stdinText);
  });
}

const seconds = (ms: number) => Math.round(ms / 1000);

/** Keeps the end of a text that grows. */
class Tail {
  #text = '';
  readonly #max: number;

  constructor(max: number) {
    this.#max = max;
  }

  get text(): string {
    return keepEnd(this.#text, this.#max);
  }

  add(piece: string): void {
    this.#text += piece;
    // It is not cut for each piece, because that copies the whole text.
    if (this.#text.length > this.#max * 2) this.#text = this.text;
  }
}
