import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { AssistantMessage, FileChange } from '#shared/records/assistant';
import type { RenamePair } from '#shared/records/workspace';
import type { DocumentBefore, VaultBookAdapter } from '../../book';
import { SandboxError } from '../../errors';
import { keepBadCopy, type WriteSnapshot } from '../../files';
import { followUp } from '../../follow-up';
import type { AssistantSessionStore } from '../threads';
import { newest, readLedgerFile, writeLedgerFile } from './ledger-file';
import {
  type BeforeWriteInfo,
  buildCheckpointRecord,
  type CheckpointRecord,
  fileChangeOf,
  isManuscriptFile,
  isOwnRecord,
  renamedRecords,
} from './record';
import { reconcilePendingCheckpointsOnDisk } from './settle';
import { textWithout } from './take-out';

export const LEDGER_FILENAME = 'checkpoints.json';

export interface LedgerOptions {
  /** The book's folder below `assistant-checkpoints/`. Agents work in the session folder, so it must not lie there. */
  checkpointsDir: string;
  bookRoot: string | null;
  integrityKey: Buffer;
  store: AssistantSessionStore;
}

/**
 * Every write of the assistant to one book, so that the writer can take it back. Before a file is written the write is
 * announced here, and afterwards confirmed: a program that ends in between finds out at its next start whether the
 * write happened. An operation that throws has changed nothing here.
 */
export class CheckpointLedger {
  readonly #file: string;
  #records: readonly CheckpointRecord[] = [];
  /** The file has records that could not be read, so a copy is kept before it is replaced. */
  #isFileWhole = true;

