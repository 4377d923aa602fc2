import { randomUUID } from 'node:crypto';
import type { ToolStep } from '#shared/records/assistant';
import type { BookEntry, Emit } from '../entry';
import { showActivity } from '../entry-state';
import { getToolDisplayMeta } from '../tools';
import { type McpGrant, McpHttpServer } from './server';
import type { CreateToolContext } from './tool-context';

/** The server of this book. It starts with the first turn of an agent and runs until the program ends. */
export async function ensureEntryMcpServer(
  entry: BookEntry,
  emit: Emit,
): Promise<{ url: string; server: McpHttpServer }> {
  entry.mcpServer ??= new McpHttpServer((name, args) => showToolCall(entry, emit, name, args));
  const server = entry.mcpServer;
  return { url: await server.start(), server };
}

/** Shows the writer what the agent does with the book's tools. Between turns nobody looks. */
function showToolCall(entry: BookEntry, emit: Emit, name: string, args: Record<string, unknown>) {
  const { turn } = entry;
  if (!turn) return () => {};
  const { label, targetPath } = getToolDisplayMeta(name, args);
  const step: ToolStep = {
    id: randomUUID(),
    tool: name,
    label,
    ...(targetPath && { targetPath }),
    status: 'running',
  };
  const at = turn.toolSteps.push(step) - 1;
  showActivity(turn, emit, label);
  return (failure?: string) => {
    turn.toolSteps[at] =
      failure === undefined ? { ...step, status: 'done' } : { ...step, status: 'error', detail: failure };
    if (entry.turn === turn) showActivity(turn, emit, turn.activity);
  };
}

/** Lets an agent use the book's tools for as long as this turn lasts. */
export function grantForTurn(server: McpHttpServer, entry: BookEntry, createToolContext: CreateToolContext): McpGrant {
  const context = createToolContext(entry);
  return server.issueGrant({ getContext: () => context, getSignal: () => entry.turn?.controller.signal });
}

/** Lets an agent that stays between turns use the book's tools for as long as it runs. It never writes chapters. */
export function grantForAgent(server: McpHttpServer, entry: BookEntry, createToolContext: CreateToolContext): McpGrant {
  return server.issueGrant({
    getContext: () => createToolContext(entry, { allowManuscriptWrite: false }),
    getSignal: () => entry.turn?.controller.signal,
  });
}
