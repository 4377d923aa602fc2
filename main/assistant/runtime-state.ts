import type { BookRuntimeState } from '#shared/records/assistant';
import type { AppSettings } from '#shared/records/settings';
import { withoutUndefined } from '#shared/values';
import type { BookEntry, RunningTurn } from './entry';
import type { AssistantServices, Later } from './given';
import { getManuscriptEditPermissionState, type ManuscriptPermissionStore } from './manuscript-permission';
import type { AssistantModeStore } from './modes';
import { buildTargetIdentity, type ResolvedAssistantTarget, resolveAssistantTarget } from './targets';
import { DEFAULT_ASSISTANT_MODE_ID } from './threads';

interface Stores {
  services: AssistantServices;
  modes: AssistantModeStore;
  permissions: ManuscriptPermissionStore;
}

/**
 * Asks others for what the state needs of them. The returned function builds the state of the moment in which it is
 * called, so that whatever else changes meanwhile is in it.
 */
export async function prepareRuntimeState(stores: Stores, entry: BookEntry): Promise<() => BookRuntimeState> {
  const settings = stores.services.settings.load();
  const [resolved, activeKbCount] = await Promise.all([
    resolveAssistantTarget(stores.services, settings),
    countActiveKnowledge(stores.services, entry.bookKey),
  ]);
  return () => buildBookRuntimeState(stores, entry, { settings, resolved, activeKbCount });
}

function buildBookRuntimeState(
  { modes, permissions }: Stores,
  entry: BookEntry,
  {
    settings,
    resolved,
    activeKbCount,
  }: { settings: AppSettings; resolved: ResolvedAssistantTarget; activeKbCount: number },
): BookRuntimeState {
  const { store, ledger, turn } = entry;
  const { target } = resolved;
  const identity = buildTargetIdentity(resolved);
  const activeThread = store.getActiveThread();
  const allModes = modes.listModes();
  const activeModeId = allModes.find(({ id }) => id === activeThread.modeId)?.id ?? DEFAULT_ASSISTANT_MODE_ID;
  return withoutUndefined({
    bookKey: entry.bookKey,
    bookId: entry.bookId,
    bookRoot: entry.bookRoot,
    bookTitle: entry.bookTitle,
    activeThreadId: activeThread.id,
    threads: store.getThreads().map((meta) => ({ ...meta })),
    activeThread: {
      ...activeThread,
      modeId: activeModeId,
      messages: ledger.withPathsOfNow(activeThread.messages),
    },
    busy: turn !== null,
    requestId: turn?.requestId ?? null,
    activity: turn?.activity ?? '',
    partial: turn?.partial ?? '',
    partialThought: turn?.partialThought ?? '',
    liveToolSteps: [...(turn?.toolSteps ?? [])],
    liveFileChanges: [...(turn?.fileChanges ?? [])],
    permissions: turn ? promptsOf(turn) : [],
    activeHarness: resolved.selectedHarness,
    resolvedHarness: resolved.resolvedHarness,
    activeProviderId: (target.kind === 'builtin-engine' && target.providerId) || settings.activeProviderId,
    activeModel: resolved.modelLabel,
    activeTarget: target,
    activeChannelLabel: resolved.channelLabel,
    currentTargetSignature: identity.signature,
    currentTargetLabel: identity.label,
    activeCliProtocol: resolved.cliProtocol,
    activeKbCount,
    activeModeId,
    modes: allModes,
    manuscriptEditPermission: getManuscriptEditPermissionState(entry, permissions),
    lastError: entry.lastError,
    pendingScopeSync: turn?.pendingScopeSync ?? false,
  });
}

export const promptsOf = ({ permissions }: Pick<RunningTurn, 'permissions'>) =>
  [...permissions.values()].map(({ prompt }) => prompt);

/** A store that cannot be opened counts as an empty one. */
async function countActiveKnowledge({ knowledge, connectors }: AssistantServices, bookKey: string): Promise<number> {
  const count = async (list: Later<{ effectiveEnabled: boolean }[]>) =>
    (await list).filter(({ effectiveEnabled }) => effectiveEnabled).length;
  const counts = await Promise.allSettled([
    count(knowledge.listMounts(bookKey)),
    count(connectors.listConnectors(bookKey)),
  ]);
  return counts.reduce((total, counted) => total + (counted.status === 'fulfilled' ? counted.value : 0), 0);
}
