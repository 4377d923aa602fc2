import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ScriptedHost, ScriptedWindow } from '../host/scripted';
import { CliRegistry, HarnessRegistry } from '../main/agents';
import { loadConnectorTools, startAssistant } from '../main/assistant';
import { startConnectors } from '../main/connectors';
import type { Follower, Ground } from '../main/ground';
import { startKnowledge } from '../main/knowledge';
import { startModels } from '../main/models';
import { startSkills } from '../main/skills';
import { startTimeMachine } from '../main/workspace';
import type { IpcResult } from '../shared/ipc';
import type { AssistantEvent, AssistantSendPayload, BookRuntimeState } from '../shared/records/assistant';
import { scriptedGround } from './scripted-ground';
import { StubModelServer } from './stub-model-server';
import { temporaryFolder } from './temporary-folder';

/**
 * A vault with the book 雾港, and the assistant as its main window has it. Everything is real but the model, the
 * desktop and the agents. Nothing is mounted or connected.
 */
export class AssistantDesk {
  ground!: Ground;
  host!: ScriptedHost;
  window!: ScriptedWindow;
  follower!: Follower;
  stop!: () => Promise<void>;

  private constructor(
    readonly model: StubModelServer,
    readonly vault: string,
    readonly userData: string,
  ) {}

  /** Agents are looked for in `agents`. End it with `close`. */
  static async open({ agents = '' } = {}): Promise<AssistantDesk> {
    const desk = new AssistantDesk(await StubModelServer.start(), temporaryFolder(), join(temporaryFolder(), 'data'));
    desk.write('雾港/正文/第1章.md', '雨停了。');
    desk.write('雾港/人物/林海.md', '船长');
    await desk.start({ agents });
    return desk;
  }

  /** Starts the program again, also on the data of another one. */
  async start({ userData = this.userData, agents = '' } = {}): Promise<void> {
    const { host, main, ...ground } = scriptedGround(userData, () => this.vault);
    this.ground = { host, ...ground };
    this.host = host;
    this.window = main;
    const models = startModels(this.ground);
    for (const id of ['stub', 'other']) {
      const { baseUrl } = this.model;
      const endpoint = { id, name: `接口 ${id}`, protocol: 'openai', baseUrl, apiKey: 'k' } as const;
      await models.connections.saveConnection({ ...endpoint, enabledModels: ['m1', 'm2'] });
    }
    this.choose({ connectionId: 'stub' });
    const { knowledge, referenceShelf, stop: stopKnowledge } = startKnowledge(this.ground);
    const area = startAssistant(
      this.ground,
      {
        ...models,
        clis: new CliRegistry({ settingsStore: this.ground.settings, env: { ...process.env, PATH: agents } }),
        harnesses: new HarnessRegistry(userData),
        skills: startSkills(this.ground).skills,
        timeMachine: startTimeMachine(this.ground).timeMachine,
        knowledge,
        referenceShelf,
        connectors: startConnectors(this.ground, { ...models, loadTools: loadConnectorTools }).connectors,
      },
      () => this.vault,
    );
    this.follower = area.followers![0]!;
    this.stop = async () => void (await Promise.all([area.stop?.(), stopKnowledge?.()]));
  }

  async close(): Promise<void> {
    await this.stop();
    await this.model.close();
  }

  /** Who answers from now on. */
  choose(target: { connectionId: string; modelId?: string } | { cliInstanceId: string }): void {
    const channel = 'cliInstanceId' in target ? 'external-cli' : 'builtin-engine';
    this.ground.settings.setChannelTarget('assistant', { kind: channel, modelId: 'm1', ...target } as never);
  }

  get book(): string {
    return join(this.vault, '雾港');
  }

  /** The path begins with the book's folder. */
  write(relPath: string, text: string): void {
    mkdirSync(dirname(join(this.vault, relPath)), { recursive: true });
    writeFileSync(join(this.vault, relPath), text);
  }

  /** What a document of 雾港 holds now. */
  read = (relPath: string): string => readFileSync(join(this.book, relPath), 'utf8');

  /** Asks as the window does. Rejects with the message and code that it would get. */
  async ask<Answer = BookRuntimeState>(operation: string, payload: object = {}): Promise<Answer> {
    const sent = { bookId: '雾港', ...payload };
    const result = (await this.host.request(this.window, `assistant:${operation}`, sent)) as IpcResult<Answer>;
    if (result.ok) return result.data;
    throw Object.assign(new Error(result.error), { code: result.code });
  }

  send = (text: string, payload: Partial<AssistantSendPayload> = {}) => this.ask('send', { text, ...payload });

  /** What the window was told since this was last called. */
  heard(): AssistantEvent[] {
    const events = this.window.sent.splice(0).filter(({ channel }) => channel === 'assistant:event');
    return events.map(({ payload }) => payload as AssistantEvent);
  }
}

/** The messages of the thread as the writer sees them. */
export const shown = ({ activeThread }: BookRuntimeState): string[] =>
  activeThread.messages.map(({ kind, text }) => (kind === 'chat' ? text : `${kind}: ${text}`));
