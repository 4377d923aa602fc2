import { existsSync } from 'node:fs';
import { afterEach, expect, test, vi } from 'vitest';
import { installAgent, type Scenario, type Step } from '../../tests/agents/install';
import { AssistantDesk, shown } from '../../tests/assistant-desk';
import { temporaryFolder } from '../../tests/temporary-folder';

/** Whole turns of agents that reach the book through its server. */

const CHAPTER = '正文/第1章.md';
const NOTE = '人物/林海.md';

let desk: AssistantDesk;
afterEach(() => desk.close());

/** Installs an agent, which answers the writer from now on. */
async function deskWith(id: string, scenario: Scenario) {
  const agents = temporaryFolder();
  const agent = installAgent(agents, id, scenario);
  desk = await AssistantDesk.open({ agents });
  desk.choose({ cliInstanceId: id });
  return agent;
}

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
    const agent = await deskWith(id, { [request]: steps });
    const changesOf = async () => {
      const { activeThread, lastError } = await desk.send('改');
      expect(lastError).toBeNull();
      expect(activeThread.messages.at(-1)!.text).toBe('改好了');
      return (activeThread.messages.at(-1)!.fileChanges ?? []).map(({ changeId, relPath }) => ({ changeId, relPath }));
    };
    const changes = await changesOf();
    expect(changes.map(({ relPath }) => relPath)).toEqual([NOTE]);
    expect([desk.read(NOTE), desk.read(CHAPTER)]).toEqual(['老船长', '雨停了。']);
    const told = agent.calls().flatMap(({ result }) => result ?? []);
    expect(told).toEqual([
      expect.stringContaining('"content":"船长"'),
      expect.stringContaining('"ok":true'),
      expect.stringContaining('[FORBIDDEN_MANUSCRIPT_WRITE]'),
    ]);

    await desk.ask('setManuscriptPermission', { enabled: true });
    changes.push(...(await changesOf()));
    expect(desk.read(CHAPTER)).toBe(mayWriteChapters ? '雨又下了。' : '雨停了。');

    for (const { changeId } of changes.reverse()) await desk.ask('undoCheckpoint', { changeId, includeLater: false });
    expect([desk.read(NOTE), desk.read(CHAPTER)]).toEqual(['船长', '雨停了。']);
  },
);

test('an agent that fetches the tools of the book late is asked when it has them', async () => {
  const agent = await deskWith('gemini', { 'session/prompt': [SAYS] });
  await desk.send('读');
  const steps = agent.calls().flatMap(({ tools, message }) => (tools ? 'tools' : (message?.method ?? [])));
  expect(steps).toEqual(['initialize', 'session/new', 'tools', 'session/set_model', 'session/prompt']);
});

test('an agent is told which of its changes the writer has taken back', async () => {
  const agent = await deskWith('gemini', { 'session/prompt': [...WRITES, SAYS] });
  const { activeThread } = await desk.send('改');
  const [change] = activeThread.messages.at(-1)!.fileChanges!;
  await desk.ask('undoCheckpoint', { changeId: change!.changeId, includeLater: false });
  await desk.send('现在是什么？');
  expect(JSON.stringify(agent.requests().at(-1))).toContain(`${NOTE}(+1/-1,已撤回)`);
});

test.each([
  [NOTE, use('book_read_file', { path: NOTE }), use('book_write_file', { path: NOTE, content: '老船长' })],
  ['AGENTS.md', use('memory_read', {}), use('memory_write', { text: '老船长' })],
  // This one knows it from its first prompt.
  ['AGENTS.md', SAYS, use('memory_write', { text: '老船长' })],
])(
  'what the writer changes in %s between two turns of an agent is told to it, and not written over',
  async (path, first, write) => {
    const agent = await deskWith('gemini', { 'session/prompt': [first, SAYS] });
    desk.write(`雾港/${path}`, '船长');
    await desk.send('读');
    desk.write(`雾港/${path}`, '船长，怕水。');
    agent.play({ 'session/prompt': [write, SAYS] });
    await desk.send('改');
    expect(desk.read(path)).toBe('船长，怕水。');
    expect(agent.requests().filter(([method]) => method === 'session/new')).toHaveLength(1);
    expect(JSON.stringify(agent.requests().at(-1))).toContain(`改动过，请重新读取后再回答：${path}】`);
    await desk.send('再改');
    expect(JSON.stringify(agent.requests().at(-1))).not.toContain('改动过');
  },
);

test('an agent that died between two turns is replaced by one that reaches the book too', async () => {
  const agent = await deskWith('gemini', { 'session/prompt': [use('book_read_file', { path: NOTE }), SAYS] });
  await desk.send('读');
  const pid = agent.calls()[0]!.pid!;
  process.kill(pid, 'SIGKILL');
  // The system forgets it when its starter knows that it has ended.
  await vi.waitFor(() => expect(existsSync(`/proc/${pid}`)).toBe(false), 5000);
  expect((await desk.send('再读')).lastError).toBeNull();
  expect(agent.calls().flatMap(({ result }) => result ?? [])).toEqual(Array(2).fill(expect.stringContaining('船长')));
});

test('an agent asks the writer before it uses tools of its own', async () => {
  const options = [{ optionId: 'yes', name: '允许', kind: 'allow_once' }];
  const asks = { ask: { toolCall: { kind: 'fetch', title: '查资料' }, options } };
  const agent = await deskWith('gemini', { 'session/prompt': [asks, SAYS] });
  const question = () =>
    vi.waitFor(async () => {
      const [prompt] = (await desk.ask('getState')).permissions;
      expect(prompt).toMatchObject({ title: '查资料' });
      return prompt!;
    }, 5000);

  const first = desk.send('查一下');
  const { id } = await question();
  expect(await desk.ask('respondPermission', { id, optionId: 'yes' })).toEqual({ ok: true });
  expect(shown(await first)).toEqual(['查一下', '改好了']);

  const second = desk.send('再查');
  await question();
  await desk.ask('stop');
  expect(await second).toMatchObject({ busy: false, permissions: [], lastError: { message: '操作已取消' } });
  expect(agent.requests().filter(([method]) => method === 'session/new')).toHaveLength(1);
  await agent.hasEnded();
});

test('an agent that asks after its answer has ended is refused, and the writer sees no question', async () => {
  const options = [{ optionId: 'yes', name: '允许', kind: 'allow_once' }];
  const asks = { askLater: { ms: 300, toolCall: { kind: 'fetch', title: '查资料' }, options } };
  const agent = await deskWith('gemini', { 'session/prompt': [asks, SAYS] });
  await desk.send('查一下');
  desk.heard();
  const answers = () => agent.calls().flatMap(({ message }) => (message?.id === 'ask-1' ? [message.result] : []));
  await vi.waitFor(() => expect(answers()).toEqual([{ outcome: { outcome: 'cancelled' } }]), 3000);
  expect(desk.heard()).toEqual([]);
});
