import { mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { Program } from '../journeys/harness';
import { processesOf, survivors } from '../processes';
import { StubModelServer } from '../stub-model-server';
import { lastingFolder } from '../temporary-folder';

/** A program of another maker that works with ours. */
export interface Peer {
  /** What the table calls it. */
  name: string;
  /** The package that it is installed from. */
  package: string;
  /** Starts our program beside the tool in `folder`. */
  open(folder: string): Promise<{
    /** What is tried, in this order, each by its name in the table. One that falls short throws. */
    checks: Record<string, () => Promise<unknown>>;
    close(): Promise<void>;
  }>;
}

/** What a tool needs to find at its start. */
export interface Outfit {
  env?: Record<string, string>;
  /** In the home folder. */
  files?: Record<string, string>;
  /** Of our program. */
  settings?: object;
}

export const BOOK = '退潮以后';
export const CHAPTER = '正文/第1章.md';
export const TEXT = '灯塔亮了三次，没有船来。\n\n((写雨夜打斗))\n';

/**
 * The program with one book, and a model that is played. Programs that it starts find the tools in `folder`, a home that
 * is empty but for `files`, and nothing else of this computer's settings. What they would send elsewhere ends at a port
 * at which nobody listens.
 */
export class Workplace {
  private constructor(
    readonly program: Program,
    readonly page: Page,
    readonly model: StubModelServer,
  ) {}

  static async open(folder: string, outfit: (model: StubModelServer) => Outfit = () => ({})): Promise<Workplace> {
    const model = await StubModelServer.start();
    const { env, files = {}, settings } = outfit(model);
    const home = lastingFolder();
    for (const [path, text] of Object.entries(files)) {
      mkdirSync(dirname(join(home, path)), { recursive: true });
      writeFileSync(join(home, path), text);
    }
    const program = Program.start({
      home,
      vault: { [`${BOOK}/${CHAPTER}`]: TEXT },
      settings,
      onlyEnv: true,
      env: {
        PATH: [join(folder, 'bin'), dirname(process.execPath), '/usr/bin', '/bin'].join(delimiter),
        HOME: home,
        TMPDIR: home,
        DBUS_SESSION_BUS_ADDRESS: 'disabled:',
        HTTP_PROXY: NOWHERE,
        HTTPS_PROXY: NOWHERE,
        ...env,
      },
    });
    const page = await program.mainPage();
    const models = { enabledModels: model.models, defaultModel: model.models[0] };
    const connection = { ...model.connection, ...models, applyTo: 'both' } as const;
    await page.evaluate((connection) => novelApi!.settings.saveApiConnection(connection), connection);
    await page.getByTitle(`打开《${BOOK}》`).click();
    return new Workplace(program, page, model);
  }

  /** The program ends as it does when the writer quits. Everything that it started must end with it. */
  async quit(): Promise<void> {
    const started = processesOf(this.program.home);
    this.program.process.kill('SIGTERM');
    await this.program.exitCode();
    const left = await survivors([...started, ...processesOf(this.program.home)]);
    if (left.length > 0) throw new Error(`still running: ${left.join(', ')}`);
  }

  async close(): Promise<void> {
    await this.program.stop();
    await this.model.close();
  }
}

const NOWHERE = 'http://127.0.0.1:9';