  constructor(private readonly options: LedgerOptions) {
    const { checkpointsDir, store, bookRoot } = options;
    this.#file = join(checkpointsDir, LEDGER_FILENAME);
    const found = readLedgerFile(this.#file, options);
    // Earlier versions kept the file among the threads, where agents could change it.
    const { records, isWhole } = found ??
      readLedgerFile(join(store.sessionDir, LEDGER_FILENAME), null, store) ?? { records: [], isWhole: true };
    this.#isFileWhole = !found || isWhole;
    this.#records = reconcilePendingCheckpointsOnDisk(records, bookRoot);
    if (this.#records !== records || (!found && records.length > 0)) {
      followUp('keeping what became of the assistant’s last writes', () => this.#save(this.#records));
    }
  }

  /** Oldest first. */
  getCheckpoints(): readonly CheckpointRecord[] {
    return this.#records;
  }

  /** Announces a write that is about to happen. */
  stagePendingCheckpoint(info: BeforeWriteInfo, summary?: string): { changeId: string } {
    const record = this.#build(info, { changeId: randomUUID(), summary, pending: true });
    this.#save([...this.#records, record]);
    return { changeId: record.changeId };
  }

  /** Records a write that has happened; `stagedChangeId` names its announcement. */
  recordCheckpoint(snapshot: WriteSnapshot, summary: string, stagedChangeId?: string): FileChange {
    const at = this.#records.findIndex(({ changeId }) => changeId === stagedChangeId);
    const staged = this.#records[at];
    const { changeId = randomUUID(), createdAt } = staged ?? {};
    const record = this.#build(snapshot, { changeId, createdAt, summary });
    this.#save(staged ? this.#records.with(at, record) : [...this.#records, record]);
    return fileChangeOf(record);
  }

  /** Withdraws the announcement of a write that failed. */
  abortPendingCheckpoint(changeId: string): void {
    const rest = this.#records.filter((record) => record.changeId !== changeId || !record.pending);
    if (rest.length < this.#records.length) this.#save(rest);
  }

  /** Lets what can be undone follow files and folders of the book that were renamed. */
  renameDocuments(pairs: readonly RenamePair[]): void {
    const records = renamedRecords(this.#records, pairs);
    if (records !== this.#records) this.#save(records);
  }

  /** Messages keep the paths that documents had when they were changed. Here they have those of now. */
  withPathsOfNow(messages: readonly AssistantMessage[]): AssistantMessage[] {
    const paths = new Map(this.#records.map(({ changeId, relPath }) => [changeId, relPath]));
    return messages.map((message) => {
      const fileChanges = message.fileChanges?.map((change) => ({
        ...change,
        relPath: paths.get(change.changeId) ?? change.relPath,
      }));
      return fileChanges ? { ...message, fileChanges } : message;
    });
  }

  /** How many later writes to the same file are still in force. */
  countLaterActiveChanges(changeId: string): number {
    return this.#activeFrom(changeId).filter((record) => record.changeId !== changeId).length;
  }

  /**
   * Gives the file its text from before the write. When later writes to it are still in force, they are taken back too
   * if `includeLater` allows that. Only what is still as the assistant left it is touched, so nothing that the writer
   * has done since is lost. Returns what was undone, newest first.
   */
  undoCheckpoint(changeId: string, includeLater: boolean, adapter: VaultBookAdapter) {
    const target = this.#records.find((record) => record.changeId === changeId);
    if (!target) throw new SandboxError('CHECKPOINT_NOT_FOUND', `找不到修改快照: ${changeId}`);
    if (target.undone) throw new SandboxError('CHECKPOINT_ALREADY_UNDONE', '该修改快照已被撤回');
    const { relPath } = target;
    const chosen = this.#activeFrom(changeId);
    if (chosen.length > 1 && !includeLater) {
      const later = chosen.length - 1;
      throw new SandboxError(
        'LATER_CHANGES_EXIST',
        `文件 ${relPath} 在此之后还有 ${later} 次修改，需确认逆序批量撤回。`,
      );
    }
    if (chosen.some(({ pending }) => pending)) {
      throw new SandboxError('CHECKPOINT_CONFLICT', '存在未完成确认或对账冲突的修改快照，请通过时光机人工核对后恢复');
    }
    const allowManuscriptWrite = isManuscriptFile(relPath);
    if (allowManuscriptWrite && !chosen.every((record) => isOwnRecord(record, adapter.bookRoot))) {
      throw new SandboxError('UNTRUSTED_CHECKPOINT', '检测到来源不可信或归属不匹配的正文修改记录，已中止自动撤回');
    }
    const now = adapter.readCurrentFileForConflictCheck(relPath, { allowManuscriptWrite });
    adapter.restoreSnapshot(planCheckpointUndo(chosen, now), { allowManuscriptWrite });

    const undoneIds = chosen.map((record) => record.changeId);
    try {
      this.#save(this.#records.map((record) => (chosen.includes(record) ? { ...record, undone: true } : record)));
    } catch (error) {
      // A file that is not as its last record says could never be taken back again.
      const after = { relPath, existedBefore: true, beforeContent: now! };
      followUp('putting back what could not be undone', () => adapter.restoreSnapshot(after, { allowManuscriptWrite }));
      throw error;
    }
    this.options.store.markFileChangesUndone(
      chosen.map(({ threadId }) => threadId),
      new Set(undoneIds),
    );
    return { undoneIds, relPath };
  }

  /** The record and the later ones of the same file, newest first, without those that are undone. */
  #activeFrom(changeId: string): CheckpointRecord[] {
    const from = this.#records.findIndex((record) => record.changeId === changeId);
    const target = this.#records[from];
    if (!target) return [];
    return this.#records
      .slice(from)
      .filter(({ relPath, undone }) => relPath === target.relPath && !undone)
      .reverse();
  }

  #build(write: BeforeWriteInfo, given: Omit<Parameters<typeof buildCheckpointRecord>[1], 'threadId' | 'bookRoot'>) {
    const { bookRoot, store } = this.options;
    return buildCheckpointRecord(write, { ...given, bookRoot, threadId: store.getActiveThread().id });
  }

  #save(records: readonly CheckpointRecord[]): void {
    const kept = newest(records);
    if (!this.#isFileWhole) keepBadCopy(this.#file);
    this.#isFileWhole = true;
    writeLedgerFile(this.#file, this.options, kept);
    this.#records = kept;
  }
}

/**
 * What the file looks like without these writes, which are given newest first. Throws when they don't follow from each
 * other, or when somebody has changed since what the newest has written.
 */
function planCheckpointUndo(chosen: readonly CheckpointRecord[], now: string | null): DocumentBefore {
  const { relPath } = chosen[0]!;
  let content = now;
  for (const record of chosen) {
    const before = content === null ? undefined : textWithout(record, content);
    if (before === undefined) {
      throw new SandboxError(
        'CHECKPOINT_CONFLICT',
        record === chosen[0]
          ? `文件 ${relPath} 在 AI 修改后已被手动修改或删除，已中止撤回以保护后续手写内容`
          : `文件 ${relPath} 的历史快照链不连续，已中止撤回以保护当前内容`,
      );
    }
    content = before;
  }
  return { relPath, existedBefore: content !== null, beforeContent: content ?? '' };
}
