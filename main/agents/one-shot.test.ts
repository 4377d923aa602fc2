import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { CustomCliConfig } from '#shared/records/settings';
import { installAgent, type Scenario } from '../../tests/agents/install';
import { expansionOf, instanceOf, turnOf } from '../../tests/agents/turn';
import { temporaryFolder } from '../../tests/temporary-folder';
import { ClaudeCliDriver } from './claude/driver';
import { CodexCliDriver } from './codex/driver';
import type { CliDriver, CliTurnInput } from './driver';
import { HeadlessTemplateDriver, resolveHeadlessArgs } from './headless-driver';

/** The tools that run once for each answer. */

let home: string;
let tool: ReturnType<typeof installAgent>;

beforeEach(() => {
  home = temporaryFolder();
  tool = installAgent(home, 'tool');
});

/**
 * Logins and settings are looked up below HOME, so those of the person who runs the tests play no
 * part. Of the real environment only PATH is handed on.
 */
const env = (more = {}) => ({ HOME: home, PATH: process.env.PATH, ...more });
const prints = (...lines: unknown[]): Scenario => ({ run: lines.map((line) => ({ line })) });
/**
 * Lays all recorded calls over each other, so where several hold the same field, the last one
 * counts.
 */
const call = () => Object.assign({}, ...tool.calls());
/**
 * Without "{{prompt}}" among the arguments, the prompt goes to standard input. With "{{system}}"
 * among them, the instructions are left out of that prompt.
 */
const CUSTOM: CustomCliConfig = {
  id: 'mine',
  name: 'Mine',
  command: 'mine',
  protocol: 'headless-cli',
  args: ['--model', '{{model}}', '--say={{system}}'],
  customModels: [],
};

async function turn(driver: CliDriver, id: string, scenario: Scenario, given: Partial<CliTurnInput> = {}) {
  tool.play(scenario);
  const { input, heard } = turnOf(instanceOf(id, tool.path, id === 'mine' ? CUSTOM : undefined), given);
  const answer = await driver.runChatTurn(input);
  // Holds for each turn that succeeds: the pieces told along the way add up to the answer that is
  // returned. A driver that tells a repeated text twice fails here, even if its final answer is
  // right.
  expect([heard.text.trim(), heard.thought.trim()]).toEqual([answer.text, answer.thought]);
  return { ...answer, steps: heard.steps.map(({ id, label, status }) => [id, label, status]) };
}

test('Claude Code gets the book through a file that only the writer can read, and no other tools', async () => {
  const driver = new ClaudeCliDriver(env());
  const { instance, ...given } = turnOf(instanceOf('claude', tool.path)).input;
  await turn(driver, 'claude', { run: [] }, { ...given, modelId: 'opus', reasoningEffort: 'ultra' });
  const { args, input, cwd, env: variables } = call();
  // The name of the file differs from run to run, so it is taken out from behind "--mcp-config",
  // and the other arguments can be compared as a whole.
  const file = args.splice(6, 1)[0];
  expect(args).toEqual([
    ...['-p', '--output-format', 'stream-json', '--verbose', '--include-partial-messages', '--mcp-config'],
    ...['--strict-mcp-config', '--allowedTools', 'mcp__quilvane', '--permission-mode', 'default'],
    ...['--tools', '', '--model', 'opus', '--effort', 'max'],
  ]);
  expect(variables.CLAUDE_CODE_DISABLE_ATTACHMENTS).toBe('1');
  expect(file).toMatch(/qv-claude-mcp-\w+\/mcp-config\.json$/);
  expect(existsSync(join(file, '..'))).toBe(false);
  expect([cwd, input]).toEqual([given.cwd, expect.stringContaining('【作者本轮消息】\nLong ago\n\n继续写')]);
  // A name that begins with a dash would be read by the tool as an option of its own.
  const refused = turn(driver, 'claude', { run: [] }, { modelId: '-rf' });
  await expect(refused).rejects.toThrow('模型名称包含不安全字符或格式无效：-rf');

  const { input: expansion } = expansionOf(instance, { reasoningEffort: 'off' });
  await driver.runExpansion(expansion);
  const last = call();
  // The first five arguments are not looked at. The effort "off" leaves no "--effort" behind, and
  // there is no file with servers, as a passage is written without the book's tools.
  expect(last.args.slice(5)).toEqual(['--tools', '', '--strict-mcp-config', '--no-session-persistence']);
  expect(last.input).toBe('Fill the gap.\n\n严禁调用任何工具或修改文件，只输出扩写正文。\n\n{"task":"雨夜"}');
});

