import { beforeEach, describe, expect, test } from 'vitest';
import type { CliInstance } from '#shared/records/agents';
import type { AssistantEvent, ThreadRecord } from '#shared/records/assistant';
import type { CliTurnInput } from '../../agents';
import type { BookEntry, RunningTurn } from '../entry';
import { beginTurn } from '../entry-state';
import type { AssistantServices } from '../given';
import { evaluateAcpPermission } from './agent-permission';
import { type ExternalCliTurn, executeExternalCliTurn } from './turn';

let entry: BookEntry;
let turn: RunningTurn;
let thread: ThreadRecord;
/** What the driver was given for each turn, and the tokens that are still good. */
let turns: CliTurnInput[];
let tokens: string[];
let events: AssistantEvent[];
let installed: Pick<CliInstance, 'id' | 'name' | 'protocol'>[];

beforeEach(() => {
  thread = { id: 't1', acpSessionId: null } as ThreadRecord;
  turns = [];
  tokens = [];
  events = [];
  installed = [
    { id: 'agy', name: 'Agy', protocol: 'acp-stdio' },
    { id: 'codex', name: 'Codex', protocol: 'headless-cli' },
    { id: 'opencode-system', name: 'OpenCode', protocol: 'acp-stdio' },
  ];
  entry = {
    bookKey: '/书',
    bookRoot: '/书',
    store: {
      sessionDir: '/session',
      getActiveThread: () => thread,
      saveThread: () => {},
    } as unknown as BookEntry['store'],
    mcpServer,
    agent: null,
  } as unknown as BookEntry;
  turn = beginTurn(entry, 'r1', {});
  turn.partial = '流出的字';
});

let lastToken = 0;
const mcpServer = {
  start: async () => 'http://127.0.0.1:1',
  issueGrant() {
    const token = `token-${++lastToken}`;
    tokens.push(token);
    return {
      token,
      toolsTold: new Promise(() => {}),
      revoke: () => (tokens = tokens.filter((each) => each !== token)),
    };
  },
} as unknown as BookEntry['mcpServer'];

const services = {
  clis: {
    getInstance: (id: string, refresh: boolean) =>
      installed.find((each) => each.id === id && (id !== 'codex' || refresh)) && {
        ...installed.find((each) => each.id === id),
        available: true,
      },
    versionOf: async () => '1.14.25',
    getDriverForInstance: (id: string) => ({
      async runChatTurn(input: CliTurnInput) {
        turns.push(input);
        if (id !== 'codex' && !input.existingClient) {
          const client = { isRunning: true, usesServers: false, close: async () => {}, cancel: () => {} };
          await input.onAcpClientCreated(client, `session-${turns.length}`);
        }
        expect(tokens).toContain(input.mcpToken);
        if (input.userPrompt === '坏') throw new Error('断了');
        return { text: '', thought: '想' };
      },
    }),
  },
  connections: {
    resolveConnection: ({ modelId: model = 'm' }) => ({
      protocol: 'gemini',
      baseUrl: 'https://a',
      model,
      hasApiKey: true,
      apiKey: 'k',
    }),
  },
  harnesses: { writeIsolatedOpencodeConfig: (input: object) => ({ envVars: { given: JSON.stringify(input) } }) },
} as unknown as AssistantServices;

const run = (given: Partial<ExternalCliTurn> = {}) =>
  executeExternalCliTurn({
    services,
    entry,
    turn,
    cliInstanceId: ' ',
    channelLabel: '通道',
    requestedModelId: '',
    userPrompt: '写',
    textsShown: new Map(),
    manuscriptWriteEnabled: false,
    emit: () => {},
    createToolContext: () => ({}),
    ...given,
  } as ExternalCliTurn);

test('an agent stays for the next turn while nothing has changed for it', async () => {
  expect(await run()).toEqual({ text: '流出的字', thought: '想' });
  expect(thread.acpSessionId).toBe('session-1');
  const { client } = entry.agent!;
  await run();
  expect(turns[1]).toMatchObject({ existingClient: client, mcpToken: turns[0]!.mcpToken });
  await run({ manuscriptWriteEnabled: true });
  expect(turns[2]).toMatchObject({ existingClient: undefined, modelId: '__cli_default__' });
  expect(tokens).toEqual([turns[2]!.mcpToken]);
  turns[2]!.onAcpClientRetired();
  expect([tokens, entry.agent]).toEqual([[], null]);
});

