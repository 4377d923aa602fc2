import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, vi } from 'vitest';
import { isAlive } from '../processes';

/** One thing that a scripted agent does. The names are those in `scripted-agent.mjs`. */
export type Step =
  | { print: string }
  | { line: unknown }
  | { complain: string }
  | { update: object }
  | { ask: object }
  | { askLater: { ms: number } & object }
  | { tool: { name: string; arguments: object } }
  | { result: unknown }
  | { error: unknown }
  | { wait: number }
  | { exit: number }
  | { hang: true }
  | { flood: string }
  | { leaveChild: 'inherit' | 'ignore' };

/**
 * What an agent does for a first argument ("--version"), for a request of a protocol ("session/prompt"), and for any
 * other start ("run").
 */
export type Scenario = Record<string, Step[]>;

interface Call {
  args?: string[];
  cwd?: string;
  env?: Record<string, string>;
  pid?: number;
  input?: string;
  /** A tool of the book that it has used, with the text that it got. */
  tool?: string;
  result?: string;
  /** How many tools of the book it has been told of. */
  tools?: number;
  message?: { id?: unknown; method?: string; params?: unknown; result?: unknown; error?: unknown };
}

/** Installs a program that plays an agent. `script` is one of the files beside this one. */
export function installAgent(folder: string, name: string, scenario: Scenario = {}, script = 'scripted-agent.mjs') {
  const path = join(folder, name);
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    path,
    `#!${process.execPath}\nimport(${JSON.stringify(pathToFileURL(join(import.meta.dirname, script)))});`,
  );
  chmodSync(path, 0o755);
  const play = (next: Scenario) => writeFileSync(`${path}.json`, JSON.stringify(next));
  play(scenario);
  const calls = (): Call[] =>
    existsSync(`${path}.calls`)
      ? readFileSync(`${path}.calls`, 'utf8')
          .split('\n')
          .filter(Boolean)
          .map((line) => JSON.parse(line))
      : [];
  return {
    path,
    play,
    /** Everything that it was given since it was installed. */
    calls,
    /** The requests and notifications of a protocol that it got. */
    requests: () => calls().flatMap(({ message }) => (message?.method ? [[message.method, message.params]] : [])),
    /** Waits until nothing that was started runs any more. */
    hasEnded: () =>
      vi.waitFor(() => expect(calls().filter(({ pid }) => pid !== undefined && isAlive(pid))).toEqual([]), 5000),
  };
}