const stream = (event: object) => ({ type: 'stream_event', event });
const delta = (given: object) => stream({ type: 'content_block_delta', delta: given });
const says = (text: string) => delta({ type: 'text_delta', text });
const thinks = (thinking: string) => delta({ type: 'thinking_delta', thinking });
const starts = (id: string) => stream({ type: 'message_start', message: { id } });
/**
 * A message repeats as a whole what may have been streamed before, and the id tells which one. It
 * can be undefined, for the case of a tool that gives none.
 */
const message = (id: string | undefined, ...content: object[]) => ({ type: 'assistant', message: { id, content } });
const text = (value: string) => ({ type: 'text', text: value });
const RETRY = { type: 'system', subtype: 'api_retry', attempt: 1, error_status: null };
const RECONNECTED = ['running', 'done'].map((status) => ['reconnecting', '重新连接模型服务', status]);
const thinking = (value: string) => ({ type: 'thinking', thinking: value });

// The same words can arrive as pieces, as a whole message and as the result, and must be told
// once. After a broken connection, message "b" begins anew with 雨停 while 雨 is already told, so
// only 停 is added. After a tool has answered, what came before is finished, and 雨停 is added in
// full behind 先读。 A late whole message adds only what its pieces lacked: "one more" after "one"
// gives "more", in a paragraph of its own as "two" has come between.
test.each<[what: string, lines: unknown[], answer: object]>([
  [
    'streamed and repeated',
    [says('雨'), says('停'), message('m', text('雨停')), { type: 'result', result: '雨停' }],
    { text: '雨停' },
  ],
  [
    'told message by message',
    [message('a', text('雨')), message('a', text('雨停')), message('b', text('天亮'))],
    { text: '雨停\n\n天亮' },
  ],
  [
    'begun anew, as the connection broke',
    [starts('a'), says('雨'), stream({ type: 'message_stop' }), RETRY, RETRY, starts('b'), says('雨停')],
    { text: '雨停', steps: RECONNECTED },
  ],
  [
    'written on after a tool, for which the service was busy',
    [starts('a'), says('先读。'), { type: 'user', message: { content: [] } }, RETRY, starts('b'), says('雨停')],
    { text: '先读。雨停' },
  ],
  ['told at the end', [{ type: 'result', result: ' 雨停 ' }, 'no JSON object', { type: 'system' }], { text: '雨停' }],
  [
    'thought aloud',
    [starts('a'), thinks('one'), message('a', thinking('one, two')), message('a', thinking('one, two'))],
    { thought: 'one, two' },
  ],
  [
    'thought twice',
    [starts('a'), thinks('one'), starts('b'), thinks('two'), message('a', thinking('one more'))],
    { thought: 'one\n\ntwo\n\nmore' },
  ],
  [
    'thought without an id',
    [thinks('one'), stream({ type: 'message_stop' }), message(undefined, thinking('one!')), thinks('two')],
    { thought: 'one!\n\ntwo' },
  ],
  [
    'found with tools',
    [
      message('a', { type: 'tool_use', id: 't1', name: 'search' }, { type: 'tool_use', id: 't2', name: 'read' }),
      {
        type: 'user',
        message: { content: [1, 2].map((n) => ({ type: 'tool_result', tool_use_id: `t${n}`, is_error: true })) },
      },
      { type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: 'unknown' }] } },
    ],
    {
      steps: [
        ['t1', '调用工具: search', 'running'],
        ['t2', '调用工具: read', 'running'],
        ['t1', '调用工具: search', 'error'],
      ],
    },
  ],
])('an answer of Claude Code that is %s is told once', async (_, lines, answer) => {
  // A string is printed as it stands, so that a line can be played that is not JSON.
  const scenario = { run: lines.map((line) => (typeof line === 'string' ? { print: `${line}\n` } : { line })) };
  expect(await turn(new ClaudeCliDriver(env()), 'claude', scenario)).toMatchObject(answer);
});

