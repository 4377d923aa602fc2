import { randomUUID } from 'node:crypto';
import type { ToolStep } from '#shared/records/assistant';
import type { BookEntry, Emit } from '../entry';
import { showActivity } from '../entry-state';
import { getToolDisplayMeta } from '../tools';
import { McpHttpServer } from './server';
import type { CreateToolContext } from './tool-context';

/** The server of this book. It starts with the first turn of an agent and runs until the program ends. */
export async function ensureEntryMcpServer({ entry, emit }: { entry: BookEntry; emit: Emit }): Promise<{
  url: string;
  server: McpHttpServer;
}> {
  entry.mcpServer ??= new McpHttpServer((name, args) => showToolCall(entry, emit, name, args));
  const server = entry.mcpServer;
  return { url: await server.start(), server };
}

/** Shows the writer what the agent does with the book's tools. */
function showToolCall(entry: BookEntry, emit: Emit, name: string, args: Record<string, unknown>) {
  const { label, targetPath } = getToolDisplayMeta(name, args);
  const step: ToolStep = {
    id: randomUUID(),
    tool: name,
    label,
    ...(targetPath && { targetPath }),
    status: 'running',
  };
  entry.liveToolSteps.push(step);
  showActivity(entry, emit, label);
  return (failure?: string) => {
    const at = entry.liveToolSteps.findIndex(({ id }) => id === step.id);
    // A later turn has steps of its own.
    if (at < 0) return;
    entry.liveToolSteps[at] =
      failure === undefined ? { ...step, status: 'done' } : { ...step, status: 'error', detail: failure };
    showActivity(entry, emit, entry.activity);
  };
}

/**
 * Lets an agent use the book's tools during this turn. An agent that stays between turns keeps one token for as long
 * as it runs, and never writes chapters with it.
 */
export function issueExternalCliMcpGrant({
  entry,
  server,
  isAcpPersistent,
  canReuseAcp,
  signal,
  createToolContext,
}: {
  entry: BookEntry;
  server: McpHttpServer;
  isAcpPersistent: boolean;
  canReuseAcp: boolean;
  signal: AbortSignal;
  createToolContext: CreateToolContext;
}): { token: string; revokeTurnGrant?: () => void } {
  if (!isAcpPersistent) {
    const { activeTurnToken: turn, activeTurnThreadId: thread } = entry;
    const isThisTurn = () => turn !== null && entry.activeTurnToken === turn && entry.activeTurnThreadId === thread;
    const { token, revoke } = server.issueGrant({
      getContext: () => createToolContext(entry, { extraTurnActiveCheck: isThisTurn }),
      getSignal: () => signal,
    });
    return { token, revokeTurnGrant: revoke };
  }
  if (canReuseAcp && entry.acpMcpGrantToken) return { token: entry.acpMcpGrantToken };
  entry.acpMcpGrantRevoke?.();
  const { token, revoke } = server.issueGrant({
    getContext: () =>
      createToolContext(entry, {
        allowManuscriptWrite: false,
        extraTurnActiveCheck: () => entry.acpMcpGrantToken === token,
      }),
    getSignal: () => entry.turnController?.signal,
  });
  entry.acpMcpGrantToken = token;
  entry.acpMcpGrantRevoke = revoke;
  return { token };
}
