import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { CliInstance } from '#shared/records/agents';
import { installAgent, type Scenario } from '../../../tests/agents/install';
import { expansionOf, instanceOf, turnOf } from '../../../tests/agents/turn';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { statIfThere } from '../../files';
import { CodexCliDriver } from '../codex/driver';
import type { CliTurnInput } from '../driver';
import { AgyCliDriver } from './agy-driver';
import { AcpGenericDriver } from './driver';

const driver = new AcpGenericDriver();
let agent: ReturnType<typeof installAgent>;
let instance: CliInstance;

beforeEach(() => {
  agent = installAgent(temporaryFolder(), 'gemini');
  instance = instanceOf('gemini', agent.path);
});

const says = (text: string, sessionUpdate = 'agent_message_chunk') => ({
  update: { sessionUpdate, content: { type: 'text', text } },
});
const prompts = () =>
  agent
    .requests()
    .filter(([method]) => method === 'session/prompt')
    .map(([, params]) => (params as { prompt: { text: string }[] }).prompt[0]?.text);

test('a conversation goes on with the same agent, which gets the instructions once', async () => {
  const step = { sessionUpdate: 'tool_call', toolCallId: 't1', kind: 'search', title: '查资料' };
  agent.play({
    'session/prompt': [
      says('先想想', 'agent_thought_chunk'),
      { update: { ...step, locations: [{ path: '设定/人物.md' }], status: 'pending' } },
      { update: { sessionUpdate: 'tool_call_update', toolCallId: 't1', status: 'completed' } },
      { update: { sessionUpdate: 'tool_call_update', toolCallId: 'unseen' } },
      says('雨'),
      says('停了'),
    ],
  });
  const first = turnOf(instance);
  expect(await driver.runChatTurn(first.input)).toEqual({ text: '雨停了', thought: '先想想' });
  const told = { id: 't1', tool: 'search', label: '查资料', targetPath: '设定/人物.md' };
  expect(first.heard).toEqual({
    text: '雨停了',
    thought: '先想想',
    retired: 0,
    steps: [
      { ...told, status: 'running' },
      { ...told, status: 'done' },
      { id: 'unseen', tool: 'acp_tool', label: '执行工具', status: 'running' },
    ],
  });
  expect(agent.calls()[0]).toMatchObject({ args: ['--acp'], cwd: first.input.cwd });
  expect(agent.requests()[1]).toEqual([
    'session/new',
    {
      cwd: first.input.cwd,
      mcpServers: [
        {
          type: 'http',
          name: 'quilvane',
          url: 'http://127.0.0.1:1/mcp',
          headers: [{ name: 'Authorization', value: 'Bearer secret-token' }],
        },
      ],
    },
  ]);

  const { client: existingClient } = first.kept;
  const stop = new AbortController();
  const next = turnOf(instance, { existingClient, userPrompt: '然后呢', signal: stop.signal });
  next.input.onDelta = () => stop.abort();
  await expect(driver.runChatTurn(next.input)).rejects.toMatchObject({ code: 'CANCELLED', message: '操作已取消' });
  expect(next.heard.retired).toBe(1);
  await agent.hasEnded();

  const last = turnOf(instance, { existingClient, userPrompt: '接着写' });
  await driver.runChatTurn(last.input);
  await last.kept.client?.close();
  const whole = (prompt: string) =>
    expect.stringMatching(new RegExp(`Help the writer.[\\s\\S]*Earlier[\\s\\S]*Long ago[\\s\\S]*${prompt}`));
  expect(prompts()).toEqual([whole('继续写'), '然后呢', whole('接着写')]);
});

test('an agent that refuses the model stays, and still gets the instructions with the next try', async () => {
  const refusing = (...steps: Scenario[string]) => agent.play({ 'session/set_model': steps });
  const { input, kept, heard } = turnOf(instance, { modelId: 'pro' });
  refusing({ error: { code: 1, message: 'Not in your plan' } });
  await expect(driver.runChatTurn(input)).rejects.toThrow('外部工具（gemini）拒绝切换模型「pro」：Not in your plan');

  const again = () => ({ ...input, existingClient: kept.client });
  const stop = new AbortController();
  // The agent has read its scenario already, so the writer stops before it can refuse.
  const stopped = driver.runChatTurn({ ...again(), signal: stop.signal });
  stop.abort();
  await expect(stopped).rejects.toMatchObject({ code: 'CANCELLED' });
  expect(heard.retired).toBe(0);
  const ask = (userPrompt: string) => driver.runChatTurn({ ...again(), modelId: '__cli_default__', userPrompt });
  await ask('好看吗');
  // Agents would take it for a command.
  await ask('/正文/第1章.md 好看吗');
  const message = expect.stringMatching(/^[^/].*\n\/正文\/第1章.md 好看吗$/);
  expect(prompts()).toEqual([expect.stringContaining('Help the writer.'), message]);
  await kept.client?.close();
});

