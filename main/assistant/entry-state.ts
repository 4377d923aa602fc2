import type { AssistantSendPayload } from '#shared/records/assistant';
import type { BookEntry, Emit, RunningTurn } from './entry';

/** How the record of a book changes when a turn begins, and when its turn or its agent ends. */

/** From now on the book is busy, and nothing else may change its conversation. */
export function beginTurn(
  entry: BookEntry,
  requestId: string,
  { activeDocument }: Pick<AssistantSendPayload, 'activeDocument'>,
): RunningTurn {
  entry.lastError = null;
  entry.turn = {
    bookKey: entry.bookKey,
    requestId,
    controller: new AbortController(),
    rights: null,
    documentPath: activeDocument?.relPath,
    textsRead: new Map(),
    begunAt: Date.now(),
    activity: '正在准备创作上下文…',
    partial: '',
    partialThought: '',
    toolSteps: [],
    fileChanges: [],
    kbCitations: [],
    permissions: new Map(),
    pendingScopeSync: false,
  };
  return entry.turn;
}

/** Tells the writer in one line what the turn is doing. */
export function showActivity(turn: RunningTurn, emit: Emit, activity: string): void {
  turn.activity = activity;
  const { bookKey, requestId, toolSteps } = turn;
  emit({ bookKey, type: 'tool_step', requestId, activity, steps: [...toolSteps] });
}

/** Answers every open request for permission with "cancelled". */
export function settlePermissions({ permissions }: RunningTurn): void {
  for (const { resolve } of permissions.values()) resolve({ outcome: 'cancelled' });
  permissions.clear();
}

/** A turn that begins while the agent is still closing finds none, and starts its own. */
export async function closeAgent(entry: BookEntry): Promise<void> {
  const { agent } = entry;
  forgetAgent(entry);
  await agent?.client.close();
}

/** Ends what the entry's agent may do and forgets the agent, whose process the caller closes. */
export function forgetAgent(entry: BookEntry): void {
  entry.agent?.grant.revoke();
  entry.agent = null;
}