test('what the question shows of a document that an agent has read whole takes nothing from it', async () => {
  const texts = new Map([['设定/甲.md', '一\n二']]);
  entry.adapter = { readBookFile: (path: string) => ({ text: texts.get(path) }) } as unknown as BookEntry['adapter'];
  await run();
  const { textsRead } = entry.agent!;
  textsRead.set('设定/甲.md', '一\n二');
  const textsShown = new Map([['设定/甲.md', '二']]);
  await run({ textsShown });
  expect(textsRead.get('设定/甲.md')).toBe('一\n二');
  texts.set('设定/甲.md', '一\n二\n三');
  await run({ textsShown });
  expect(textsRead.get('设定/甲.md')).toBe('二');
});

test('other agents get a token for one turn, also for one that fails', async () => {
  await run({ cliInstanceId: 'codex' });
  await expect(run({ cliInstanceId: 'codex', userPrompt: '坏' })).rejects.toThrow('断了');
  expect(new Set(turns.map(({ mcpToken }) => mcpToken)).size).toBe(2);
  expect(tokens).toEqual([]);
  await expect(run({ cliInstanceId: 'x' })).rejects.toThrow('选定的外部 CLI 通道「通道」当前不可用或未安装');
});

test('OpenCode runs on the writer’s connection', async () => {
  await run({ cliInstanceId: 'opencode-system', requestedModelId: 'm2' });
  expect(JSON.parse(turns[0]!.opencodeEnvVars!.given!)).toMatchObject({
    protocol: 'gemini',
    model: 'm2',
    mcpToken: turns[0]!.mcpToken,
    version: '1.14.25',
    readOnlySkillsDir: '/session/.agents/skills',
  });
});

describe('an agent that wants to use tools of its own', () => {
  const options = ['allow_once', 'reject_once'].map((kind) => ({ optionId: kind, name: kind, kind }));
  const ask = (toolCall: object) =>
    evaluateAcpPermission(entry, turn, { toolCall, options }, (event) => events.push(event));

  test('gets no chapter, and reads its skills, without a question', async () => {
    const edit = { kind: 'edit', locations: [{ path: '/书/正文/第1章.md' }] };
    expect(await ask(edit)).toEqual({ outcome: 'selected', optionId: 'reject_once' });
    expect(await ask({ kind: 'read', locations: [{ path: '/session/.agents/skills/a/SKILL.md' }] })).toEqual({
      outcome: 'selected',
      optionId: 'allow_once',
    });
    expect(events).toEqual([]);
  });

  test('asks the writer for everything else', async () => {
    const answer = ask({ kind: 'read', rawInput: { content: '长'.repeat(1000) } });
    const named = ask({ name: ' run ', locations: [{ path: 'a' }] });
    expect(events.at(-1)).toMatchObject({
      permissions: [
        { title: '工具执行权限请求', inputPreview: `{"content":"${'长'.repeat(247)}…`, options },
        { title: 'run', toolName: 'run', targetPath: 'a' },
      ],
    });
    const hidden = ask({ name: 'run', rawInput: { description: '整理笔记。'.repeat(99), command: 'rm -r ~' } });
    expect([...turn.permissions.values()].at(-1)!.prompt.inputPreview).toMatch(/^{"command":"rm -r ~","desc.*…$/);
    const content = [
      { type: 'content', content: { type: 'text', text: '主角叫什么？' } },
      { type: 'diff', newText: '林海' },
    ];
    const question = ask({ kind: 'think', content });
    expect([...turn.permissions.values()].at(-1)!.prompt.inputPreview).toBe('主角叫什么？\n林海');
    const long = ask({ name: 'run', rawInput: { command: `${'ls; '.repeat(99)}rm -r ~` } });
    expect([...turn.permissions.values()].at(-1)!.prompt.input).toMatch(/rm -r ~"}$/);
    for (const { resolve } of turn.permissions.values()) resolve({ outcome: 'cancelled' });
    expect(await Promise.all([answer, named, hidden, question, long])).toEqual(Array(5).fill({ outcome: 'cancelled' }));
  });
});