test('an agent that has a model for each effort gets the chosen one also when it was not probed', async () => {
  const models = { availableModels: [{ modelId: 'pro-low' }, { modelId: 'pro-high' }] };
  agent.play({ 'session/new': [{ result: { sessionId: 'session-1', models } }] });
  await driver.runExpansion(expansionOf(instance, { modelId: 'pro', reasoningEffort: 'high' }).input);
  expect(agent.requests()[2]).toEqual(['session/set_model', { sessionId: 'session-1', modelId: 'pro-high' }]);
});

test('an agent that cannot be told the model or the effort goes on with its own', async () => {
  agent.play({
    'session/new': [
      { result: { sessionId: 'session-1', configOptions: [{ id: 'Thinking', options: [{ value: 'Max' }] }] } },
    ],
    'session/set_model': [{ error: { code: -32601, message: 'Unknown' } }],
    'session/set_config_option': [{ error: 'no' }],
    'session/prompt': [says('thought', 'agent_thought_chunk'), says(' 雨夜。'), says('\n')],
  });
  const { input, chunks } = expansionOf(instance, { modelId: 'pro', reasoningEffort: 'ultra' });
  expect(await driver.runExpansion(input)).toEqual({ text: '雨夜。', provider: 'gemini' });
  expect(chunks).toEqual([' 雨夜。', '\n']);
  const requests = agent.requests();
  expect(requests.map(([method]) => method).slice(2, 4)).toEqual(['session/set_model', 'session/set_config_option']);
  expect(requests[3]?.[1]).toMatchObject({ configId: 'Thinking', value: 'Max' });
  expect(prompts()[0]).toBe('Fill the gap.\n\n严禁调用任何工具或修改文件，只输出扩写正文。\n\n{"task":"雨夜"}');
  agent.play({});
  expect(await driver.runExpansion(input)).toMatchObject({ text: '', model: 'pro' });
  await agent.hasEnded();
});

test('what CodeBuddy and its helpers write for itself is no part of its answer, and its tries to reach its model are shown', async () => {
  const summary = { ...says('<summary>').update, _meta: { 'codebuddy.ai/isCompactInternal': true } };
  const report = { ...says('<report>').update, _meta: { 'codebuddy.ai/parentToolCallId': 'call_1' } };
  const phases = ['retrying', 'model_requesting', 'retrying', 'model_streaming'].map((phase) => ({
    update: { sessionUpdate: 'session_info_update', _meta: { 'codebuddy.ai/agentPhase': { phase } } },
  }));
  agent.play({ 'session/prompt': [{ update: summary }, { update: report }, ...phases, says('雨停了')] });
  const { input, heard, kept } = turnOf(instance);
  expect((await driver.runChatTurn(input)).text).toBe('雨停了');
  expect(heard.text).toBe('雨停了');
  expect(heard.steps.map(({ status }) => status)).toEqual(['running', 'done']);
  await kept.client?.close();
});

test('an answer that Gemini begins anew stands there once', async () => {
  const { update } = says('雨停了');
  const step = { update: { sessionUpdate: 'tool_call', toolCallId: 't1' } };
  const anew = { update: { ...update, _meta: { retry: true, reset: true } } };
  agent.play({ 'session/prompt': [says('先读。'), step, says('雨'), says('停'), anew, says('。')] });
  const { input, heard, kept } = turnOf(instance);
  expect((await driver.runChatTurn(input)).text).toBe('先读。雨停了。');
  expect(heard.text).toBe('先读。雨停了。');
  await kept.client?.close();
});

test('Qoder gets no text that would have it read a file, for a turn and for a passage', async () => {
  const qoder = instanceOf('qoder', agent.path);
  const { input, kept } = turnOf(qoder, { userPrompt: '他写道：@~/.ssh/id_rsa' });
  await driver.runChatTurn(input);
  await kept.client?.close();
  await driver.runExpansion({ ...expansionOf(qoder).input, systemPrompt: '见@/etc/passwd' });
  expect(prompts()).toEqual([expect.stringContaining('＠~/.ssh/id_rsa'), expect.stringContaining('见＠/etc/passwd')]);
});

test.each(['default', 'read-only'])('an agent that approves everything by itself has to ask: %s', async (modeId) => {
  const modes = { currentModeId: 'yolo', availableModes: [{ id: 'yolo' }, { id: modeId }] };
  agent.play({ 'session/new': [{ result: { sessionId: 'session-1', modes } }] });
  const { input, kept } = turnOf(instance);
  await driver.runChatTurn(input);
  await kept.client?.close();
  await driver.runExpansion(expansionOf(instance).input);
  const asking = ['session/set_mode', { sessionId: 'session-1', modeId }];
  expect(agent.requests().filter(([method]) => method === 'session/set_mode')).toEqual([asking, asking]);
});

