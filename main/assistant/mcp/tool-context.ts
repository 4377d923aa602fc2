/*
 * Builds the object through which tools reach a book, its ledger and the program's services. The
 * turn and its rights are taken once, when the context is built. Plain values such as `begunAt`
 * and `allowManuscriptWrite` stay as they were then, while the functions look again at each call.
 * Whoever needs the present turn must therefore build a new context.
 */
import type { FileChange } from '#shared/records/assistant';
import { SandboxError } from '../../errors';
import type { WriteSnapshot } from '../../files';
import type { BookEntry } from '../entry';
import type { AssistantServices } from '../given';
import { recordKbCitation } from '../prompts';
import type { ToolExecutionContext } from '../tools';

/** With `allowManuscriptWrite: false` no chapter may be written, whatever the turn allows. */
type Limits = { allowManuscriptWrite: false };

export type CreateToolContext = (entry: BookEntry, limits?: Limits) => ToolExecutionContext;

/**
 * What tools may do for this book now. A context belongs to the turn in which it was made: when that has ended, it
 * neither writes chapters nor reads skills any more.
 */
export function buildEntryToolExecutionContext({
  entry,
  services,
  recordWriteCheckpoint,
  limits,
}: {
  entry: BookEntry;
  services: AssistantServices;
  recordWriteCheckpoint(entry: BookEntry, write: WriteSnapshot, summary: string, stagedChangeId?: string): FileChange;
  limits?: Limits;
}): ToolExecutionContext {
  const { timeMachine, skills, settings } = services;
  const { turn, ledger } = entry;
  const rights = turn?.rights;
  // Compares the rights by identity, so a later turn with equal rights does not revive this
  // context. Without a turn at the start it stays false, and an aborted turn counts as ended.
  const isTurnActive = () => !!rights && entry.turn?.rights === rights && !entry.turn.controller.signal.aborted;
  return {
    adapter: entry.adapter,
    referenceProvider: services.referenceShelf,
    kbProvider: services.knowledge,
    kbConnectorStore: services.connectors,
    kbBookKey: entry.bookKey,
    openDocumentPath: turn?.documentPath,
    textsRead: turn?.textsRead ?? new Map(),
    isNamed: (path) => entry.store.getActiveThread().messages.some(({ mentions }) => mentions?.includes(path)),
    begunAt: turn?.begunAt ?? Date.now(),
    allowManuscriptWrite: isTurnActive() && !!rights?.writeManuscript && !limits,
    isTurnActive,
    recordManuscriptSnapshot(chapter) {
      const snapshot = timeMachine.recordSnapshot({ ...chapter, trigger: 'ai_before_write' });
      // Without an id there is no earlier text to return to, so the error keeps the caller from
      // going on.
      if (snapshot?.id) return;
      throw new SandboxError('TIME_MACHINE_UNAVAILABLE', '时光机未能生成有效的正文写前快照，已中止修改');
    },
    stageWriteCheckpoint: (info, summary) => ledger.stagePendingCheckpoint(info, summary),
    abortWriteCheckpoint: (changeId) => ledger.abortPendingCheckpoint(changeId),
    readSkillFile(skillId, filePath) {
      // Checked at each call, since the turn may have ended after the context was built.
      if (!rights || !isTurnActive()) throw new Error('当前没有活跃的创作助手回合，禁止读取技能文件');
      return skills.readEnabledSkillFile(rights.skillIds, skillId, filePath);
    },
    // Goes to the turn of this context, even if another has begun. Without a turn it is dropped.
    onKbCitation: (citation) => turn && recordKbCitation(turn.kbCitations, citation),
    isWebSearchEnabled: () => settings.load().webSearchEnabled,
    webSearch: services.webSearch,
    onWriteSnapshot: (snapshot, summary, stagedId) => recordWriteCheckpoint(entry, snapshot, summary, stagedId),
  };
}