test('Codex gets the book through its configuration, its token in the environment, and no other servers', async () => {
  mkdirSync(join(home, '.codex'));
  // The servers are named in three ways: as a key of the table, as the start of a dotted key, and
  // as a quoted header in which the dot belongs to the name. The one in the remark must not count.
  // The number is larger than JavaScript can hold exactly, and reading the file must not fail over
  // it.
  const config =
    'limit = 9223372036854775807\n[mcp_servers]\nmail = {}\n# old = {}\nweb.env.KEY = ""\n[mcp_servers."a.b"]\n';
  writeFileSync(join(home, '.codex/config.toml'), config);
  // Expected for chats and for single passages alike. The names of the servers are quoted, as
  // "a.b" without quotes would mean a table "b" inside "a".
  const confined = [
    ...['exec', '--json', '--sandbox', 'read-only', '-c', 'approval_policy="never"', '-c', 'features.shell_tool=false'],
    ...['-c', 'features.view_image=false', '-c', 'features.apps=false', '-c', 'features.plugins=false'],
    ...['-c', 'analytics.enabled=false'],
    ...['-c', 'mcp_servers={"mail"={enabled=false},"web"={enabled=false},"a.b"={enabled=false}}'],
  ];
  const driver = new CodexCliDriver(env({ MOONSHOT_API_KEY: 'secret' }));
  await turn(driver, 'codex', { run: [] }, { modelId: 'gpt-5', reasoningEffort: 'xhigh' });
  // The arguments name only the variable, and the token itself stands in the environment, since
  // other programs on the computer can often read the arguments of a process.
  expect(call()).toMatchObject({
    args: [
      ...[...confined, '--skip-git-repo-check'],
      ...['-c', 'mcp_servers.quilvane.url="http://127.0.0.1:1/mcp"'],
      ...['-c', 'mcp_servers.quilvane.bearer_token_env_var="QUILVANE_CODEX_MCP_TOKEN"'],
      ...['-c', 'mcp_servers.quilvane.default_tools_approval_mode="approve"'],
      ...['-c', 'tool_output_token_limit=100000'],
      ...['-m', 'gpt-5', '-c', 'model_reasoning_effort=xhigh'],
    ],
    env: { QUILVANE_CODEX_MCP_TOKEN: 'secret-token' },
  });
  expect(call().env.MOONSHOT_API_KEY).toBeUndefined();
  const { input } = expansionOf(instanceOf('codex', tool.path), { modelId: 'gpt-5' });
  expect(await driver.runExpansion(input)).toEqual({ text: '', model: 'gpt-5', provider: 'codex' });
  expect(call().args).toEqual([...confined, '--ephemeral', '--skip-git-repo-check', '-m', 'gpt-5']);
});

const item = (type: string, given: object) => ({
  type: `item.${type}`,
  item: { id: 'i', type: 'agent_message', ...given },
});
/**
 * The command has 65 characters, of which the label of the step keeps 48: "grep " and 43 times
 * "x".
 */
const command = { id: 'c', type: 'command_execution', command: `grep ${'x'.repeat(60)}` };

// Item "i" grows from 雨 to 雨停了, so only 停了 is added, and its completion with the same text adds
// nothing. When it then says 天亮, which does not continue the old text, that follows directly. Item
// "j" begins a new paragraph. The error at the start becomes a step and does not fail the turn, as
// an answer follows.
test('an answer of Codex that grows is told once, with the tools it used', async () => {
  const answer = await turn(
    new CodexCliDriver(env()),
    'codex',
    prints(
      { type: 'error', message: 'Reconnecting... 1/5' },
      item('completed', { id: 'r1', type: 'reasoning', text: 'one.' }),
      item('completed', { id: 'r2', type: 'reasoning', text: 'two.' }),
      item('started', command),
      item('completed', { ...command, exit_code: 1 }),
      item('completed', { id: 'm', type: 'mcp_tool_call', tool: 'read_file' }),
      item('updated', { text: '雨' }),
      item('updated', { text: '雨停了' }),
      item('completed', { text: '雨停了' }),
      item('completed', { text: '天亮' }),
      item('completed', { id: 'j', text: '鸟叫了' }),
    ),
  );
  const label = `终端命令: grep ${'x'.repeat(43)}`;
  const steps = [...RECONNECTED, ['c', label, 'running'], ['c', label, 'error'], ['m', '调用 MCP: read_file', 'done']];
  expect(answer).toEqual({ text: '雨停了天亮\n\n鸟叫了', thought: 'one.two.', steps });
});

