/*
 * Runs whole assistant turns against a local stub server and checks both sides of them: what the
 * caller is told, and what the server was asked. A test puts replies into `server.script`, or sets
 * `server.fallback` where the reply depends on the request, and this has to happen before the turn
 * that needs them. `connect` points a connection at the stub, `run` adds defaults and logs the
 * callbacks in order, and `server.chats` then holds the requests for comparison. Many tests run
 * once for each of the two protocols, as both have to lead to the same result for the caller.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { protocolOf } from '../../../tests/model-protocols';
import { StubModelServer } from '../../../tests/stub-model-server';
import { type EngineToolTable, type EngineTurnOptions, type ResolvedConnection, runEngineAssistantTurn } from '..';

/**
 * A new server for each test keeps requests and unused replies from passing into the next one. It
 * does not exist yet when the tables of `test.each` are read, so these hold changes for `connect`,
 * not finished connections.
 */
let server: StubModelServer;
beforeEach(async () => {
  server = await StubModelServer.start();
});
afterEach(() => server.close());

const ENABLED = { type: 'enabled' };
/**
 * `as const` keeps the two names as literal types, so that they fit the `protocol` of a
 * connection.
 */
const PROTOCOLS = ['openai', 'anthropic'] as const;

/**
 * The id and the stub's address match no vendor in `thinkingFormatOf`, so requests say nothing
 * about thinking unless a test chooses an effort. The name and the key are looked for in messages
 * further down. `changes` come last and win.
 */
const connect = (changes: Partial<ResolvedConnection> = {}): ResolvedConnection => ({
  id: 'mine',
  name: '我的接口',
  protocol: 'openai',
  baseUrl: server.baseUrl,
  model: 'stub',
  apiKey: 'sk-secret-1234',
  hasApiKey: true,
  apiKeyOptional: false,
  ...changes,
});

/** Runs a turn and returns everything that the caller was told, in order. */
async function run(options: Partial<EngineTurnOptions<string>> = {}) {
  // One list for three listeners, so that a test can also compare the order of texts, thoughts and
  // tool steps among each other.
  const log: string[] = [];
  const turn = runEngineAssistantTurn({
    connection: connect(),
    systemPrompt: '你是助手',
    historyMessages: [],
    userPrompt: '你好',
    signal: new AbortController().signal,
    // The options of a test are spread behind these listeners. A test that passes its own
    // `onToolStep` therefore gets no steps in the log.
    onDelta: (text) => log.push(`text ${text}`),
    onThought: (text) => log.push(`thought ${text}`),
    onToolStep: ({ tool, status, label, detail }) =>
      log.push(`${status} ${tool} ${label}${detail ? ` ${detail}` : ''}`),
    ...options,
  });
  // A turn that fails rejects here, and its log is lost; tests of failures look at the error and
  // at the server instead.
  const result = await turn;
  return { ...result, log };
}

/**
 * `path` is required, so a call with `{}` is refused before `execute`. Other properties are not
 * forbidden here; the test that needs this adds `additionalProperties: false`.
 */
const inputSchema = { type: 'object', properties: { path: { type: 'string' } }, required: ['path'] };

/**
 * Both tools share one `execute`, which tells them apart by name. Neither has a `readOnlyHint`;
 * tests for which it matters set it themselves.
 */
function tools(
  execute: EngineToolTable<string>['execute'],
): Pick<EngineTurnOptions<string>, 'toolTable' | 'toolContext'> {
  return {
    toolContext: 'the book',
    toolTable: {
      tools: ['read', 'write'].map((name) => ({ name, description: name, inputSchema })),
      // The path is taken from the arguments as they are, so a call without one shows up in the
      // log as `write undefined`.
      getToolDisplayMeta: (name, { path }) => ({ label: `${name} ${path}` }),
      execute,
    },
  };
}

