import { MANUSCRIPT_DIR_NAME } from '#shared/book-folder';
import { splitPath } from '#shared/document-file';
import type { FileChange } from '#shared/records/assistant';
import type { RenamePair } from '#shared/records/workspace';
import { applyRenamedPairsToPath } from '#shared/renames';
import type { DiffLine } from '#shared/text/line-diff';
import { isPlainObject, trimmedText } from '#shared/values';
import type { DocumentBefore } from '../../book';
import { sameCanonicalPath, type WriteSnapshot } from '../../files';
import { isSafeThreadId } from '../threads';

/** One write of the assistant, with all that is needed to show it and to take it back. Never changed, but replaced. */
export interface CheckpointRecord {
  readonly changeId: string;
  readonly threadId: string;
  /** The real path of the book; absent without one. */
  readonly bookRoot?: string;
  /** Present on every write that went through the assistant's own tools. */
  readonly origin?: 'controlled-tool';
  /** The write was announced, but nobody has confirmed yet that it happened. */
  readonly pending?: true;
  /** Relative to the book. */
  readonly relPath: string;
  readonly existedBefore: boolean;
  readonly beforeContent: string;
  readonly afterContent: string;
  readonly addedLines: number;
  readonly removedLines: number;
  readonly diffLines: DiffLine[];
  readonly undone: boolean;
  readonly summary: string;
  readonly createdAt: string;
}

/** What is known of a write before it happens. */
export type BeforeWriteInfo = DocumentBefore & Pick<WriteSnapshot, 'afterContent'>;

type Write = BeforeWriteInfo & Partial<Pick<WriteSnapshot, 'addedLines' | 'removedLines' | 'diffLines'>>;

export function buildCheckpointRecord(
  write: Write,
  given: Pick<CheckpointRecord, 'changeId' | 'threadId' | 'pending'> & {
    bookRoot: string | null;
    summary?: string;
    createdAt?: string;
  },
): CheckpointRecord {
  const { relPath, existedBefore, beforeContent, afterContent } = write;
  const { changeId, threadId, bookRoot, pending, createdAt = new Date().toISOString() } = given;
  return {
    changeId,
    threadId,
    ...(bookRoot && { bookRoot }),
    origin: 'controlled-tool',
    ...(pending && { pending }),
    relPath,
    existedBefore,
    beforeContent,
    afterContent,
    addedLines: write.addedLines ?? 0,
    removedLines: write.removedLines ?? 0,
    diffLines: write.diffLines ?? [],
    undone: false,
    summary: given.summary?.trim() || `${existedBefore ? '更新' : '新建'} ${relPath}`,
    createdAt,
  };
}

/** The change as messages show it. */
export const fileChangeOf = (record: CheckpointRecord): FileChange => ({
  changeId: record.changeId,
  relPath: record.relPath,
  existedBefore: record.existedBefore,
  addedLines: record.addedLines,
  removedLines: record.removedLines,
  diffLines: record.diffLines,
  undone: record.undone,
  summary: record.summary,
});

/** Whether a path from the book's root names something below the manuscript folder. */
export function isManuscriptFile(relPath: string): boolean {
  const parts = splitPath(relPath);
  return parts.length > 1 && parts[0] === MANUSCRIPT_DIR_NAME;
}

/** The records after files or folders of their book were renamed; the same list when that concerns none of them. */
export function renamedRecords(
  records: readonly CheckpointRecord[],
  pairs: readonly RenamePair[],
): readonly CheckpointRecord[] {
  const renamed = records.map((record) => {
    const relPath = applyRenamedPairsToPath(record.relPath, pairs);
    // What was no chapter when it was written must not come to change one.
    const follows = relPath !== record.relPath && isManuscriptFile(relPath) === isManuscriptFile(record.relPath);
    return follows ? { ...record, relPath } : record;
  });
  return renamed.some((record, i) => record !== records[i]) ? renamed : records;
}

/**
 * Whether the record is one of this book's own. Only then may an undo change a chapter, and only if the record also
 * comes from a ledger whose signature is good.
 */
export const isOwnRecord = ({ origin, bookRoot }: CheckpointRecord, ofBook: string | null): boolean =>
  origin === 'controlled-tool' && Boolean(ofBook && bookRoot) && sameCanonicalPath(ofBook!, bookRoot!);

/** A record from a file, or null when it can't be used. */
export function readCheckpointRecord(stored: unknown): CheckpointRecord | null {
  if (!isPlainObject(stored)) return null;
  const { threadId, relPath, existedBefore, beforeContent, afterContent, undone } = stored;
  const changeId = trimmedText(stored.changeId);
  const bookRoot = trimmedText(stored.bookRoot);
  if (
    !changeId ||
    !isSafeThreadId(threadId) ||
    !trimmedText(relPath) ||
    (relPath as string).includes('\0') ||
    typeof existedBefore !== 'boolean' ||
    typeof beforeContent !== 'string' ||
    typeof afterContent !== 'string' ||
    typeof undone !== 'boolean'
  ) {
    return null;
  }
  return {
    changeId,
    threadId,
    ...(bookRoot && { bookRoot }),
    ...(stored.origin === 'controlled-tool' && { origin: stored.origin }),
    ...(stored.pending === true && { pending: true }),
    relPath: relPath as string,
    existedBefore,
    beforeContent,
    afterContent,
    addedLines: finite(stored.addedLines),
    removedLines: finite(stored.removedLines),
    diffLines: Array.isArray(stored.diffLines) ? stored.diffLines : [],
    undone,
    summary: typeof stored.summary === 'string' ? stored.summary : '',
    createdAt: typeof stored.createdAt === 'string' ? stored.createdAt : new Date().toISOString(),
  };
}

const finite = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
