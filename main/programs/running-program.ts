import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn, spawnSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { attempt } from '../attempt';
import type { Environment } from './executables';
import { resolveSpawnCommand } from './spawn-command';

/** How long (ms) a program has to end by itself before it is killed. */
const GRACE_TIME = 1200;

const OWN_GROUP = process.platform !== 'win32';

/** The programs that still run, so that none outlives the application. */
const running = new Set<RunningProgram>();
const killAll = () => {
  const children = [...running].map(({ child }) => child);
  const pids = children.flatMap((child) => (hasEnded(child) ? [] : (child.pid ?? [])));
  // It is waited for, because it would end together with the application.
  if (!OWN_GROUP && pids.length > 0) spawnSync('taskkill', treesOf(...pids), { ...UNSEEN, timeout: 3000 });
  for (const child of children) signalTree(child, 'SIGKILL', OWN_GROUP);
};

const hasEnded = ({ exitCode, signalCode }: ChildProcess) => exitCode !== null || signalCode !== null;

/** Windows ends programs without those that they have started, unless it is told so. */
const treesOf = (...pids: number[]) => [...pids.flatMap((pid) => ['/PID', String(pid)]), '/T', '/F'];
const UNSEEN = { windowsHide: true, stdio: 'ignore' } as const;

/**
 * A program that was started without a shell, with all three streams piped. Its output is text. Outside Windows it
 * leads a process group, through which the programs that it starts itself can be ended too.
 */
export class RunningProgram {
  readonly child: ChildProcessWithoutNullStreams;
  /** Whether its streams are closed. As long as they are open, programs that it started may still run. */
  isClosed = false;

  /**
   * Makes the working folder if it is missing. The environment is given to the program as it is. Throws when the
   * system refuses the arguments; a program that can't be started is reported by the event "error" of the child.
   */
  constructor(command: string, args: readonly string[], { cwd, env }: { cwd: string; env: Environment }) {
    mkdirSync(cwd, { recursive: true });
    const start = resolveSpawnCommand(command, args, env);
    this.child = spawn(start.command, start.args, {
      cwd,
      env: { ...start.env },
      stdio: 'pipe',
      windowsHide: true,
      detached: OWN_GROUP,
    });
    this.child.stdout.setEncoding('utf8');
    this.child.stderr.setEncoding('utf8');
    // It may end before it has read everything.
    this.child.stdin.on('error', () => {});
    if (running.size === 0) process.on('exit', killAll);
    running.add(this);
    // What it leaves behind could keep the streams open for ever.
    this.child.once('exit', () => setTimeout(() => this.end(), GRACE_TIME).unref());
    // This event also comes after a failed start.
    this.child.once('close', () => {
      this.isClosed = true;
      // What it started may have closed the streams before, and still be ending.
      setTimeout(() => {
        running.delete(this);
        if (running.size === 0) process.off('exit', killAll);
      }, GRACE_TIME).unref();
    });
  }

  /** Ends the program and all that it has started. Returns before they have ended. */
  end(): void {
    killChildProcessTree(this.child, () => this.isClosed, OWN_GROUP);
  }

  /** Ends it as `end` does, and waits until the program itself has ended, but no longer than `patience` (ms). */
  async close(patience: number): Promise<void> {
    const { child } = this;
    child.stdin.end();
    this.end();
    if (this.isClosed || hasEnded(child)) return;
    await new Promise<unknown>((resolve) => {
      child.once('exit', resolve).once('close', resolve);
      setTimeout(resolve, patience).unref();
    });
  }
}

/**
 * Ends a program and what it has started: at once on Windows, elsewhere by a request and, for those that ignore it,
 * by force a little later. `isExited` must mean that the streams are closed when the child leads a process group.
 */
function killChildProcessTree(child: ChildProcess, isExited: () => boolean, detachedGroup: boolean): void {
  // Windows may have given the id of a program that has ended to another one.
  if (isExited() || (!detachedGroup && hasEnded(child))) return;
  if (process.platform === 'win32' && child.pid) {
    spawn('taskkill', treesOf(child.pid), UNSEEN)
      .once('error', () => isExited() || child.kill())
      .unref();
    return;
  }
  signalTree(child, 'SIGTERM', detachedGroup);
  const force = setTimeout(() => signalTree(child, 'SIGKILL', detachedGroup), GRACE_TIME).unref();
  // Programs that closed the streams but ignored the request keep the group alive.
  child.once('close', () => (detachedGroup && isGroupAlive(child)) || clearTimeout(force));
  if (!detachedGroup) child.once('exit', () => clearTimeout(force));
}

function signalTree(child: ChildProcess, signal: NodeJS.Signals, detachedGroup: boolean): void {
  const reached = detachedGroup && child.pid && attempt(() => process.kill(-child.pid!, signal));
  // Does nothing when the child has ended.
  if (!reached) child.kill(signal);
}

const isGroupAlive = ({ pid }: ChildProcess) => Boolean(pid && attempt(() => process.kill(-pid, 0)));