test.each(PROTOCOLS)(
  '%s: text, thoughts and tools arrive in order, and results go back to the model',
  async (protocol) => {
    // Four calls, each with its own difficulty: the first two share an id, the third has an empty
    // id and lacks its path, and the fourth names a tool that is not in the table.
    server.script.push(
      {
        thinking: ['想一', '想'],
        text: ['我先', '看看'],
        toolCalls: [
          { name: 'read', args: { path: '甲' }, id: 'same' },
          { name: 'write', args: { path: '乙' }, id: 'same' },
          { name: 'write', args: {}, id: '' },
          { name: 'delete', args: { path: '丙' } },
        ],
      },
      { text: '好了' },
    );
    // One tool succeeds with an object and the other throws with a `code`, so a single turn shows
    // both ways in which a result gets back to the model.
    const execute = vi.fn(async (_: string, name: string) => {
      if (name === 'read') return { content: '一\u{1F600}' };
      throw Object.assign(new Error('正文受保护'), { code: 'FORBIDDEN' });
    });
    const { text, thought, log } = await run({ connection: connect({ protocol }), ...tools(execute) });
    expect({ text, thought }).toEqual({ text: '我先看看好了', thought: '想一想' });
    // Tools run one after the other: each "running" is followed by its own "done" or "error"
    // before the next begins. A failed call does not stop those behind it.
    expect(log).toEqual([
      'thought 想一',
      'thought 想',
      'text 我先',
      'text 看看',
      'running read read 甲',
      'done read read 甲',
      'running write write 乙',
      'error write write 乙 FORBIDDEN: 正文受保护',
      'running write write undefined',
      expect.stringContaining('error write write undefined 工具参数无效'),
      'running delete delete 丙',
      'error delete delete 丙 未知工具: delete',
      'text 好了',
    ]);
    // Two of the four calls arrive. `{}` does not fit the schema and `delete` is unknown, so both
    // end before `execute`, though the writer sees them as failed steps.
    expect(execute.mock.calls).toEqual([
      ['the book', 'read', { path: '甲' }, expect.any(AbortSignal)],
      ['the book', 'write', { path: '乙' }, expect.any(AbortSignal)],
    ]);
    const second = JSON.stringify(server.chats[1]?.body.messages);
    // The result is JSON inside a text, and that text stands in messages that were turned into
    // JSON once more. Hence the expected text is escaped a second time.
    expect(second).toContain(JSON.stringify('{"content":"一\u{1F600}"}'));
    expect(second).toContain('FORBIDDEN: 正文受保护');
    // The protocols call the field `tool_call_id` or `tool_use_id`. Four different values show
    // that the repeated id and the empty one were replaced, so each result can be matched to its
    // call.
    expect(new Set(second.match(/"tool_(call|use)_id":"[^"]+"/g)).size).toBe(4);
    expect(server.chats).toHaveLength(2);
  },
);

test('an argument that is null counts as not given, and a list is read also when it is written as a text', async () => {
  const list = { type: 'array', items: { type: 'object' } };
  const flag = { type: 'boolean' };
  const properties = { path: { type: 'string' }, text: { type: 'string' }, limit: { type: 'integer' }, flag, list };
  const execute = vi.fn();
  const { toolTable, toolContext } = tools(execute);
  const schema = { ...inputSchema, properties, additionalProperties: false };
  // The same strict schema for both tools, but `read` is marked as changing nothing. That decides
  // what an unknown field does: `read` runs with `more` in its arguments, while `write` is
  // refused.
  const offered = toolTable!.tools.map((tool) => ({
    ...tool,
    readOnlyHint: tool.name === 'read',
    inputSchema: schema,
  }));
  // Six calls, of which three run. The fifth shows that the schema decides what is converted:
  // `limit` becomes 3, `flag` becomes false and `list` is parsed despite bare quotes and a line
  // break, but `path` stays the text `["乙"]`, as a string is wanted there. The sixth is JSON that
  // was encoded twice.
  server.script.push({
    toolCalls: [
      { name: 'read', args: { path: '甲', text: null, limit: null, more: '' } },
      { name: 'write', args: { path: '甲', more: '' } },
      { name: 'read', args: { path: null } },
      { name: 'read', args: '[]' },
      { name: 'write', args: { path: '["乙"]', limit: '3', flag: 'False', list: '[{"id":"说"好"\n"}]' } },
      { name: 'write', args: JSON.stringify('{"path":"丙"}') },
    ],
  });
  const { log } = await run({ toolContext, toolTable: { ...toolTable!, tools: offered } });
  const all = [
    { path: '甲', more: '' },
    { path: '["乙"]', limit: 3, flag: false, list: [{ id: '说"好"\n' }] },
    { path: '丙' },
  ];
  // The nulls for `text` and `limit` are gone from the first call. By the same rule a null `path`
  // counts as missing, which is why the third call fails.
  expect(execute.mock.calls.map(([, , args]) => args)).toEqual(all);
  expect(log).toContainEqual(expect.stringContaining('error read read undefined 工具参数无效'));
  expect(log).toContainEqual(expect.stringMatching(/^error write write 甲 工具参数无效.*"more"/));
  // The fourth call had a list for arguments, which is no object. It goes back to the model as
  // `{}`, so the history holds valid arguments even for a call that failed.
  const told = server.chats[1]!.body.messages.find(({ role }: { role: string }) => role === 'assistant').tool_calls;
  expect(told[3].function.arguments).toBe('{}');
});

// In the first two rows the end of the object is there, so bare quotes, a stray `{}` in front and
// a comma too many can be read past. The next two lack the closing brace, and a text that was cut
// off must not be written. The last holds two whole objects, and neither is chosen.
test.each([
  ['{"path":"她说："走吧。"\n他问"去哪"，"}', '她说："走吧。"\n他问"去哪"，'],
  ['{}{"path":"\\（["甲"]）",}}', '\\（["甲"]）'],
  ['{"path":"她说："走吧。"', undefined],
  ['{"path":"她说："走吧。', undefined],
  ['{"path":"甲","text":"一"}{"path":"乙","text":"二"}', undefined],
])('arguments are read as they are meant, but not when they were cut off: %s', async (args, path) => {
  server.script.push({ toolCalls: [{ name: 'write', args }] });
  const execute = vi.fn();
  const { log } = await run(tools(execute));
  // An undefined `path` in the table means that the tool must not run at all; the step then fails
  // with a message about the JSON.
  expect(execute.mock.calls.map(([, , given]) => given)).toEqual(path ? [{ path }] : []);
  if (!path) expect(log).toContainEqual(expect.stringContaining('error write write undefined 工具参数不是有效的 JSON'));
});

// The first form has an object where a text with JSON belongs. The second is a single call in
// place of a list, without index or id.
test.each([
  [[{ index: 0, id: 'a', function: { name: 'read', arguments: { path: '甲' } } }]],
  [{ type: 'function', function: { name: 'read', arguments: '{"path":"甲"}' } }],
])('a tool runs also when the server calls it in a form of its own: %j', async (tool_calls) => {
  // The event is written out by hand, because the odd form of `tool_calls` is what is tested here.
  const event = { choices: [{ index: 0, delta: { role: 'assistant', tool_calls } }] };
  server.script.push({ text: '我看看', event, end: 'tool_calls' }, { text: '，好了' });
  const { text, log } = await run(tools(() => 1));
  expect([text, log]).toEqual(['我看看，好了', expect.arrayContaining([expect.stringMatching(/^done \S+ read 甲$/)])]);
  // The message before the last is the model's answer, followed by the tool's result. Whatever
  // form came in, the arguments go back as a text with JSON.
  expect(server.chats[1]!.body.messages.at(-2).tool_calls[0].function.arguments).toBe('{"path":"甲"}');
});

/**
 * The value has bare quotes in both forms. In the tagged one the line breaks around it belong to
 * the markup, so the argument has to come out as `说"好"` without them.
 */
const JSON_CALL = '<tool_call>\n{"name": "write", "arguments": {"path": "说"好""}}\n</tool_call>';
const TAGGED_CALL = '<function=write>\n<parameter=path>\n说"好"\n</parameter>\n</function>';

// Each row is the same call in another notation, so one expected name and one expected argument
// serve for all. The third lacks its first tag, as happens when a server swallows it.
test.each([
  JSON_CALL,
  `<tool_call>\n${TAGGED_CALL}\n</tool_call>`,
  `${TAGGED_CALL}\n</tool_call>`,
  '<tool_call>write\n<arg_key>path</arg_key>\n<arg_value>说"好"</arg_value>\n</tool_call>',
  '<｜DSML｜tool_calls>\n<｜DSML｜invoke name="write">\n<｜DSML｜parameter name="path" string="true">说"好"</｜DSML｜parameter>\n</｜DSML｜invoke>\n</｜DSML｜tool_calls>',
  '<|tool_calls_section_begin|><|tool_call_begin|>functions.write:0<|tool_call_argument_begin|>{"path": "说"好""}<|tool_call_end|><|tool_calls_section_end|>',
  '<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>write<｜tool▁sep｜>{"path": "说"好""}<｜tool▁call▁end｜><｜tool▁calls▁end｜>',
  '<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>function<｜tool▁sep｜>write\n```json\n{"path": "说"好""}\n```<｜tool▁call▁end｜><｜tool▁calls▁end｜>',
])('a tool runs also when the server does not know how its model calls it: %s', async (written) => {
  // Spreading the text sends it character by character, so no marker arrives in one piece. The `<`
  // in `1 < 2` begins no call and has to stay in the text.
  server.script.push({ text: ['1 < 2', ...`。${written}`] }, { text: '好了' });
  const execute = vi.fn();
  expect((await run(tools(execute))).text).toBe('1 < 2。好了');
  expect(execute.mock.calls.map(([, name, args]) => [name, args])).toEqual([['write', { path: '说"好"' }]]);
  // Back at the model the call stands in `tool_calls` and no longer in the text, which keeps just
  // what was said before it.
  expect(server.chats[1]!.body.messages.at(-2)).toMatchObject({ content: '1 < 2。', tool_calls: [{}] });

  // The cut falls one character behind `好`, in the middle of the argument, and the answer ends at
  // its limit. Such a call is reported as invalid and does not run, so the count stays at 1.
  server.script.push({ text: written.slice(0, written.indexOf('好') + 2), tooLong: true }, { text: '好了' });
  expect((await run(tools(execute))).log).toContainEqual(expect.stringContaining('工具参数不是有效的 JSON'));
  expect(execute).toHaveBeenCalledTimes(1);
});

test('a call in thoughts counts when nothing else was said, and text about calls is text', async () => {
  const execute = vi.fn();
  // Each thought holds the same call twice, yet it runs once: two forms give two executions.
  for (const call of [JSON_CALL, TAGGED_CALL]) {
    server.script.push({ thinking: `想${call}${call}\n` }, { text: '好了' });
    expect((await run(tools(execute))).text).toBe('好了');
  }
  expect(execute).toHaveBeenCalledTimes(2);
  const about = '它写 <tool_call>{"name": "x"}</tool_call>，';
  // None of these replies may start a tool: a call with more text behind it, one in the thoughts
  // of an answer that also says something, and a marker that belongs to thoughts which end at
  // `</think>`.
  for (const reply of [
    { text: about },
    { thinking: JSON_CALL, text: about },
    { text: ['想<tool_call>', `</think>${about}`] },
  ]) {
    server.script.push(reply);
    expect((await run(tools(execute))).text).toBe(about);
  }
  // `停` has to arrive as a piece of its own. What may be a call is held back for a while, but a
  // hundred characters further on the text must be flowing again.
  server.script.push({ text: [about, '雨'.repeat(100), '停'] });
  expect((await run(tools(execute))).log).toContain('text 停');
  // A call inside a code block with text after it is an example for the writer, and stays in the
  // answer word for word.
  const example = `我会写：\n\`\`\`\n${JSON_CALL}\n\`\`\`\n再告诉你。`;
  server.script.push({ text: example });
  expect((await run(tools(execute))).text).toBe(example);
  // This turn has no tools, so even a perfect call is text.
  server.script.push({ text: JSON_CALL });
  expect((await run()).text).toBe(JSON_CALL);
  expect(execute).toHaveBeenCalledTimes(2);
});

test.each(PROTOCOLS)('%s: an answer that became too long says so', async (protocol) => {
  // The limit goes by several names, depending on the vendor and on what ran out. The text so far
  // is kept and each of them leads to the same note behind it.
  for (const end of [{ tooLong: true }, { end: 'MAX_TOKENS' }, { end: 'model_context_window_exceeded' }]) {
    server.script.push({ thinking: '想', text: '她推开门', ...end });
    const { text } = await run({ connection: connect({ protocol }) });
    expect(text).toBe('她推开门\n\n（回答达到长度上限，没有写完。可以发送「继续」，或调低思考强度）');
  }
});

test('the tools of the last round run, and both the model and the writer are told that it was the last', async () => {
  // The fallback asks for a tool every time, so nothing but the limit on rounds can end this turn.
  server.fallback = () => ({ text: '再看', toolCalls: [{ name: 'read', args: { path: '甲' } }] });
  const execute = vi.fn(() => 1);
  const { text } = await run({ ...tools(execute), maxToolRounds: 2 });
  expect(text).toBe('再看再看\n\n（已达到单轮工具调用上限，请继续发送指令以推进下一步）');
  // With a limit of 2 there are two requests and two runs: the tool of the second answer still
  // runs, although its result is not sent any more.
  expect([server.chats.length, execute.mock.calls.length]).toEqual([2, 2]);
  // The second request is the last one allowed, so the result of the first tool, `1`, carries a
  // note that one reply is left.
  expect(server.chats[1]!.body.messages.at(-1).content).toMatch(/^1\n\n（本轮只剩这一次回复/);
  // A limit of 0 still asks once, which makes three requests together with the two before.
  await run({ ...tools(execute), maxToolRounds: 0 });
  expect(server.chats).toHaveLength(3);
});

test('each step has an id of its own, also where the server repeats those of the calls', async () => {
  const toolCalls = [{ id: 'call_0', name: 'read', args: { path: '甲' } }];
  // Both answers use `call_0`. If steps took that id over, the set below would have one entry
  // instead of two, and the display would mix up the steps.
  server.script.push({ toolCalls }, { toolCalls }, { text: '好了' });
  const done = new Set<string>();
  await run({ ...tools(() => 1), onToolStep: ({ id, status }) => status === 'done' && done.add(id) });
  expect(done.size).toBe(2);
});

test('the same change is not made twice in a row', async () => {
  const write = (path: string) => ({ toolCalls: [{ name: 'write', args: { path } }] });
  // The second `甲` repeats a change that has just been made and is skipped. `坏` failed the first
  // time, so trying again is fair. The last `甲` runs because another call came in between.
  server.script.push(write('甲'), write('甲'), write('坏'), write('坏'), write('甲'), { text: '好了' });
  const execute = vi.fn((_, _name, { path }) => {
    if (path === '坏') throw new Error('坏了');
  });
  const { toolTable, toolContext } = tools(execute);
  // The rule is for tools that change something, so both are marked as such.
  const changing = toolTable!.tools.map((tool) => ({ ...tool, readOnlyHint: false }));
  expect((await run({ toolContext, toolTable: { ...toolTable!, tools: changing } })).text).toBe('好了');
  expect(execute.mock.calls.map(([, , { path }]) => path)).toEqual(['甲', '坏', '坏', '甲']);
  // The third request follows the skipped call. The model is told that nothing was done again,
  // since it would otherwise take the answer for a fresh result.
  expect(server.chats[2]!.body.messages.at(-1).content).toContain('没有再执行');
});

test('what the model refuses is asked for once in a turn', async () => {
  const toolCalls = [{ name: 'read', args: { path: '甲' } }];
  // The first request is refused and the second, with `none`, is taken. The third and fourth have
  // to begin with what was learned; if each round started over, there would be more than four
  // requests.
  server.fallback = ({ body }) => {
    const message = 'Function tools with reasoning_effort are not supported for this model.';
    if (body.reasoning_effort !== 'none') return { status: 400, json: { error: { message } } };
    return server.chats.length < 4 ? { toolCalls } : { text: '好了' };
  };
  expect((await run(tools(() => 1))).text).toBe('好了');
  expect(server.chats).toHaveLength(4);
  // This refusal holds whatever is sent. `withoutRefused` alone would go in circles here, as it
  // sets the effort to `none`, then drops it, then sets it again, so the turn has to stop by
  // itself and tell the reason.
  server.fallback = () => ({ status: 400, json: { error: { message: 'tools and reasoning_effort' } } });
  await expect(run(tools(() => 1))).rejects.toThrow('tools and reasoning_effort');
});

test('thoughts in the form of OpenRouter go back to it whole', async () => {
  const type = 'reasoning.text';
  const secret = { type: 'reasoning.encrypted', data: 'x', id: 'a' };
  // Texts join until a signature closes them: `想` and `一` become one entry, and the next `想`
  // begins another. The two encrypted entries are equal, but each is whole and neither may be
  // dropped.
  server.script.push({
    details: [
      { type, text: '想' },
      { type, text: '一' },
      { type, signature: 's' },
      { type, text: '想' },
      secret,
      secret,
    ],
    toolCalls: [{ name: 'read', args: { path: '甲' } }],
  });
  await run(tools(() => 1));
  // Index 2 is the model's answer, behind the system prompt and the question.
  expect(server.chats[1]?.body.messages[2].reasoning_details).toEqual([
    { type, text: '想一', signature: 's' },
    { type, text: '想' },
    secret,
    secret,
  ]);
});

// Some models put a namespace before a tool's name or a channel marker behind it. The plain name
// is used for the step as well as in the history, so the model does not see its odd form
// confirmed.
test.each(['functions.write', 'default_api:write', 'write<|channel|>commentary'])(
  'the name %s is known',
  async (name) => {
    server.script.push({ toolCalls: [{ name, args: { path: '甲' } }] });
    expect((await run(tools(() => 1))).log).toContain('done write write 甲');
    expect(server.chats[1]!.body.messages.at(-2).tool_calls[0].function.name).toBe('write');
  },
);

test.each(PROTOCOLS)('%s: Claude keeps what each step of a task sends again', async (protocol) => {
  server.script.push({ toolCalls: [{ name: 'write', args: { path: '甲' } }] });
  await run({ connection: connect({ protocol }), ...tools(() => 1) });
  // Two requests with two places each, the system prompt and the last message, give four values.
  // In OpenAI's protocol there is no `system` field, so an empty list stands for it.
  const asked = server.chats.map(({ body: { system = [], messages } }) => [system, messages.at(-1).content]);
  const isKept = asked
    .flat()
    .map((content) => JSON.stringify(content).includes('"cache_control":{"type":"ephemeral"}'));
  // By Anthropic's protocol all four places are marked for the cache. By the other none is, since
  // the field is not part of it.
  expect(isKept).toEqual(Array(4).fill(protocol === 'anthropic'));
});

test.each(PROTOCOLS)('%s: line breaks alone do not go back to the model', async (protocol) => {
  server.script.push({ text: '\n\n', toolCalls: [{ name: 'read', args: { path: '甲' } }] });
  await run({ connection: connect({ protocol }), ...tools(() => 1) });
  // The tool returns `1`, so a line break anywhere in the messages could come only from the blank
  // text beside the call.
  expect(JSON.stringify(server.chats[1]!.body.messages)).not.toContain('\\n');
});

test('offers only the allowed tools', async () => {
  server.script.push({ toolCalls: [{ name: 'write', args: { path: '甲' } }] });
  const execute = vi.fn();
  // `write` is in the table but not allowed in this turn. A model that asks for it anyway gets the
  // same answer as for a tool that does not exist.
  const { log } = await run({ ...tools(execute), allowedToolNames: ['read'] });
  expect(server.chats[0]?.body.tools.map((tool: { function: { name: string } }) => tool.function.name)).toEqual([
    'read',
  ]);
  expect(log).toContain('error write write 甲 未知工具: write');
  expect(execute).not.toHaveBeenCalled();
});

test.each(PROTOCOLS)('%s: the history becomes one that every vendor accepts', async (protocol) => {
  // The history breaks several rules at once: it begins with an answer, has a blank answer, and
  // contains half of a surrogate pair, which `slice` leaves behind when it cuts the emoji in two.
  await run({
    connection: connect({ protocol }),
    historyMessages: [
      { role: 'assistant', content: '开场' },
      { role: 'user', content: '一' },
      { role: 'assistant', content: ' ' },
      { role: 'user', content: '二\u{1F600}'.slice(0, -1) },
      { role: 'assistant', content: '答' },
    ],
  });
  const { system, messages } = server.chats[0]!.body;
  // Content is a text or a list of parts, depending on the protocol. A `|` in the comparison would
  // show that a message has more than one part.
  const sent = messages.map(({ role, content }: { role: string; content: string | { text: string }[] }) => [
    role,
    typeof content === 'string' ? content : content.map(({ text }) => text).join('|'),
  ]);
  const systemPrompt = protocol === 'anthropic' ? [] : [['system', '你是助手']];
  if (protocol === 'anthropic') expect(system).toMatchObject([{ text: '你是助手' }]);
  // A question goes in front, so that the first message is the user's. The blank answer is
  // dropped, and the two questions around it become one with a note in between, which keeps the
  // roles alternating. The broken character becomes U+FFFD.
  expect(sent).toEqual([
    ...systemPrompt,
    ['user', '（此前的对话已省略）'],
    ['assistant', '开场'],
    ['user', '一\n\n（以上没有得到回答，请以下面的消息为准）\n\n二\uFFFD'],
    ['assistant', '答'],
    ['user', '你好'],
  ]);
});

test.each([
  [401, '我的接口 鉴权失败（401/403），请检查 API Key 是否有效。'],
  [402, '我的接口 账户余额不足（HTTP 402）。'],
  [429, '我的接口 请求过于频繁或触发限流（HTTP 429），请稍后重试。'],
  [500, '模型接口请求失败（我的接口）：HTTP 500: 坏了 ***'],
])('HTTP %i fails at once, without the key in the message', async (status, message) => {
  // The server repeats the key in its message. In the row for 500, where that message is shown,
  // `***` has to stand in its place.
  const json = { error: { type: 'error', message: '坏了 sk-secret-1234' }, type: 'error' };
  server.fallback = () => ({ status, json });
  for (const protocol of PROTOCOLS) await expect(run({ connection: connect({ protocol }) })).rejects.toThrow(message);
  // Some services with Anthropic's protocol want the key in another header.
  expect(server.chats).toHaveLength(status === 401 ? 3 : 2);
});

test.each(PROTOCOLS)('a task that is under way waits for a busy service, by %s', async (protocol) => {
  // A `retry-after` of 0 keeps the test from waiting. The first request has been answered with a
  // tool call, so giving up now would lose work; this is why the two refusals are waited out.
  const busy = { status: 429, headers: { 'retry-after': '0' }, json: { error: { message: 'Too many requests' } } };
  const read = { toolCalls: [{ name: 'read', args: { path: '甲' } }] };
  server.script.push(read, busy, busy, { text: '读完了' });
  const options = { connection: connect({ protocol }), ...tools(async () => '雨') };
  expect((await run(options)).text).toBe('读完了');

  // An hour is too long to wait, even for a task under way, so the writer gets the message at
  // once.
  server.script.push(read, { ...busy, headers: { 'retry-after': '3600' } });
  await expect(run(options)).rejects.toThrow('请稍后重试');
});

test('a task that is under way survives an answer that breaks off, or fails, before it says anything', async () => {
  const read = { toolCalls: [{ name: 'read', args: { path: '甲' } }] };
  // Both failures come after a thought but before any text or call, so asking again repeats
  // nothing that the writer has read as an answer. In `busy` the error arrives inside a stream
  // that began as a success.
  const lost = { thinking: '想', cut: true };
  const busy = { thinking: '想', event: { error: { code: '1305', message: '模型当前访问量过大，请您稍后再试' } } };
  server.script.push(read, lost, read, busy, { text: '读完了' });
  const execute = vi.fn(() => 1);
  expect((await run(tools(execute))).text).toBe('读完了');
  // Each `read` ran once: the repeated requests after `lost` and `busy` did not run the earlier
  // tools again.
  expect(execute).toHaveBeenCalledTimes(2);

  // Two losses in a row are too many, and the second one is told as an error.
  server.script.push(read, lost, lost);
  await expect(run(tools(execute))).rejects.toMatchObject({ code: 'STREAM_TRUNCATED' });
});

// Vendors report an empty account with quite different statuses. The message names HTTP 402 in
// each case, whatever status came, so the writer is not sent to check the key or to wait.
test.each([
  [403, { code: 30001, message: 'Sorry, your account balance is insufficient' }],
  [403, { error: { code: 'AccountOverdueError', message: 'Your account has an overdue balance.' } }],
  [403, { error: { code: 'AllocationQuota.FreeTierOnly', message: 'The free tier has been exhausted.' } }],
  [403, { error: { message: 'token quota is not enough, token remain quota: 0' } }],
  [401, { error: { message: '该令牌额度已用尽 TokenStatusExhausted[sk-a***b]' } }],
  [429, { error: { code: '1113', message: '余额不足或无可用资源包,请充值。' } }],
  [429, { error: { code: 'insufficient_quota', message: 'You exceeded your current quota.' } }],
  [400, { error: { code: 'Arrearage', message: 'Please make sure your account is in good standing.' } }],
  [400, { type: 'error', error: { type: 'x', message: 'Your credit balance is too low.' } }],
])('HTTP %i with %j is about money', async (status, json) => {
  server.fallback = () => ({ status, json });
  for (const protocol of PROTOCOLS) {
    await expect(run({ connection: connect({ protocol }) })).rejects.toThrow('我的接口 账户余额不足（HTTP 402）。');
  }
});

// A 403 does not by itself mean a bad key. The first two rows have reasons of their own, which
// must be told; the third is about the key and gets that advice.
test.each([
  ['Country, region, or territory not supported', 'HTTP 403: Country, region, or territory not supported'],
  ['该模型需要实名认证', '模型接口请求失败（我的接口）：HTTP 403: 该模型需要实名认证'],
  ['Your API key does not have permission to use the specified resource.', '请检查 API Key 是否有效'],
])('after the refusal “%s” the writer looks for the right thing', async (message, told) => {
  // The same message comes once in OpenAI's form and once with its fields at the top level, one
  // for each of the two runs.
  server.script.push({ status: 403, json: { error: { message } } }, { status: 403, json: { code: 1, message } });
  await expect(run()).rejects.toThrow(told);
  await expect(run()).rejects.toThrow(told);
});

// The words decide, not the status: the complaint about a missing user query comes as a 500 and
// gets the same advice on the context length as the 400s do.
test.each([
  [400, 'registry.ollama.ai/library/gemma3:4b does not support tools', '请换一个支持工具调用的模型'],
  [404, 'No endpoints found that support tool use.', '请换一个支持工具调用的模型'],
  [400, '"auto" tool choice requires --enable-auto-tool-choice to be set', '请换一个支持工具调用的模型'],
  [400, "This model's maximum context length is 8192 tokens.", '可以在它的设置里调大'],
  [400, 'The number of tokens to keep is greater than the context length.', '可以在它的设置里调大'],
  [400, 'prompt is too long: 210000 tokens > 200000 maximum', '可以在它的设置里调大'],
  [500, 'no user query found in messages', '可以在它的设置里调大'],
  [400, 'length of prompt_tokens (40000) must be less than max_seq_len (32768).', '可以在它的设置里调大'],
  [400, 'Content Exists Risk', '内容审查不接受'],
  [404, 'model "qwen2.5:14b" not found, try pulling it first', '请先下载'],
  [500, 'model requires more system memory (12.0 GiB) than is available (8.1 GiB)', '内存不够'],
])('HTTP %i with “%s” comes with advice', async (status, message, advice) => {
  server.script.push({ status, json: { error: { message } } });
  await expect(run(tools(() => 1))).rejects.toThrow(advice);
});

test('no advice comes from the words of the writer, which some servers repeat', async () => {
  // `input` is a piece of the request that the server sends back. Its "high risk" could be taken
  // for the words of a content filter; the `$` below makes sure that nothing follows the real
  // reason.
  const detail = [{ msg: 'Extra inputs are not permitted', input: 'a high risk job' }];
  server.script.push({ status: 422, json: { detail } });
  await expect(run()).rejects.toThrow(/Extra inputs are not permitted$/);
});

// In the first row the tags are split over pieces and a lone `<` is no tag. In the third the
// answer ends with half a tag, which still belongs to the thoughts. In the sixth the first tag is
// missing, so text that was already passed on is taken back. In the last one just the first
// closing tag counts, and the second is text.
test.each([
  [['\n<th', 'ink>想', '一<想</thi', 'nk>\n', '\n雨停了', '。'], '想一<想', '雨停了。'],
  [['<think></think>雨'], '', '雨'],
  [['<think>想了太久</th'], '想了太久</th', ''],
  [['<thi'], '', '<thi'],
  [['雨<think>停</think>'], '', '雨<think>停</think>'],
  [['想一', '<想\n</thi', 'nk>\n', '\n雨停了', '。'], '想一<想\n', '雨停了。'],
  [['</think>\n雨</think>'], '', '雨</think>'],
])('thoughts that come as text before a tag are no text: %j', async (pieces, thought, text) => {
  const toolCalls = [{ name: 'read', args: { path: '甲' } }];
  // The pieces are the second of three answers. `先看` from the first must survive when the text of
  // the second is taken back.
  server.script.push({ text: '先看', toolCalls }, { text: pieces, toolCalls }, { text: '。' });
  expect(await run(tools(() => 1))).toMatchObject({ thought, text: `先看${text}。` });
  // The last two messages are the second answer and its tool's result. The thoughts have to go
  // back in their own field, without tags, and not as part of the text.
  const [message] = server.chats[2]!.body.messages.slice(-2);
  expect([message.reasoning_content ?? '', message.content ?? '']).toEqual([thought, text]);
});

test.each(PROTOCOLS)('%s: an error in the vendor’s own form is told too', async (protocol) => {
  server.script.push({ status: 400, json: { code: 20012, message: '模型不存在' } });
  await expect(run({ connection: connect({ protocol }) })).rejects.toThrow(/HTTP 400: .*模型不存在/);
  // A relay puts the vendor's own error into `raw` as a text with JSON. That inner message says
  // what is wrong, so it replaces the general one.
  const metadata = { raw: JSON.stringify({ error: { message: '不支持 "工具"' } }) };
  server.script.push({ status: 400, json: { error: { message: 'Provider returned error', metadata } } });
  await expect(run({ connection: connect({ protocol }) })).rejects.toThrow(/HTTP 400: 不支持 "工具"$/);
});

test.each([
  { error: { message: '显存 "不足"', type: 'server_error', code: 500 } },
  { object: 'error', message: '显存 "不足"', code: 500 },
  { error: 'server_error', message: '显存 "不足"' },
  { error: '显存 "不足"' },
  { object: 'chat.completion.chunk', choices: null, usage: {}, error: '显存 "不足"' },
  {
    choices: [],
    error: { message: 'Provider returned error', metadata: { raw: JSON.stringify({ message: '显存 "不足"' }) } },
  },
])('of the error %j in a stream or in place of one its reason is told', async (event) => {
  // Each error comes once behind half an answer and once in place of a stream. In the second case
  // `eventOfWhole` finds no message in it, and `fetchStream` throws the whole text, from which the
  // reason still has to be read.
  for (const reply of [{ text: '半', event }, { json: event }]) {
    server.script.push(reply);
    await expect(run()).rejects.toThrow(/^模型接口请求失败（我的接口）：显存 "不足"$/);
  }
});

// The first event equals one of the errors above except for its `error` field, so an empty
// `choices` alone must not count as a failure.
test.each([
  { object: 'chat.completion.chunk', choices: null, usage: {} },
  { object: 'chat.completion.chunk' },
  { id: 'usage-1', usage: {} },
  { type: 'ping' },
  null,
])('the event %j says nothing, and the answer goes on', async (event) => {
  server.script.push({ text: '雨停了', event });
  expect((await run()).text).toBe('雨停了');
});

test('an answer may come as a whole, with its tools', async () => {
  const { whole } = protocolOf('/chat/completions');
  const toolCalls = ['甲', '乙'].map((path) => ({ name: 'read', args: { path } }));
  // `eventOfWhole` turns such an answer into a single event whose delta is the whole message, so
  // thoughts, text and both calls come at once.
  server.script.push(
    { json: whole({ thinking: '想', text: '我看看', toolCalls }) },
    { json: whole({ text: '，好了' }) },
  );
  const { text, thought, log } = await run(tools(() => 1));
  expect([text, thought]).toEqual(['我看看，好了', '想']);
  expect(log).toEqual(expect.arrayContaining(['done read read 甲', 'done read read 乙']));
});

test.each(PROTOCOLS)('%s: an answer that ends with a plain [DONE] is whole', async (protocol) => {
  const toolCalls = [{ name: 'read', args: { path: '甲' } }];
  // `end: null` leaves out the reason to end. The second request is made all the same, which shows
  // that the first answer counted as whole and its tool ran.
  server.script.push({ text: '我看看', toolCalls, end: null }, { text: '，好了', end: null });
  expect((await run({ connection: connect({ protocol }), ...tools(() => 1) })).text).toBe('我看看，好了');
});

test.each(PROTOCOLS)(
  '%s: an answer has ended when the server says so, not when it closes the connection',
  async (protocol) => {
    server.script.push({ text: '雨停了', staysOpen: true });
    expect((await run({ connection: connect({ protocol }) })).text).toBe('雨停了');
    // The server keeps the connection open, so it is up to this side to close it. The server
    // notices a little later, hence the waiting.
    await vi.waitFor(() => expect(server.chats[0]?.aborted).toBe(true));
  },
);

test.each(PROTOCOLS)('%s: a stream that was cut off is no answer, and its tools do not run', async (protocol) => {
  const execute = vi.fn();
  // Where no key is needed people type any letter, which stands in other words, too.
  const connection = connect({ protocol, apiKey: 'a' });
  for (const cut of [true, 'broken'] as const) {
    server.script.push({ text: '半', toolCalls: [{ name: 'read', args: { path: '甲' } }], delay: 20, cut });
    await expect(run({ connection, ...tools(execute) })).rejects.toMatchObject({ code: 'STREAM_TRUNCATED' });
  }
  // Whatever had arrived of the call, nothing may be changed on the strength of an answer that
  // never ended.
  expect(execute).not.toHaveBeenCalled();
});

test.each(['', 'null'])('the reason to end “%s” is none', async (finish_reason) => {
  server.script.push({ event: { choices: [{ delta: { content: '半' }, finish_reason }] }, cut: true });
  await expect(run()).rejects.toMatchObject({ code: 'STREAM_TRUNCATED' });
  // The real reason comes first and an empty one, or the word `null`, behind it. The pattern in
  // `soundEvents` matches neither, so `length` stays and the note about the limit appears.
  server.script.push({ text: '雨', event: { choices: [{ delta: {}, finish_reason: 'length' }] }, end: finish_reason });
  expect((await run()).text).toMatch(/^雨\n\n（回答达到长度上限/);
});

test('an answer is whole without a blank line at its end, and a task survives one that is lost before its first word', async () => {
  // There is no blank line behind the event, so a parser would not see it as ended. `flush` in
  // `soundEvents` adds the blank line when the data is valid JSON.
  const says = (delta: object, finish_reason: string) =>
    `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason }] })}`;
  const call = { index: 0, id: 'a', type: 'function', function: { name: 'read', arguments: '{"path":"甲"}' } };
  // Among so many blanks, a careless search for the last event would take minutes.
  const blanks = `data:${' '.repeat(500_000)}\nid: 1\n`;
  // Each request takes the next answer: a tool call, then a connection that breaks, then the text.
  // The second request is repeated because the task is under way.
  const answers = [says({ tool_calls: [call] }, 'tool_calls'), null, blanks + says({ content: '雨' }, 'stop')];
  const odd = createServer((_, response) => {
    const answer = answers.shift();
    // The headers go out first, so the client sees a success whose body is lost, not a server that
    // cannot be reached.
    response.flushHeaders();
    if (answer) response.end(answer);
    else setTimeout(() => response.destroy(), 50);
  });
  await new Promise<void>((resolve) => odd.listen(0, '127.0.0.1', resolve));
  const { port } = odd.address() as AddressInfo;
  const connection = connect({ baseUrl: `http://127.0.0.1:${port}/v1` });
  expect((await run({ connection, ...tools(() => 1) })).text).toBe('雨');
  odd.close();
});

// Reasons that speak of trouble at the service count as a cut-off answer, the others as its
// content filter. In both cases the turn fails and does not return the half text as finished.
test.each([
  ['insufficient_system_resource', '截断'],
  ['network_error', '截断'],
  ['sensitive', '模型接口请求失败（我的接口）：服务方的内容审查中断了回答'],
  ['content_filter', '内容审查'],
  ['SAFETY', '内容审查'],
  ['RECITATION', '内容审查'],
])('an answer that the vendor ends with “%s” is not whole', async (end, message) => {
  server.script.push({ text: '半', end });
  await expect(run()).rejects.toThrow(message);
});

test.each(PROTOCOLS)('%s: a stream is known by its text, whatever the server calls it', async (protocol) => {
  // `fetchStream` looks at the first piece: events do not begin with a bracket, so they are passed
  // on as a stream in spite of the JSON type.
  server.script.push({ text: ['雨', '停了'], contentType: 'application/json' });
  expect(await run({ connection: connect({ protocol }) })).toMatchObject({ text: '雨停了' });
});

test.each(PROTOCOLS)('%s: of what a service sends in place of a stream only so much is read', async (protocol) => {
  // Each character takes three bytes, so this is about 3 MB, far above the 512 KB that are read of
  // an answer that is not a stream.
  server.script.push({ json: { msg: '错'.repeat(1_000_000) } });
  await expect(run({ connection: connect({ protocol }) })).rejects.toThrow('服务返回的内容过长，已停止接收');
});

test.each(PROTOCOLS)('%s: the key does not follow a redirect', async (protocol) => {
  const other = await StubModelServer.start();
  // A 307 asks for the same method and body at the new address, so following it would send the
  // question there as well.
  server.script.push({ status: 307, headers: { location: `${other.baseUrl}/chat/completions` } });
  await expect(run({ connection: connect({ protocol }) })).rejects.toThrow('模型接口请求失败（我的接口）');
  expect(other.requests).toEqual([]);
  await other.close();
});

test.each(PROTOCOLS)('%s: that a server cannot be reached is said in Chinese', async (protocol) => {
  // Starting a server and closing it gives an address where nothing listens any more.
  const gone = await StubModelServer.start();
  const { baseUrl } = gone;
  await gone.close();
  await expect(run({ connection: connect({ protocol, baseUrl }) })).rejects.toThrow(
    '连不上服务，请检查网络和接口地址（connect ECONNREFUSED',
  );
});

test('a model that writes without end is stopped', async () => {
  // That makes 300000 characters, and the promise never resolves, so the stream stays open and
  // nothing but the limit can end the turn.
  server.script.push({ text: Array(300).fill('雨'.repeat(1000)), hold: new Promise(() => {}) });
  await expect(run()).rejects.toThrow('模型接口请求失败（我的接口）：回答过长，已停止');
  await vi.waitFor(() => expect(server.chats[0]?.aborted).toBe(true));
});

// The limit has to hold for many small calls as well as for one huge argument, and it must take
// effect before the first tool runs.
test.each([
  ['thousands of tools at once', 3000, 'a'],
  ['a tool with a megabyte of arguments', 1, 'a'.repeat(1_000_000)],
])('a model that wants %s gets none', async (_, length, path) => {
  const execute = vi.fn();
  server.script.push({ toolCalls: Array.from({ length }, () => ({ name: 'read', args: { path } })) });
  await expect(run(tools(execute))).rejects.toThrow('回答过长，已停止');
  expect(execute).not.toHaveBeenCalled();
});

// The first row exceeds the 2 MB for a single event, as a character takes three bytes. The second
// has 100 × 10000 characters, exactly `MAX_THOUGHT_CHARS`, and passes; 110 pieces are too many.
test.each([
  ['3 MB at once', ['想'.repeat(1_000_000)], '服务返回的内容过长'],
  ['3 MB in pieces', Array<string>(100).fill('想'.repeat(10_000)), null],
  ['more in pieces', Array<string>(110).fill('想'.repeat(10_000)), '回答过长，已停止'],
])('thoughts of %s', async (_, thinking, failure) => {
  server.script.push({ thinking, text: '好' });
  const answer = run();
  if (failure) await expect(answer).rejects.toThrow(failure);
  else expect((await answer).text).toBe('好');
});

test('thoughts in the form of OpenRouter end too', async () => {
  // `collectThoughts` counts each piece as JSON, 10035 characters here, so the limit of 1000000 is
  // passed at the 100th piece.
  const details = Array(110).fill({ type: 'reasoning.text', text: '想'.repeat(10_000) });
  server.script.push({ details, text: '好' });
  await expect(run()).rejects.toThrow('回答过长，已停止');
});

test('an abort ends the turn also while a tool takes its time', async () => {
  const abort = new AbortController();
  server.script.push({ toolCalls: [{ name: 'read', args: { path: '甲' } }] });
  // The tool ignores its signal and never settles. The abort comes just after it has started, so
  // the turn has to end without waiting for it.
  const execute = () => {
    setTimeout(() => abort.abort(new Error('已停止')));
    return new Promise(() => {});
  };
  await expect(run({ signal: abort.signal, ...tools(execute) })).rejects.toThrow('已停止');
});

test('an abort rejects with its own reason and ends the request', async () => {
  const stopped = new Error('已停止');
  const abort = new AbortController();
  server.script.push({ text: '半', hold: new Promise(() => {}) });
  // `toBe` asks for the very same object: callers can recognize their own reason, as it is not
  // wrapped in another error.
  await expect(run({ signal: abort.signal, onDelta: () => abort.abort(stopped) })).rejects.toBe(stopped);
  await vi.waitFor(() => expect(server.chats[0]?.aborted).toBe(true));
  // The signal is already aborted, so this turn fails before it sends anything, and the count
  // stays at one request.
  await expect(run({ signal: abort.signal })).rejects.toBe(stopped);
  expect(server.chats).toHaveLength(1);
});

// The second key has a full-width digit, and the blank model name is empty once trimmed. Each
// fault is found before the first request, which is why `requests` has to be empty.
test.each([
  [{ apiKey: '', hasApiKey: false }, '尚未配置 我的接口 的 API 密钥，请在「设置 → API 接口」填写后重试。'],
  [{ apiKey: 'sk-１' }, 'API 密钥中混入了不能识别的字符，请重新复制。'],
  [{ model: ' ' }, '尚未配置 我的接口 的模型名称，请在设置中心填写后重试。'],
  [{ baseUrl: 'http://example.com' }, '模型平台 Base URL 无效: http://example.com'],
])('asks nobody with a connection like %o', async (changes, message) => {
  await expect(run({ connection: connect(changes) })).rejects.toThrow(message);
  expect(server.requests).toEqual([]);
});

test('a server that needs no key gets a placeholder', async () => {
  // `apiKeyOptional` is still false here; it is the protocol that makes the empty key acceptable.
  await run({ connection: connect({ protocol: 'ollama', apiKey: '', hasApiKey: false }) });
  expect(server.chats[0]?.headers.authorization).toBe('Bearer plain-sentry');
});

// `o3-mini` is known to think, but the endpoint is not known to take the field, so nothing is sent
// without a chosen effort. `ultra` becomes `max`, which each vendor names differently: `xhigh` for
// OpenAI's field, `high` for DeepSeek, `max` for adaptive Claude models. Version 4 of Claude gets
// a budget instead, which raises the limit to 8192 + 2048 = 10240.
test.each([
  [{}, undefined, {}],
  [{ model: 'o3-mini' }, undefined, {}],
  [{}, 'ultra', { reasoning_effort: 'xhigh' }],
  [{}, 'off', { reasoning_effort: 'none' }],
  [{ id: 'deepseek', model: 'deepseek-chat' }, undefined, {}],
  [{ id: 'deepseek', model: 'deepseek-reasoner' }, undefined, { thinking: ENABLED, reasoning_effort: 'medium' }],
  [{ id: 'deepseek' }, 'max', { thinking: ENABLED, reasoning_effort: 'high' }],
  [{ id: 'deepseek' }, 'off', { thinking: { type: 'disabled' } }],
  [{ id: 'zhipu' }, 'low', { thinking: ENABLED }],
  [{ id: 'dashscope' }, 'off', { enable_thinking: false }],
  [{ id: 'openrouter' }, 'max', { reasoning: { effort: 'xhigh' } }],
  [{ protocol: 'anthropic', model: 'claude-sonnet-4-20250514' }, undefined, {}],
  [
    { protocol: 'anthropic', model: 'claude-sonnet-4-20250514' },
    'low',
    { max_tokens: 8192 + 2048, thinking: { ...ENABLED, budget_tokens: 2048 } },
  ],
  [
    { protocol: 'anthropic', model: 'claude-sonnet-4-6' },
    'ultra',
    { thinking: { type: 'adaptive' }, output_config: { effort: 'max' } },
  ],
  [
    { protocol: 'anthropic', model: 'claude-fable-5-1' },
    'low',
    { thinking: { type: 'adaptive' }, output_config: { effort: 'low' } },
  ],
  [
    { protocol: 'anthropic', model: 'Claude-4-8-Opus' },
    'low',
    { thinking: { type: 'adaptive' }, output_config: { effort: 'low' } },
  ],
] as const)('%o with the effort %s sends %o', async (changes, reasoningEffort, fields) => {
  await run({ connection: connect(changes), reasoningEffort });
  // The fields that do not depend on the effort are set aside and the rest is compared as a whole,
  // so a field too many fails the test just like a missing one.
  const { model, stream, system, messages, ...settings } = server.chats[0]!.body;
  expect(settings).toEqual({ max_tokens: 8192, ...fields });
});
