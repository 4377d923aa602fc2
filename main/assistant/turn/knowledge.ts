import type { BookEntry, RunningTurn } from '../entry';
import type { AssistantServices } from '../given';
import { buildKbDirectoryMapPrompt, recordKbCitation, retrieveKbPriorityContext } from '../prompts';
import { signatureOf } from './equipment';

interface Asked {
  services: Pick<AssistantServices, 'knowledge' | 'connectors'>;
  entry: Pick<BookEntry, 'bookKey'>;
  turn: Pick<RunningTurn, 'kbCitations'>;
  /** What the writer asks. */
  text: string;
}

/**
 * What a turn is told of the writer's knowledge. `blocks` belong before the question, and may be empty. The signature
 * changes with everything here that does not depend on the question.
 */
export async function assembleKbTurnContext(
  { services: { knowledge, connectors }, entry: { bookKey }, turn, text }: Asked,
  kbPriorityEnabled: boolean,
) {
  let directoryMap = '';
  let hints = '';
  let profiles = '';
  const mounts = kbPriorityEnabled ? await activeOf(knowledge.listMounts(bookKey)) : [];
  if (mounts.length > 0) {
    const [map, { contextBlock, citations }] = await Promise.all([
      buildKbDirectoryMapPrompt(knowledge, bookKey),
      retrieveKbPriorityContext(knowledge, text, bookKey),
    ]);
    directoryMap = map;
    hints = contextBlock;
    for (const citation of citations) recordKbCitation(turn.kbCitations, citation);
  }
  const sources = kbPriorityEnabled ? await activeOf(connectors.listConnectors(bookKey)) : [];
  if (sources.length > 0) profiles = await connectors.buildKbConnectorProfilesPrompt(bookKey);
  const versions = [
    mounts.map(({ id, lastSyncedAt }) => [id, lastSyncedAt]),
    sources.map(({ id, updatedAt, profileUpdatedAt }) => [id, updatedAt, profileUpdatedAt]),
  ];
  return {
    hasKnowledgeBase: directoryMap !== '',
    hasConnectors: sources.length > 0,
    blocks: [directoryMap, profiles, hints],
    signature: signatureOf(JSON.stringify([kbPriorityEnabled, versions, directoryMap, profiles])),
  };
}

/** A store that could not be opened counts as an empty one; any other failure counts as such. */
async function activeOf<T extends { effectiveEnabled: boolean }>(list: T[] | Promise<T[]>): Promise<T[]> {
  try {
    return (await list).filter(({ effectiveEnabled }) => effectiveEnabled);
  } catch (error) {
    if ((error as { code?: unknown }).code === 'SERVICE_UNAVAILABLE') return [];
    throw error;
  }
}
