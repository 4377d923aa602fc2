import type { FileChange } from '#shared/records/assistant';
import { SandboxError } from '../../errors';
import type { WriteSnapshot } from '../../files';
import type { BookEntry } from '../entry';
import type { AssistantServices } from '../given';
import { recordEntryKbCitation } from '../prompts';
import type { ToolExecutionContext } from '../tools';

interface ToolContextOverrides {
  /** False forbids writing chapters, whatever the turn allows. */
  allowManuscriptWrite?: false;
  extraTurnActiveCheck?(): boolean;
}

export type CreateToolContext = (entry: BookEntry, overrides?: ToolContextOverrides) => ToolExecutionContext;

/**
 * What tools may do for this book now. A context belongs to the turn in which it was made: when that has ended, it
 * neither writes chapters nor reads skills any more.
 */
export function buildEntryToolExecutionContext({
  entry,
  services,
  recordWriteCheckpoint,
  overrides = {},
}: {
  entry: BookEntry;
  services: AssistantServices;
  recordWriteCheckpoint(entry: BookEntry, write: WriteSnapshot, summary: string, stagedChangeId?: string): FileChange;
  overrides?: ToolContextOverrides;
}): ToolExecutionContext {
  const { timeMachine, skills, settings } = services;
  const { activeTurnToken: turn, activeTurnThreadId: thread, ledger } = entry;
  const isTurnActive = () =>
    turn !== null &&
    entry.busy &&
    entry.activeTurnToken === turn &&
    entry.turnController?.signal.aborted === false &&
    entry.store.getActiveThread().id === thread &&
    (overrides.extraTurnActiveCheck?.() ?? true);
  const skillIds = isTurnActive() ? [...entry.activeTurnEffectiveSkillIds] : [];
  return {
    adapter: entry.adapter,
    referenceProvider: services.referenceShelf,
    kbProvider: services.knowledge,
    kbConnectorStore: services.connectors,
    kbBookKey: entry.bookKey,
    openDocumentPath: entry.activeTurnDocumentPath,
    textsRead: entry.activeTurnTextsRead,
    allowManuscriptWrite:
      isTurnActive() && entry.activeTurnAllowManuscriptWrite && overrides.allowManuscriptWrite !== false,
    isTurnActive,
    ...(timeMachine && {
      recordManuscriptSnapshot(chapter) {
        const snapshot = timeMachine.recordSnapshot({ ...chapter, trigger: 'ai_before_write' });
        if (snapshot?.id) return;
        throw new SandboxError('TIME_MACHINE_UNAVAILABLE', '时光机未能生成有效的正文写前快照，已中止修改');
      },
    }),
    stageWriteCheckpoint: (info, summary) => ledger.stagePendingCheckpoint(info, summary),
    abortWriteCheckpoint: (changeId) => ledger.abortPendingCheckpoint(changeId),
    ...(skills && {
      readSkillFile(skillId, filePath) {
        if (!isTurnActive()) throw new Error('当前没有活跃的创作助手回合，禁止读取技能文件');
        return skills.readEnabledSkillFile(skillIds, skillId, filePath);
      },
    }),
    onKbCitation: (citation) => recordEntryKbCitation(entry, citation),
    isWebSearchEnabled: () => settings.load().webSearchEnabled,
    webSearch: services.webSearch,
    onWriteSnapshot: (snapshot, summary, stagedId) => recordWriteCheckpoint(entry, snapshot, summary, stagedId),
  };
}