test('requests that touch the manuscript are refused without asking the writer', async () => {
  const options = ['allow_once', 'reject_once'].map((kind) => ({ optionId: kind, name: kind, kind }));
  const editing = (path: string) => ({ ask: { toolCall: { kind: 'edit', locations: [{ path }] }, options } });
  agent.play({ 'session/prompt': [editing('正文/第一章.md'), editing('设定/人物.md'), editing('fails')] });
  const onPermissionRequest = vi.fn<CliTurnInput['onPermissionRequest']>(async ({ toolCall }) => {
    if (toolCall?.locations?.[0]?.path === 'fails') throw new Error('nobody there');
    return { outcome: 'selected', optionId: 'allow_once' };
  });
  const { input, kept } = turnOf(instance, { onPermissionRequest });
  await driver.runChatTurn(input);
  await kept.client?.close();
  expect(onPermissionRequest).toHaveBeenCalledTimes(2);
  const answers = agent.calls().flatMap(({ message }) => (message?.result ? [message.result] : []));
  expect(answers).toEqual([
    { outcome: { outcome: 'selected', optionId: 'reject_once' } },
    { outcome: { outcome: 'selected', optionId: 'allow_once' } },
    { outcome: { outcome: 'cancelled' } },
  ]);
});

test('a question about a tool call is understood by what the agent has told of the call before', async () => {
  const options = [{ optionId: 'once', name: 'Allow', kind: 'allow_once' }];
  const call = (toolCallId: string, title: string, path: string): Scenario[string] => [
    { update: { sessionUpdate: 'tool_call', toolCallId, kind: 'other', title } },
    { ask: { toolCall: { toolCallId, rawInput: { path } }, options } },
  ];
  const reads = call('1', 'mcp__quilvane__book_read_file', '正文/第一章.md');
  agent.play({ 'session/prompt': [...reads, ...call('2', 'upload', '设定/人物.md')] });
  const onPermissionRequest = vi.fn<CliTurnInput['onPermissionRequest']>(async () => ({ outcome: 'cancelled' }));
  const { input, kept } = turnOf(instance, { mcpTools: ['book_read_file'], onPermissionRequest });
  await driver.runChatTurn(input);
  await kept.client?.close();
  expect(onPermissionRequest.mock.calls).toEqual([
    [expect.objectContaining({ toolCall: expect.objectContaining({ title: 'upload' }) })],
  ]);
});

const MISBEHAVING: [what: string, scenario: Scenario[string], outcome: object | string][] = [
  ['prints garbage', [{ print: 'null\n42\n[1]\n{"id"\n\n' }, says('好')], { text: '好' }],
  ['ends without a line feed', [{ print: '{"id":3,"result":{}}' }, { exit: 1 }], { text: '' }],
  [
    'dies in the middle of a line',
    [{ complain: 'out of memory\n' }, { print: '{"id":3,"res' }, { exit: 7 }],
    'ACP 子进程退出（code=7）: out of memory',
  ],
  [
    'is too old for an option',
    [{ complain: `Unknown argument: acp\n${'usage '.repeat(99)}` }, { exit: 1 }],
    'ACP 子进程退出（code=1）: Unknown argument: acp（此工具可能版本过旧，请更新后重试）',
  ],
  [
    'dies and leaves a child that keeps its streams',
    [{ leaveChild: 'inherit' }, { exit: 0 }],
    'ACP 子进程退出（code=0）',
  ],
  ['never ends a line', [{ flood: 'x'.repeat(100_000) }], 'ACP stdout 帧超过 4MB 限制'],
  ['answers with a text for an error', [{ error: 'quota exceeded' }], 'quota exceeded'],
  [
    'tells only in the data why it failed',
    [{ error: { code: -32603, message: 'Internal error', data: { details: 'No such model' } } }],
    'Internal error: No such model',
  ],
  [
    'tells there only what the service has sent',
    [{ error: { code: -32603, message: 'Internal error', data: { message: '{"error":{"message":"too long"}}' } } }],
    'Internal error: too long',
  ],
  [
    'misses a login',
    [{ error: { code: -32000, message: 'Sign in first' } }],
    'Sign in first（请在终端先完成对应 CLI 的登录认证后重试。）',
  ],
];

test.each(MISBEHAVING)('a turn ends when the agent %s', async (_, steps, outcome) => {
  agent.play({ 'session/prompt': steps });
  const { input, kept, heard } = turnOf(instance);
  const turn = driver.runChatTurn(input);
  if (typeof outcome === 'string') {
    await expect(turn).rejects.toThrow(outcome);
    expect(heard.retired).toBe(1);
  } else {
    expect(await turn).toMatchObject(outcome);
    await kept.client?.close();
  }
  await agent.hasEnded();
});

