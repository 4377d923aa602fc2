/**
 * Plays an agent tool. The file "<its own path>.json" says what it does, "<its own path>.calls" gets what it is told.
 * Tests install it with `installAgent`, under the name of any tool.
 */
import { spawn } from 'node:child_process';
import { appendFileSync, readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';

const [, self, ...args] = process.argv;
/** Read for each request, as an agent that stays may be given another one. */
const scenario = () => JSON.parse(readFileSync(`${self}.json`, 'utf8'));
const note = (call) => appendFileSync(`${self}.calls`, `${JSON.stringify(call)}\n`);
const write = (text) => new Promise((resolve) => process.stdout.write(text, resolve));
const send = (message) => write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

/** What an agent answers when the scenario doesn't say. */
const RESULTS = {
  initialize: { protocolVersion: 1, agentCapabilities: { mcpCapabilities: { http: true } } },
  'session/new': { sessionId: 'session-1' },
  'session/prompt': { stopReason: 'end_turn' },
};

/** Ignores requests to end. */
const STUBBORN = `process.on('SIGTERM', () => {}); setTimeout(() => {}, 20_000);`;

const waiting = new Map();
let sessionServer;
let lastId = 0;

const actions = {
  print: (text) => write(text),
  line: (value) => write(`${JSON.stringify(value)}\n`),
  complain: (text) => new Promise((resolve) => process.stderr.write(text, resolve)),
  update: (update) => send({ method: 'session/update', params: { sessionId: 'session-1', update } }),
  /** Goes on when the request was answered. */
  ask: async (params) => {
    lastId += 1;
    const id = `ask-${lastId}`;
    await send({ id, method: 'session/request_permission', params });
    await new Promise((resolve) => waiting.set(id, resolve));
  },
  /** Asks so many milliseconds later, whatever it does then. */
  askLater: ({ ms, ...params }) => void setTimeout(() => actions.ask(params), ms),
  /** Uses one of the book's tools, whose server it was told of. */
  tool: async (params) => {
    const { content } = await askBook('tools/call', params);
    note({ tool: params.name, result: content[0].text });
  },
  wait: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
  exit: (code) => process.exit(code),
  hang: () => new Promise((resolve) => setTimeout(resolve, 20_000)),
  flood: async (text) => {
    for (;;) await write(text);
  },
  /** With "inherit" the child keeps the streams of the agent open. */
  leaveChild: (stdio) => {
    const child = spawn(process.execPath, ['-e', STUBBORN], { stdio });
    note({ pid: child.pid });
  },
};

/** Each kind of agent is told of the server in its own way. */
function bookServer() {
  if (sessionServer) return { url: sessionServer.url, authorization: sessionServer.headers[0].value };
  const file = args[args.indexOf('--mcp-config') + 1];
  if (args.includes('--mcp-config')) {
    const { url, headers } = JSON.parse(readFileSync(file, 'utf8')).mcpServers.quilvane;
    return { url, authorization: headers.Authorization };
  }
  const [, url] = /mcp_servers\.quilvane\.url="(.*?)"/.exec(args.join(' '));
  return { url, authorization: `Bearer ${process.env.QUILVANE_CODEX_MCP_TOKEN}` };
}

async function askBook(method, params) {
  const { url, authorization } = bookServer();
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method, params });
  const response = await fetch(url, { method: 'POST', headers: { authorization }, body });
  return (await response.json()).result;
}

async function play(steps, answer) {
  for (const step of steps) {
    const [[action, value]] = Object.entries(step);
    if (action === 'result' || action === 'error') return answer(step);
    await actions[action](value);
  }
  await answer?.();
}

async function receive(line) {
  const message = JSON.parse(line);
  note({ message });
  const { id, method } = message;
  if (method === 'session/new') [sessionServer] = message.params.mcpServers;
  if (!method) return waiting.get(id)?.();
  const answer = (given) => id !== undefined && send({ id, ...(given ?? { result: RESULTS[method] ?? {} }) });
  await play(scenario()[method] ?? [], answer);
  if (method !== 'session/new' || !sessionServer) return;
  // Some agents answer first.
  await askBook('tools/list').then(
    ({ tools }) => note({ tools: tools.length }),
    () => {},
  );
}

note({ args, cwd: process.cwd(), env: process.env, pid: process.pid });
const steps = scenario()[args[0]] ?? scenario().run;
if (!steps || /acp|app-server/.test(args[0])) {
  createInterface({ input: process.stdin }).on('line', receive);
} else {
  let input = '';
  for await (const piece of process.stdin.setEncoding('utf8')) input += piece;
  note({ input });
  await play(steps);
}
