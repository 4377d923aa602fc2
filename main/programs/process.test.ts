/*
 * Runs real Node.js child processes through `streamCliProcess` and checks what comes back: decoded
 * lines, the kept tails, exit codes and error messages. Scripts are passed as text to `node -e`,
 * so backslashes meant for the child are doubled. The failure cases start a family of processes
 * that resists ending, which leaves its ids in a file of the working folder so that the test can
 * see whether they are gone.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { isAlive } from '../../tests/processes';
import { temporaryFolder } from '../../tests/temporary-folder';
import { type CliProcessOptions, streamCliProcess } from './process';

/** Runs a script of Node.js in an empty folder. */
const run = (script: string, options: Partial<CliProcessOptions> = {}) =>
  streamCliProcess(process.execPath, ['-e', script], { cwd: temporaryFolder(), env: process.env, ...options });

test('passes on what the program prints and returns its end', async () => {
  const lines: string[] = [];
  const cwd = join(temporaryFolder(), 'made', 'for it');
  const result = await run(
    `let read = '';
     process.stdin.on('data', (piece) => (read += piece)).on('end', () => {
       const text = Buffer.from(read + '\\n\\n  second line \\nlast');
       // Cuts the first character in half.
       process.stdout.write(text.subarray(0, 1));
       setTimeout(() => process.stdout.write(text.subarray(1)), 50);
       console.error(process.cwd());
       process.exitCode = 3;
     });`,
    { cwd, stdinText: '章节', onStdoutLine: (line) => lines.push(line) },
  );
  // The blank line is dropped and blanks are trimmed here, while `stdout` below keeps both. "last"
  // has no line feed, so it arrives only when the streams close.
  expect(lines).toEqual(['章节', 'second line', 'last']);
  expect(result).toEqual({ exitCode: 3, stdout: '章节\n\n  second line \nlast', stderr: `${cwd}\n` });
});

test('keeps only the end of a long output', async () => {
  let heard = 0;
  // The kill waits for the callback of an empty write, which runs after the earlier output is
  // flushed; otherwise the end could be lost.
  const { stdout, stderr, exitCode } = await run(
    `process.stdout.write('a'.repeat(2_000_000) + 'end');
     process.stderr.write('b'.repeat(100_000) + 'end');
     process.stdout.write('', () => process.kill(process.pid, 'SIGKILL'));`,
    { onStdoutChunk: (chunk) => (heard += chunk.length) },
  );
  expect(heard).toBe(2_000_003);
  expect([stdout.length, stdout.endsWith('aend')]).toEqual([512_000, true]);
  expect([stderr.length, stderr.endsWith('bend')]).toEqual([32_000, true]);
  expect(exitCode).toBeNull();
});

/** The child holds the streams open and ignores requests to end, and so does the child's child, without the streams. */
const stubborn = (then = '') => `process.on('SIGTERM', () => {}); setTimeout(() => {}, 20_000); ${then}`;
const starting = (script: string, stdio: string) =>
  stubborn(
    `require('child_process').spawn(process.execPath, ['-e', ${JSON.stringify(script)}], { stdio: '${stdio}' });`,
  );
/**
 * Three generations: the innermost writes its own id and its parent's, so `pids` names the two
 * that the runner did not start itself.
 */
const FAMILY = starting(
  starting(stubborn(`require('fs').writeFileSync('pids', process.pid + ' ' + process.ppid)`), 'ignore'),
  'inherit',
);

const stop = new AbortController();

/**
 * The limit of 1 ms is raised to the idle limit, hence 3 s in the second message; printing every
 * 20 ms keeps the idle limit from firing first.
 */
const MISBEHAVING: [script: string, options: Partial<CliProcessOptions>, message: string][] = [
  ['', { timeoutMs: 3000 }, '命令响应空闲超时（>3s 无输出）'],
  ['setInterval(() => console.log(1), 20);', { timeoutMs: 3000, maxTimeoutMs: 1 }, '命令总执行时间超过上限（>3s）'],
  ['console.log("stop");', { signal: stop.signal, onStdoutChunk: () => stop.abort() }, '操作已取消'],
  [
    '(function more(error) { if (!error) process.stdout.write("x".repeat(1e6), more); })();',
    { onStdoutLine() {} },
    '命令输出过多，已停止运行',
  ],
  ['console.log("hello");', { onStdoutChunk: () => expect.fail('refused') }, 'refused'],
];

test('ends a program that fails, and everything that it has started', async () => {
  await Promise.all(
    MISBEHAVING.map(async ([script, options, message]) => {
      const cwd = temporaryFolder();
      // Misbehaves only once `pids` exists, so the whole family is running when the failure comes.
      const afterwards = `const wait = setInterval(() => {
        if (!require('fs').existsSync('pids')) return;
        clearInterval(wait);
        ${script}
      }, 5);`;
      await expect(run(FAMILY + afterwards, { ...options, cwd })).rejects.toThrow(message);
      const pids = readFileSync(join(cwd, 'pids'), 'utf8').split(' ').map(Number);
      // A failed run waits only a limited time for the end, so this polls. Five seconds stay well
      // below the 20 after which the processes would end by themselves.
      await vi.waitFor(() => expect(pids.filter(isAlive)).toEqual([]), 5000);
    }),
  );
});

test('reports a program that cannot be started', async () => {
  const options = { cwd: temporaryFolder(), env: process.env };
  await expect(streamCliProcess('/nowhere/tool', [], options)).rejects.toThrow('ENOENT');
  await expect(streamCliProcess(process.execPath, ['a\0b'], options)).rejects.toThrow('null bytes');
  // Each character takes 3 bytes in UTF-8, so this makes 150,000 bytes, above the 131,072 that
  // Linux allows for one argument.
  await expect(streamCliProcess(process.execPath, ['字'.repeat(50_000)], options)).rejects.toThrow('E2BIG');
  const cwd = join(options.cwd, 'not made');
  await expect(run('', { cwd, signal: AbortSignal.abort() })).rejects.toThrow('操作已取消');
  expect(existsSync(cwd)).toBe(false);
});
