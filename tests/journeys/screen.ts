import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Locator, Page } from 'playwright-core';
import { lastingFolder } from '../temporary-folder';

const run = promisify(execFile);

interface Point {
  x: number;
  y: number;
}

/**
 * A display that nobody sees, with a window manager that draws frames and gives windows their places. Here a journey
 * finds out what the page alone does not know: what the browser puts over it, and what real keys and the real pointer do.
 */
export class Screen {
  private constructor(
    /** Such as ":1". Programs that get it as DISPLAY show their windows here. */
    readonly display: string,
    private readonly processes: readonly ChildProcess[],
  ) {}

  /** False on a developer's machine without the tools; `npm test` installs them where it can. */
  static readonly isInstalled =
    Boolean(process.env.CI) ||
    ['Xvfb', 'openbox', 'xdotool', 'compare'].every((tool) => existsSync(join('/usr/bin', tool)));

  /** What the screen shows is also kept in a file of the folder `frames`, when there is one. */
  static async open(width = 1440, height = 960, frames?: string): Promise<Screen> {
    const size = ['-screen', '0', `${width}x${height}x24`, ...(frames ? ['-fbdir', frames] : [])];
    // The server takes a free display and writes its number to descriptor 3.
    const server = spawn('Xvfb', ['-displayfd', '3', ...size, '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    const [number] = await once(server.stdio[3]!, 'data');
    const display = `:${String(number).trim()}`;
    const manager = spawn('openbox', { stdio: 'ignore', env: { ...process.env, DISPLAY: display } });
    const screen = new Screen(display, [manager, server]);
    // Until the manager runs, nobody knows of desktops.
    while (!(await screen.#run('xdotool', 'get_num_desktops').catch(() => null))) {
      if (manager.exitCode !== null) {
        // Another server had this number and, as it ended, removed the socket of the new one.
        screen.close();
        return Screen.open(width, height, frames);
      }
      await setTimeout(50);
    }
    return screen;
  }

  close(): void {
    for (const process of this.processes) process.kill();
  }

  /** Presses keys, such as "ctrl+0". They go to the window in front. */
  press(...keys: string[]): Promise<unknown> {
    return this.#run('xdotool', 'key', '--delay', '30', ...keys);
  }

  /** Where the middle of an element is on the screen. */
  async find(element: Locator): Promise<Point> {
    const box = (await element.boundingBox())!;
    const [left, top] = await element.page().evaluate(() => [screenX, screenY] as const);
    return { x: Math.round(left + box.x + box.width / 2), y: Math.round(top + box.y + box.height / 2) };
  }

  /** Moves the pointer there and presses a button: 3 is the right one, 4 and 5 turn the wheel. */
  click({ x, y }: Point, button = 1, times = 1): Promise<unknown> {
    const press = ['click', '--repeat', `${times}`, '--delay', '60', `${button}`];
    return this.#run('xdotool', 'mousemove', `${x}`, `${y}`, ...press);
  }

  /** Brings the window with this title to the front, as the system's list of windows would. */
  async turnTo(title: string): Promise<void> {
    const turn = this.#run('timeout', '2', 'xdotool', 'search', '--name', `^${title}$`, 'windowactivate', '--sync');
    // The tool waits until it sees the window in front, which it misses when a dialog takes its place at once.
    await turn.catch(() => {});
  }

  /** The title of the window that has the keys. */
  async titleInFront(): Promise<string> {
    return (await this.#run('xdotool', 'getactivewindow', 'getwindowname')).stdout.trim();
  }

  /** Presses at one place and lets go at another, with a few stops on the way, as a hand has them. */
  async drag(from: Point, to: Point): Promise<void> {
    const move = (part: number) => {
      const [x, y] = [from.x + part * (to.x - from.x), from.y + part * (to.y - from.y)];
      return this.#run('xdotool', 'mousemove', `${Math.round(x)}`, `${Math.round(y)}`);
    };
    await move(0);
    await this.#run('xdotool', 'mousedown', '1');
    for (const part of [0.02, 0.2, 0.4, 0.6, 0.8, 0.99, 1]) {
      await move(part);
      await setTimeout(30);
    }
    await this.#run('xdotool', 'mouseup', '1');
  }

  /**
   * How many pixels the screen shows differently where a page lies: none, unless something covers the page or it
   * stands partly outside of the screen.
   */
  async differsFrom(page: Page): Promise<number> {
    const folder = lastingFolder();
    const [shown, drawn] = [join(folder, 'shown.png'), join(folder, 'drawn.png')];
    try {
      const place = await page.evaluate(() => `${innerWidth}x${innerHeight}+${screenX}+${screenY}`);
      await page.screenshot({ path: drawn });
      await this.#run('import', '-window', 'root', '-crop', place, '+repage', shown);
      // It prints the number among the errors, and fails when that is not zero.
      const compared = run('compare', ['-metric', 'AE', '-fuzz', '5%', drawn, shown, 'null:']);
      const { stderr } = await compared.catch((error: { stderr: string }) => error);
      const pixels = Number(stderr);
      return Number.isNaN(pixels) ? Number.POSITIVE_INFINITY : pixels;
    } finally {
      await rm(folder, { recursive: true });
    }
  }

  /** Saves a picture of the whole screen, for whoever looks into a failure. */
  picture(file: string): Promise<unknown> {
    return this.#run('import', '-window', 'root', file);
  }

  #run(program: string, ...args: string[]): Promise<{ stdout: string }> {
    return run(program, args, { env: { ...process.env, DISPLAY: this.display } });
  }
}
