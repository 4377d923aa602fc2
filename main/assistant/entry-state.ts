import type { BookEntry, Emit } from './entry';

/** How the record of a book changes when a turn begins and ends, and when its agent is closed. */

/** From now on the book is busy, and nothing else may change its conversation. */
export function initEntryTurnGuard(entry: BookEntry, requestId: string, turnController: AbortController): void {
  Object.assign(entry, { busy: true, requestId, turnController, activity: '正在准备创作上下文…', lastError: null });
  clearLiveAnswer(entry);
}

/** Leaves what was streamed, which a command keeps until the next turn. */
export function clearEntryTurnGuard(entry: BookEntry): void {
  entry.busy = false;
  entry.requestId = null;
  entry.turnController = null;
  entry.activeTurnToken = null;
  entry.activeTurnThreadId = null;
  entry.activeTurnAllowManuscriptWrite = false;
  entry.activeTurnEffectiveSkillIds = [];
  entry.activeTurnDocumentPath = undefined;
  entry.activeTurnTextsRead = new Map();
  entry.activity = '';
}

export function clearLiveAnswer(entry: BookEntry): void {
  entry.partial = '';
  entry.partialThought = '';
  entry.liveToolSteps = [];
  entry.liveFileChanges = [];
  entry.liveKbCitations = [];
}

/** Tells the writer in one line what the running turn is doing. */
export function showActivity(entry: BookEntry, emit: Emit, activity: string): void {
  entry.activity = activity;
  const { bookKey, requestId, liveToolSteps } = entry;
  if (requestId) emit({ bookKey, type: 'tool_step', requestId, activity, steps: [...liveToolSteps] });
}

/** Answers every open request for permission with "cancelled". */
export function settlePermissions({ pendingPermissions }: BookEntry): void {
  for (const { resolve } of pendingPermissions.values()) resolve({ outcome: 'cancelled' });
  pendingPermissions.clear();
}

/** A turn that begins while the agent is still closing finds none, and starts its own. */
export async function closeEntryAcpClient(entry: BookEntry): Promise<void> {
  const { acpClient } = entry;
  forgetAcpClient(entry);
  await acpClient?.close();
}

/** Ends what the entry's agent may do and forgets the agent, whose process the caller closes. */
export function forgetAcpClient(entry: BookEntry): void {
  entry.acpMcpGrantRevoke?.();
  entry.acpMcpGrantRevoke = null;
  entry.acpMcpGrantToken = null;
  entry.acpClient = null;
  entry.acpSessionId = null;
  entry.acpHarnessId = null;
  entry.acpLaunchFingerprint = null;
}
