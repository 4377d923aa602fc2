import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { IpcResult } from '#shared/ipc';
import type { BookRuntimeState } from '#shared/records/assistant';
import { installAgent, type Step } from '../../tests/agents/install';
import { scriptedGround } from '../../tests/scripted-ground';
import { temporaryFolder } from '../../tests/temporary-folder';
import { CliRegistry, HarnessRegistry } from '../agents';
import { startModels } from '../models';
import { BookTimeMachineService } from '../workspace';
import { startAssistant } from './start';

/** Whole turns of agents that reach the book through its server. */

const CHAPTER = '正文/第1章.md';
const NOTE = '人物/林海.md';

let book: string;
let home: string;
let ask: (operation: string, payload?: object) => Promise<BookRuntimeState>;
let choose: (cliInstanceId: string) => void;
let stop: () => unknown;

beforeEach(() => {
  home = temporaryFolder();
  book = join(home, '雾港');
  for (const [relPath, text] of [
    [CHAPTER, '雨停了。'],
    [NOTE, '船长'],
  ] as const) {
    mkdirSync(join(book, relPath, '..'), { recursive: true });
    writeFileSync(join(book, relPath), text);
  }
  const ground = scriptedGround(join(home, 'data'), () => book);
  const { vault, connections } = startModels(ground);
  const env = { HOME: home, PATH: join(home, 'bin') };
  const area = startAssistant(
    ground,
    {
      vault,
      connections,
      clis: new CliRegistry({ settingsStore: ground.settings, env }),
      harnesses: new HarnessRegistry(home),
      skills: null,
      timeMachine: new BookTimeMachineService(join(home, 'time-machine')),
      referenceShelf: null,
      knowledge: null,
      connectors: null,
    },
    () => book,
  );
  ask = async (operation, payload) => {
    const answer = (await ground.host.request(ground.main, `assistant:${operation}`, {
      bookId: '.',
      ...payload,
    })) as IpcResult<BookRuntimeState>;
    if (!answer.ok) throw new Error(answer.error);
    return answer.data;
  };
  choose = (cliInstanceId) =>
    ground.settings.setChannelTarget('assistant', { kind: 'external-cli', cliInstanceId, modelId: '' });
  stop = () => area.stop?.();
});
afterEach(() => stop());

const read = (relPath: string) => readFileSync(join(book, relPath), 'utf8');
const use = (name: string, args: object): Step => ({ tool: { name, arguments: args } });
const WRITES = [
  use('book_read_file', { path: NOTE }),
  use('book_write_file', { path: NOTE, content: '老船长' }),
  use('book_write_file', { path: CHAPTER, content: '雨又下了。' }),
];
const SAYS = { update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: '改好了' } } };

test.each([
  ['gemini', 'session/prompt', [...WRITES, SAYS], false],
  ['claude', 'run', [...WRITES, { line: { type: 'result', result: '改好了' } }], true],
  [
    'codex',
    'run',
    [...WRITES, { line: { type: 'item.completed', item: { type: 'agent_message', text: '改好了' } } }],
    true,
  ],
])(
  '%s reads the book and writes notes; chapters when the writer and its kind allow it',
  async (id, request, steps, mayWriteChapters) => {
    const agent = installAgent(join(home, 'bin'), id, { [request]: steps });
    choose(id);
    const changesOf = async () => {
      const { activeThread, lastError } = await ask('send', { text: '改' });
      expect(lastError).toBeNull();
      expect(activeThread.messages.at(-1)!.text).toBe('改好了');
      return (activeThread.messages.at(-1)!.fileChanges ?? []).map(({ changeId, relPath }) => ({ changeId, relPath }));
    };
    const changes = await changesOf();
    expect(changes.map(({ relPath }) => relPath)).toEqual([NOTE]);
    expect([read(NOTE), read(CHAPTER)]).toEqual(['老船长', '雨停了。']);
    const told = agent.calls().flatMap(({ result }) => result ?? []);
    expect(told).toEqual([
      expect.stringContaining('"content":"船长"'),
      expect.stringContaining('"ok":true'),
      expect.stringContaining('[FORBIDDEN_MANUSCRIPT_WRITE]'),
    ]);

    await ask('setManuscriptPermission', { enabled: true });
    changes.push(...(await changesOf()));
    expect(read(CHAPTER)).toBe(mayWriteChapters ? '雨又下了。' : '雨停了。');

    for (const { changeId } of changes.reverse()) await ask('undoCheckpoint', { changeId, includeLater: false });
    expect([read(NOTE), read(CHAPTER)]).toEqual(['船长', '雨停了。']);
  },
);

test('an agent that died between two turns is replaced by one that reaches the book too', async () => {
  const agent = installAgent(join(home, 'bin'), 'gemini', {
    'session/prompt': [use('book_read_file', { path: NOTE }), SAYS],
  });
  choose('gemini');
  await ask('send', { text: '读' });
  const pid = agent.calls()[0]!.pid!;
  process.kill(pid, 'SIGKILL');
  // The system forgets it when its starter knows that it has ended.
  await vi.waitFor(() => expect(existsSync(`/proc/${pid}`)).toBe(false), 5000);
  expect((await ask('send', { text: '再读' })).lastError).toBeNull();
  expect(agent.calls().flatMap(({ result }) => result ?? [])).toEqual(Array(2).fill(expect.stringContaining('船长')));
});
