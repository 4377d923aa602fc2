/*
 * Starts Codex as a server, asks it for its models in JSON-RPC over stdin and stdout, and turns
 * the answer into model options. The order is fixed: `initialize` goes out with id 1, its answer
 * sets off `initialized` and `model/list` with id 2, and the answer to that ends the exchange. An
 * abort, the time limit, an error answer, too much output or the end of the process ends it early
 * with an empty list.
 */
import { normalizeEffortToken, sortEfforts } from '#shared/reasoning-efforts';
import type { CliModelOption } from '#shared/records/agents';
import { isPlainObject, trimmedText, withoutUndefined } from '#shared/values';
import { attempt } from '../../attempt';
import { type Environment, LineCutter, RunningProgram } from '../../programs';
import { timeLimit } from '../../time-limit';
import { probeFolder } from '../probe-folder';

const CODEX_APP_SERVER_PROBE_TIMEOUT_MS = 8000;
const MAX_PROBE_STDOUT_BYTES = 2 * 1024 * 1024;
const MAX_MODELS = 200;
const END_TIMEOUT = 600;

/** Asks the tool's server for its models. Returns an empty list when anything goes wrong. */
export async function probeCodexAppServerModels(
  commandPath: string,
  env: Environment,
  signal?: AbortSignal,
): Promise<CliModelOption[]> {
  if (signal?.aborted) return [];
  const server = attempt(() => new RunningProgram(commandPath, ['app-server'], { cwd: probeFolder(), env }));
  if (!server) return [];
  const limit = timeLimit(CODEX_APP_SERVER_PROBE_TIMEOUT_MS);
  const models = await listModels(server, signal ? AbortSignal.any([signal, limit]) : limit);
  // Giving up resolves with an empty list instead of rejecting, so the server is closed then too.
  await server.close(END_TIMEOUT);
  return models;
}

function listModels({ child }: RunningProgram, signal: AbortSignal): Promise<CliModelOption[]> {
  const write = (message: object) => child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  const clientInfo = { name: 'lindormel', title: 'Lindormel', version: '0.4.0' };
  return new Promise((resolve) => {
    // Several endings may follow one another, such as `close` after a good answer. Only the first
    // call of resolve counts.
    const giveUp = () => resolve([]);
    const lines = new LineCutter();
    let bytes = 0;
    signal.addEventListener('abort', giveUp, { once: true });
    child.once('error', giveUp).once('close', giveUp);
    // Nobody reads its log, but when the pipe is full the server stands still.
    child.stderr.resume();
    child.stdout.on('data', (piece: string) => {
      bytes += Buffer.byteLength(piece);
      if (bytes > MAX_PROBE_STDOUT_BYTES) return giveUp();
      for (const line of lines.add(piece)) {
        const answer: unknown = attempt(() => JSON.parse(line));
        // A message with a method is the server's own notification or request, and its id could be
        // 1 or 2 by chance.
        if (!isPlainObject(answer) || answer.method || !('result' in answer || 'error' in answer)) continue;
        if (answer.id !== 1 && answer.id !== 2) continue;
        if (answer.error) return giveUp();
        if (answer.id === 2) return resolve(modelsIn(answer.result));
        write({ method: 'initialized', params: {} });
        write({ id: 2, method: 'model/list', params: {} });
      }
    });
    write({ id: 1, method: 'initialize', params: { clientInfo } });
  });
}

function modelsIn(result: unknown): CliModelOption[] {
  // The cut comes before hidden entries and duplicates are dropped, so fewer than 200 may be left
  // of a longer list.
  const listed = isPlainObject(result) && Array.isArray(result.data) ? result.data.slice(0, MAX_MODELS) : [];
  const models = new Map<string, CliModelOption>();
  for (const model of listed.map(parseCodexModelItem)) if (model && !models.has(model.id)) models.set(model.id, model);
  return [...models.values()];
}

function parseCodexModelItem(raw: unknown): CliModelOption | undefined {
  if (!isPlainObject(raw) || raw.hidden === true) return undefined;
  // `model` goes before `id`: with model `a`, id `b` and no displayName, the option has the id `a`
  // and the name `b`.
  const id = trimmedText(raw.model) ?? trimmedText(raw.id);
  if (!id) return undefined;
  const { supportedReasoningEfforts: efforts, defaultReasoningEffort } = raw;
  return withoutUndefined({
    id,
    name: trimmedText(raw.displayName) ?? trimmedText(raw.id) ?? id,
    description: trimmedText(raw.description),
    supportedEfforts: Array.isArray(efforts) ? sortEfforts(efforts.map(effortOf)) : undefined,
    defaultEffort: effortOf(defaultReasoningEffort),
    isDefault: Boolean(raw.isDefault),
    source: 'probed',
  });
}

function effortOf(value: unknown) {
  // An effort comes as a bare word or inside an object: `high` and `{ reasoningEffort: 'high' }`
  // give the same.
  const word = isPlainObject(value) ? value.reasoningEffort : value;
  return typeof word === 'string' ? normalizeEffortToken(word) : undefined;
}