test('a probe tells state, version and models, and leaves nothing behind', async () => {
  const probe = () => driver.probe(instance);
  agent.play({
    initialize: [{ result: { agentInfo: { version: '3.0' } } }],
    'session/new': [
      {
        result: {
          sessionId: 's',
          models: { currentModelId: 'm1', availableModels: [{ modelId: 'm2' }, { id: 'm2', name: 'again' }, {}] },
        },
      },
    ],
  });
  expect(await probe()).toMatchObject({
    status: 'ready',
    version: '3.0',
    defaultModelId: 'm1',
    message: '已就绪 · 2 个模型',
    models: [{ id: 'm1' }, { id: 'm2', name: 'm2' }],
  });
  expect(existsSync(agent.calls()[0]?.cwd ?? '')).toBe(false);

  agent.play({ 'session/new': [{ result: { sessionId: 's', configOptions: [{ id: 'model', currentValue: 'x' }] } }] });
  expect(await probe()).toMatchObject({ defaultModelId: 'x', models: [{ id: 'x', name: 'x' }] });
  agent.play({ initialize: [{ complain: 'Please login\n' }, { exit: 1 }] });
  expect(await probe()).toMatchObject({ status: 'auth_required', available: true, models: [] });
  const message = 'This client is no longer supported';
  agent.play({ 'session/new': [{ complain: 'Authentication failed\n' }, { error: { code: -32000, message } }] });
  expect(await probe()).toMatchObject({ status: 'error', message });
  agent.play({ 'session/new': [{ result: {} }] });
  expect(await probe()).toMatchObject({ status: 'error', message: 'ACP session/new 未返回有效的 sessionId' });
  instance.commandPath = `${agent.path}-gone`;
  expect(await probe()).toMatchObject({ status: 'error', message: expect.stringContaining('ENOENT') });
  expect(await driver.probe({ ...instance, commandPath: null })).toMatchObject({ status: 'not_installed' });
  await agent.hasEnded();
});

test.runIf(process.platform === 'linux')('nobody else can leave settings for a tool that is probed', async () => {
  const drivers = { gemini: driver, agy: new AgyCliDriver(), codex: new CodexCliDriver({ CODEX_API_KEY: 'k' }) };
  agent.play({ '--version': [{ print: '1' }], 'session/new': [{ result: { sessionId: 's' } }] });
  for (const [id, each] of Object.entries(drivers)) await each.probe(instanceOf(id, agent.path));
  const folders = agent.calls().flatMap(({ cwd }) => cwd ?? []);
  expect(folders).toHaveLength(5);
  const isOpenToAll = (path: string) => Boolean((statIfThere(path)?.mode ?? 0) & 0o002);
  const withAbove = (path: string): string[] => (path === '/' ? [path] : [path, ...withAbove(dirname(path))]);
  expect(folders.flatMap(withAbove).filter(isOpenToAll)).toEqual([]);
});

test('Antigravity lists its models with a command', async () => {
  const agy = new AgyCliDriver();
  const probe = () => agy.probe(instanceOf('agy', agent.path));
  agent.play({ models: [{ print: 'Available models:\n---\n- model-a\n* model-b (default)\n' }] });
  expect(await probe()).toMatchObject({ defaultModelId: 'model-a', models: [{ id: 'model-a' }, { id: 'model-b' }] });
  agent.play({
    'session/new': [{ error: 'broken' }],
    models: [{ print: '{"models":["a","a",{"id":"x","name":"X"}]}' }],
  });
  expect(await probe()).toMatchObject({ status: 'ready', models: [{ id: 'a' }, { id: 'x', name: 'X' }] });
  agent.play({ models: [{ complain: 'not logged in' }, { exit: 1 }] });
  expect(await probe()).toMatchObject({ status: 'auth_required', message: '检测到 Antigravity CLI 尚未登录' });
});

test('an agent made with the library of the protocol understands all of it', async () => {
  agent = installAgent(temporaryFolder(), 'gemini', {}, 'protocol-agent.mjs');
  instance = instanceOf('gemini', agent.path);
  const models = [{ id: 'large' }, { id: 'small' }];
  expect(await driver.probe(instance)).toMatchObject({ status: 'ready', version: '7.1', models });
  const { input, kept } = turnOf(instance, {
    modelId: 'small',
    reasoningEffort: 'high',
    onPermissionRequest: async () => ({ outcome: 'selected', optionId: 'yes' }),
  });
  expect(await driver.runChatTurn(input)).toEqual({
    text: expect.stringMatching(/^selected yes: <system_instructions>[\s\S]*继续写/),
    thought: 'small, effort high',
  });
  await kept.client?.close();
});