/**
 * Functions, because the home is not set yet when this object is made.
 */
const drivers = {
  claude: () => new ClaudeCliDriver(env()),
  codex: () => new CodexCliDriver(env()),
  mine: () => new HeadlessTemplateDriver(),
};
const LOGIN = {
  claude: '（请在终端运行 claude 完成登录后重试）',
  codex: '（请在终端运行 codex login 完成登录后重试）',
  mine: '',
};

test.each(['claude', 'codex', 'mine'] as const)('%s says why it failed', async (id) => {
  // Turns both endings into a string: the answer as JSON, or the message of the error.
  const outcome = (scenario: Scenario, given?: Partial<CliTurnInput>) =>
    turn(drivers[id](), id, scenario, given).then(JSON.stringify, (error) => error.message);
  expect(await outcome(prints({ type: 'error', message: 'HTTP 401' }))).toBe(`HTTP 401${LOGIN[id]}`);
  expect(await outcome({ run: [{ complain: ' no space \n' }, { exit: 3 }] })).toBe('no space');
  // Half a JSON line is no answer and nothing was complained about, so the exit code is the only
  // reason left to tell.
  expect(await outcome({ run: [{ print: '{"half' }, { exit: 3 }] })).toContain('退出码 3');
  // What it has left behind keeps its streams open.
  const finished = { run: [{ leaveChild: 'inherit' }, { line: { text: '' } }, { exit: 0 }] } satisfies Scenario;
  // The tool itself has ended, so the turn must not wait until the streams close.
  expect(await outcome(finished)).toContain('"text":""');
  expect(await outcome({ run: [{ hang: true }] }, { signal: AbortSignal.timeout(500) })).toBe('操作已取消');
  // Cancelling has to end the process too, and not only the promise.
  await tool.hasEnded();
});

test.each(['claude', 'codex', 'mine'] as const)('%s says that it is at work on a passage', async (id) => {
  // Only intervals are faked. The process and its streams go on in real time, so the expansion can
  // still finish.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  tool.play({ run: [] });
  const { input, chunks } = expansionOf(instanceOf(id, tool.path));
  const written = drivers[id]().runExpansion(input);
  // Nothing is awaited since the expansion was started, so a driver has to set its interval before
  // it first waits for something. The 20 seconds bring two empty pieces, which say that it is at
  // work without adding text.
  vi.advanceTimersByTime(20_000);
  expect(chunks).toEqual(['', '']);
  await written;
  // An interval that stayed behind would go on sending pieces after the passage is done.
  expect(vi.getTimerCount()).toBe(0);
});

test('Claude Code is ended when it goes on trying with a key that is refused', async () => {
  const retry = (attempt: number) => ({ type: 'system', subtype: 'api_retry', attempt, error_status: 401 });
  // The program hangs after the third attempt and would never end by itself, so the error can only
  // come from the driver giving up. A retry without a status, as in RETRY, is waited for instead.
  const scenario = { run: [...[1, 2, 3].map((attempt) => ({ line: retry(attempt) })), { hang: true }] };
  await expect(turn(drivers.claude(), 'claude', scenario as Scenario)).rejects.toThrow(LOGIN.claude);
});

test('Codex says in words why the service refused a request', async () => {
  const message = JSON.stringify({ error: { message: 'too long' } });
  const failed = turn(drivers.codex(), 'codex', prints({ type: 'turn.failed', error: { message } }));
  // The service's answer is JSON inside a string. The pattern covers the whole message, where a
  // plain string would also be found within the raw JSON.
  await expect(failed).rejects.toThrow(/^too long$/);
});

// The same kind of event is a mere step when an answer follows it.
test('a transient error of Codex counts when no answer came', async () => {
  const failed = turn(drivers.codex(), 'codex', prints({ type: 'error', message: 'Reconnecting' }));
  await expect(failed).rejects.toThrow('Reconnecting');
});

