import { homedir } from 'node:os';
import { parse, resolve } from 'node:path';
import type { KbConnectorTool } from '#shared/records/connectors';
import { cutText, keepEnd } from '#shared/text/cut';
import { isPlainObject } from '#shared/values';
import { attempt } from '../../attempt';
import { statIfThere } from '../../files';
import { type Environment, LineCutter, RunningProgram, resolveCommandBinary } from '../../programs';
import { decodeChinese } from '../../sources';
import { type Patience, waitAwake } from '../../time-limit';
import { EXTERNAL_KB_MAX_RESPONSE_BYTES, EXTERNAL_KB_TIMEOUT_MS } from '../http-exchange';
import type { KbConnectorRecord } from '../records';
import {
  callTool,
  INITIALIZE_PARAMS,
  INITIALIZED,
  isAnswer,
  listAllowedTools,
  type McpRequest,
  type ToolCall,
} from './session';

/** Of the writer's environment, which may hold secrets, a server gets only what programs need to run. */
const SAFE_STDIO_ENV_KEYS = [
  ...['PATH', 'Path', 'HOME', 'USERPROFILE', 'APPDATA', 'LOCALAPPDATA', 'TMPDIR', 'TEMP', 'TMP', 'SystemRoot'],
  ...['SYSTEMROOT', 'ComSpec', 'COMSPEC', 'LANG', 'LC_ALL', 'LC_CTYPE', 'TERM', 'SSL_CERT_FILE', 'SSL_CERT_DIR'],
  ...['XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'XDG_CACHE_HOME', 'PATHEXT', 'ProgramFiles', 'ProgramData'],
];
/**
 * These launchers fetch the server from the internet when they start it for the first time, and again when there is a
 * newer version or somebody has cleaned the disk. Ended meanwhile, npx even keeps the next start waiting for a minute.
 * On Windows they are often started by another program: `cmd /c npx`.
 */
const FETCHING_LAUNCHER = /^(npx|pnpm|bunx|uvx?|pipx|docker)$/i;
const FETCHING_TIMEOUT_MS = 180_000;
const MAX_LINE_CHARS = 2 * EXTERNAL_KB_MAX_RESPONSE_BYTES;
const MAX_STDERR_BYTES = 4096;
const SHOWN_STDERR_CHARS = 240;
/** What follows the reason when a server ends with an error: the calls that led there, news and advice of npm. */
const AFTER_REASON = /^(?: +at |npm notice|npm error (?:A complete log|404 (?:Note|tarball)|404$)).*\n?/gm;

export const listMcpStdioTools = (connector: KbConnectorRecord, signal?: AbortSignal): Promise<KbConnectorTool[]> =>
  withMcpStdioClient(connector, signal, (request) => listAllowedTools(request));

export const queryMcpStdioTool = (
  connector: KbConnectorRecord,
  call: ToolCall,
  { signal, authToken }: { signal?: AbortSignal; authToken?: string | null } = {},
): Promise<string> =>
  withMcpStdioClient(connector, signal, (request) =>
    callTool(request, { ...call, source: `mcp:${connector.name}`, service: '外部 MCP 服务', authToken }),
  );

/** Starts a server program, opens a session with it and, whatever happens, ends it with all that it has started. */
async function withMcpStdioClient<T>(
  connector: KbConnectorRecord,
  signal: AbortSignal | undefined,
  body: (request: McpRequest) => Promise<T>,
): Promise<T> {
  if (signal?.aborted) throw new Error(CANCELLED);
  const { command = '', args = [] } = connector;
  const isFetching = [command, ...args].some((part) => FETCHING_LAUNCHER.test(parse(part.trim()).name));
  const client = new StdioClient(startServer(connector));
  const cancel = () => client.end(CANCELLED);
  signal?.addEventListener('abort', cancel);
  try {
    await client.request('initialize', INITIALIZE_PARAMS, isFetching ? FETCHING_TIMEOUT_MS : undefined);
    client.send(INITIALIZED);
    return await body(client.request);
  } finally {
    signal?.removeEventListener('abort', cancel);
    client.end('MCP stdio 会话已结束');
  }
}

const CANCELLED = '外部知识库请求已取消';

function startServer({ command: typed = '', args = [], cwd }: KbConnectorRecord): RunningProgram {
  const command = typed.trim();
  if (!command || command.includes('\0')) throw new Error('MCP stdio 启动命令不能为空');
  if (args.some((arg) => arg.includes('\0'))) throw new Error('MCP stdio 参数包含非法空字节');
  const folder = cwd ? resolve(cwd) : homedir();
  if (!statIfThere(folder)?.isDirectory()) throw new Error(`MCP stdio 工作目录不存在: ${folder}`);
  const env = buildSanitizedStdioEnv();
  return new RunningProgram(resolveCommandBinary(command, env) ?? command, args, { cwd: folder, env });
}

function buildSanitizedStdioEnv(): Environment {
  const given = SAFE_STDIO_ENV_KEYS.filter((key) => process.env[key]);
  const env = Object.fromEntries(given.map((key) => [key, process.env[key]]));
  return env.Path && !env.PATH ? { ...env, PATH: env.Path } : env;
}

/** In much text, the last line that names an error tells more than the details and advice behind it. */
function reasonIn(text: string): string {
  const errors = text.length > SHOWN_STDERR_CHARS ? [...text.matchAll(/^.*(Error|reason): /gm)] : [];
  const last = errors.at(-1);
  return last ? cutText(text.slice(last.index), SHOWN_STDERR_CHARS) : keepEnd(text, SHOWN_STDERR_CHARS);
}

interface Pending {
  resolve(result: unknown): void;
  reject(error: Error): void;
  patience: Patience;
}

/** One message is one line of JSON. Whatever else the server prints is passed over. */
class StdioClient {
  readonly #pending = new Map<unknown, Pending>();
  #lastId = 0;
  /** Why no request is answered any more. */
  #ended: string | null = null;

  constructor(private readonly program: RunningProgram) {
    const { child } = program;
    const lines = new LineCutter();
    let lineChars = 0;
    let stderr = '';
    child.stdout.on('data', (piece: string) => {
      if (this.#ended !== null) return;
      const cut = piece.lastIndexOf('\n') + 1;
      lineChars = cut > 0 ? piece.length - cut : lineChars + piece.length;
      for (const line of lines.add(piece)) this.#hear(attempt(() => JSON.parse(line)));
      if (lineChars > MAX_LINE_CHARS) this.end('MCP stdio 输出超过体积上限');
    });
    child.stderr.setEncoding('latin1').on('data', (bytes: string) => {
      stderr = keepEnd(stderr + bytes, MAX_STDERR_BYTES);
    });
    child.on('error', (error: NodeJS.ErrnoException) =>
      this.end(
        error.code === 'ENOENT' ? `找不到启动命令，请检查是否已安装、有无写错（${error.message}）` : error.message,
      ),
    );
    child.once('close', (code, signal) => {
      // The server and its launcher may write in different encodings.
      const printed = stderr.replace(/.+/g, (line) => decodeChinese(Buffer.from(line, 'latin1')));
      const said = reasonIn(printed.replace(AFTER_REASON, '').trim());
      const reason = `MCP stdio 进程提前退出 (code=${code}, signal=${signal})${said && `: ${said}`}`;
      this.#fail(reason, 'MCP stdio 进程已退出');
    });
  }

  readonly request = (method: string, params: object, timeout = EXTERNAL_KB_TIMEOUT_MS): Promise<unknown> =>
    new Promise((resolve, reject) => {
      if (this.#ended !== null) throw new Error(this.#ended);
      const id = ++this.#lastId;
      const tooLate = () => this.#take(id)?.reject(new Error(`MCP stdio 调用 ${method} 超时`));
      this.#pending.set(id, { resolve, reject, patience: waitAwake(timeout, tooLate) });
      this.send({ jsonrpc: '2.0', id, method, params }, (error) => this.#take(id)?.reject(error));
    });

  send(message: object, onError?: (error: Error) => void): void {
    this.program.child.stdin.write(`${JSON.stringify(message)}\n`, (error) => error && onError?.(error));
  }

  end(reason: string): void {
    this.#fail(reason);
    this.program.end();
  }

  #hear(message: unknown): void {
    if (!isAnswer(message)) return;
    const waiting = this.#take(message.id);
    const { error, result } = message;
    const said = isPlainObject(error) ? error.message : undefined;
    if (error) waiting?.reject(new Error(typeof said === 'string' ? said : 'MCP 工具调用失败'));
    else waiting?.resolve(result);
  }

  #take(id: unknown): Pending | undefined {
    const waiting = this.#pending.get(id);
    waiting?.patience.end();
    this.#pending.delete(id);
    return waiting;
  }

  /** `later` is what requests hear that are made afterwards. */
  #fail(reason: string, later = reason): void {
    this.#ended ??= later;
    for (const id of [...this.#pending.keys()]) this.#take(id)?.reject(new Error(reason));
  }
}
