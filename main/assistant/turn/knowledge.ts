import type { KbCitation } from '#shared/records/assistant';
import type { BookEntry } from '../entry';
import type { AssistantServices } from '../given';
import { buildKbDirectoryMapPrompt, retrieveKbPriorityContext } from '../prompts';
import { signatureOf } from './equipment';

/** What a turn is told of the writer's knowledge. Blocks may be empty. */
interface KbTurnContext {
  kbDirectoryMap: string;
  kbContextBlock: string;
  kbConnectorProfiles: string;
  activeConnectorCount: number;
  /** Which sources are active and when they last changed, or "off". */
  activeKbStamp: string;
  kbPolicyHash: string;
}

export async function assembleKbTurnContext(
  { knowledge, connectors }: Pick<AssistantServices, 'knowledge' | 'connectors'>,
  { bookKey }: Pick<BookEntry, 'bookKey'>,
  text: string,
  kbPriorityEnabled: boolean,
  onCitation: (citation: KbCitation) => void,
): Promise<KbTurnContext> {
  const context = { kbDirectoryMap: '', kbContextBlock: '', kbConnectorProfiles: '', activeConnectorCount: 0 };
  const stamps: string[] = [];
  const mounts = kbPriorityEnabled && knowledge ? await activeOf(knowledge.listMounts(bookKey)) : [];
  if (knowledge && mounts.length > 0) {
    stamps.push(mounts.map(({ id, lastSyncedAt }) => `${id}:${lastSyncedAt ?? ''}`).join('|'));
    const [map, hints] = await Promise.all([
      buildKbDirectoryMapPrompt(knowledge, bookKey),
      retrieveKbPriorityContext(knowledge, text, bookKey),
    ]);
    context.kbDirectoryMap = map;
    context.kbContextBlock = hints.contextBlock;
    hints.citations.forEach(onCitation);
  }
  const active = kbPriorityEnabled && connectors ? await activeOf(connectors.listConnectors(bookKey)) : [];
  if (connectors && active.length > 0) {
    context.activeConnectorCount = active.length;
    stamps.push(
      active.map(({ id, updatedAt, profileUpdatedAt }) => `${id}:${updatedAt}:${profileUpdatedAt ?? ''}`).join('|'),
    );
    context.kbConnectorProfiles = await connectors.buildKbConnectorProfilesPrompt(bookKey);
  }
  const { kbDirectoryMap, kbConnectorProfiles } = context;
  return {
    ...context,
    activeKbStamp: stamps.join('||') || 'off',
    kbPolicyHash: signatureOf(JSON.stringify({ kbPriorityEnabled, kbDirectoryMap, kbConnectorProfiles })),
  };
}

/** A store that could not be opened is an absent one; any other failure counts. */
async function activeOf<T extends { effectiveEnabled: boolean }>(list: T[] | Promise<T[]>): Promise<T[]> {
  try {
    return (await list).filter(({ effectiveEnabled }) => effectiveEnabled);
  } catch (error) {
    if ((error as { code?: unknown }).code === 'SERVICE_UNAVAILABLE') return [];
    throw error;
  }
}