test("the writer's own tool is asked in its own way and answers in any", async () => {
  const driver = new HeadlessTemplateDriver();
  // The first piece has no visible character and is held back until 雨 shows that the output is
  // plain text. The blanks around the answer are trimmed, the line break within it stays.
  expect(await turn(driver, 'mine', { run: [{ print: ' \n' }, { print: ' 雨\n' }, { print: '停' }] })).toMatchObject({
    text: '雨\n停',
  });
  const { args, input } = call();
  // No model is chosen, so "{{model}}" goes together with the "--model" before it.
  expect(args).toEqual(['--say=Help the writer.']);
  expect([input.includes('继续写'), input.includes('Help the writer.')]).toEqual([true, false]);
  // The first visible character is "{", so the output is read line by line. "plain" is taken as
  // text with its line break, the object without a known field adds nothing, and the last object
  // counts although it comes in two parts and without a line break.
  const lines = [{ print: '\n{"delta":{"text":"雨"}}\nplain\n{"other":1}\n{"text":' }, { print: '"停"}' }];
  expect(await turn(driver, 'mine', { run: lines })).toMatchObject({ text: '雨plain\n停' });
  // A result is used only when no other text has come.
  expect(await turn(driver, 'mine', prints({ result: '雨停' }))).toMatchObject({ text: '雨停' });

  // The arguments for expansions take the place of the usual ones. They hold the prompt, so
  // standard input stays empty, and they have no "{{system}}", so the instructions stand at the
  // start of the prompt.
  const instance = instanceOf('mine', tool.path, { ...CUSTOM, expansionArgs: ['-m={{model}}', '{{prompt}}'] });
  const { input: expansion } = expansionOf(instance, { modelId: 'small' });
  expect(await driver.runExpansion(expansion)).toMatchObject({ model: 'small', provider: 'mine' });
  expect(call()).toMatchObject({ args: ['-m=small', expect.stringMatching(/^Fill the gap\.[^}]*雨夜"}$/)], input: '' });
});

test("the writer's own tool is told the model by the name that the writer gave it", async () => {
  const own = { customModels: ['qwen-max', 'qwen-plus'], defaultModel: 'qwen-plus' };
  const instance = instanceOf('mine', tool.path, { ...CUSTOM, ...own });
  instance.probe = await new HeadlessTemplateDriver().probe(instance);
  for (const modelId of ['qwen', 'typed', '__cli_default__']) {
    tool.play({ run: [] });
    await new HeadlessTemplateDriver().runChatTurn(turnOf(instance, { modelId }).input);
  }
  // Leaves out recorded calls without a model, such as the question for the version. The name
  // "typed" is on no list and is passed on as it is, and the choice of the tool's default becomes
  // the writer's own default.
  const named = tool.calls().flatMap(({ args }) => (args?.[0] === '--model' ? [args[1]] : []));
  expect(named).toEqual(['qwen-max', 'typed', 'qwen-plus']);
});

// A prompt may have 30,000 characters. 三 is the last answer and keeps its 7,000, while 一 and 二 are
// cut to about 1,200 each. Beside 21,000 characters both are too much (30,400), but without 二 it
// is 29,200. Beside 22,000 even 一 alone is too much (30,200), so only 三 stays. The earlier context
// "Long ago" goes before any message does.
test.each([
  [21_000, '一三雨'],
  [22_000, '三雨'],
])('of a conversation that is too long for an argument beside %i characters, its end stays', async (length, kept) => {
  const instance = instanceOf('mine', tool.path, { ...CUSTOM, args: ['-p', '{{prompt}}'] });
  const historyMessages = ['一', '二', '三'].map((word) => ({
    role: 'assistant' as const,
    content: word.repeat(7000),
  }));
  tool.play({ '-p': [] });
  const { input } = turnOf(instance, { historyMessages, userPrompt: '雨'.repeat(length) });
  await new HeadlessTemplateDriver().runChatTurn(input);
  // Looks for long runs of one character, and the set makes one of each, in the order of the
  // prompt.
  const told = call().args[1]!.match(/Long ago|(一|二|三|雨)(?=\1{99})/g);
  expect([...new Set(told)].join('')).toBe(kept);
});

// The placeholders are filled in one pass, so "{{model}}" inside the prompt stays, as does "$&",
// which a plain replacement string would expand. Without a model, "--MODEL={{model}}" and a lone
// "{{model}}" vanish, but "x{{model}}" keeps its "x".
test.each<[template: string[], model: string | undefined, args: string[]]>([
  [['--model', '{{model}}', '-p', '{{prompt}}'], undefined, ['-p', 'explain {{model}} $&']],
  [['--MODEL={{model}}', '{{model}}', 'x{{model}}'], undefined, ['x']],
  [['-m', '{{model}}', '--model={{model}}'], 'pro', ['-m', 'pro', '--model=pro']],
  [['{{system}}|{{prompt}}'], undefined, ['be {{prompt}}|explain {{model}} $&']],
])('fills the template %j', (template, model, args) => {
  const tokens = { prompt: 'explain {{model}} $&', system: 'be {{prompt}}', model };
  expect(resolveHeadlessArgs(template, tokens)).toEqual(args);
});

test('a probe of Codex asks its server for the models', async () => {
  const driver = new CodexCliDriver(env());
  const probe = () => driver.probe(instanceOf('codex', tool.path));
  const version = [{ print: 'codex 1.2\nmore\n' }];
  tool.play({ '--version': version });
  expect(await probe()).toMatchObject({ status: 'auth_required', version: 'codex 1.2', models: [] });
  mkdirSync(join(home, '.codex'));
  // That the file exists is enough to count as logged in. Its content is not looked at.
  writeFileSync(join(home, '.codex/auth.json'), '{}');
  // Expected are two models: the hidden one and the second "a" are dropped. The effort "minimal"
  // becomes "low", "med" becomes "medium", and "odd" is left out.
  const models = [
    { model: 'hidden', hidden: true },
    { id: 'a', supportedReasoningEfforts: [{ reasoningEffort: 'high' }, 'minimal', 'odd'] },
    { model: 'b', displayName: 'B', isDefault: true, defaultReasoningEffort: 'med' },
    { id: 'a' },
  ];
  // Its log is longer than what waits in a pipe.
  const log = { complain: 'log\n'.repeat(200_000) };
  tool.play({ '--version': version, 'model/list': [log, { result: { data: models } }] });
  expect(await probe()).toMatchObject({
    status: 'ready',
    defaultModelId: 'b',
    models: [
      { id: 'a', name: 'a', supportedEfforts: ['low', 'high'], isDefault: false },
      { id: 'b', name: 'B', defaultEffort: 'medium' },
    ],
  });
  // The server has to be greeted, and told that the greeting has arrived, before it is asked for
  // anything.
  expect(tool.requests().map(([method]) => method)).toEqual(['initialize', 'initialized', 'model/list']);
  // A list that fails does not make the tool unusable, whereas a failed question for the version
  // does.
  tool.play({ '--version': version, 'model/list': [{ exit: 1 }] });
  expect(await probe()).toMatchObject({ status: 'ready', message: '已就绪（未探测到模型列表，可手动输入模型）' });
  tool.play({ '--version': [{ complain: 'broken\n' }, { exit: 1 }] });
  expect(await probe()).toMatchObject({ status: 'error', message: 'broken' });
  await tool.hasEnded();
});

test('a probe of Claude Code asks the provider for the models, else the settings of the tool', async () => {
  // The server reads this variable at each request, so the test can change the answer later. The
  // entry "-x" and the number are left out of the list.
  let answer = JSON.stringify({ data: [{ id: 'opus', display_name: 'Opus' }, { id: '-x' }, { id: 'haiku' }, 1] });
  const server = createServer(({ url, headers }, response) => {
    // The address given below already ends in "/v1/" and the key has blanks around it. Only a
    // request with one "/v1" and the trimmed key gets status 200.
    response.statusCode = url === '/v1/models' && headers['x-api-key'] === 'key' ? 200 : 404;
    response.end(answer);
  });
  // With port 0 the system picks a free one, so the address is known only afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  mkdirSync(join(home, '.claude'));
  writeFileSync(join(home, '.claude/settings.json'), '{"model":" haiku "}');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/`;
  const driver = new ClaudeCliDriver(env({ ANTHROPIC_API_KEY: ' key ', ANTHROPIC_BASE_URL: address }));
  const probe = () => driver.probe(instanceOf('claude', tool.path));
  expect(await probe()).toMatchObject({
    status: 'ready',
    defaultModelId: 'haiku',
    models: [
      { id: 'opus', name: 'Opus' },
      { id: 'haiku', isDefault: true },
    ],
  });
  // Blanks at the end leave the JSON valid, so it is the size alone, now above 512 KiB, that makes
  // the probe drop the list. What remains is the one model from the settings.
  answer += ' '.repeat(512 * 1024);
  expect(await probe()).toMatchObject({ defaultModelId: 'haiku', message: '已就绪 · 1 个模型' });
});
