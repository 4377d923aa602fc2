import { existsSync, mkdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { RenamePair } from '#shared/records/workspace';
import { asideName, rename } from '../../files';
import { LEDGER_FILENAME } from './ledger';
import { readLedgerFile, type SignedFor, writeLedgerFile } from './ledger-file';
import { renamedRecords } from './record';

/**
 * Gives a file or folder of the assistant's records a name under which no book looks for it. To be called where another
 * book may have left one.
 */
export function setLeftoverAside(path: string): void {
  if (existsSync(path)) rename(path, join(dirname(path), asideName(basename(path))));
}

/**
 * Moves the ledger of a book whose folder was renamed. Its records name the book's folder and are signed for it, so
 * they are signed anew, if their signature was good. What another book left in the new place is set aside.
 */
export function moveCheckpointLedger(
  from: { checkpointsDir: string; bookRoot: string },
  to: { checkpointsDir: string; bookRoot: string },
  integrityKey: Buffer,
): void {
  if (from.checkpointsDir === to.checkpointsDir || !existsSync(from.checkpointsDir)) return;
  setLeftoverAside(to.checkpointsDir);
  const signedFor = ({ bookRoot }: { bookRoot: string }): SignedFor => ({ bookRoot, integrityKey });
  const read = readLedgerFile(join(from.checkpointsDir, LEDGER_FILENAME), signedFor(from));
  mkdirSync(dirname(to.checkpointsDir), { recursive: true });
  rename(from.checkpointsDir, to.checkpointsDir);
  if (!read?.isVerified) return;
  const records = read.records.map((record) => (record.bookRoot ? { ...record, bookRoot: to.bookRoot } : record));
  writeLedgerFile(join(to.checkpointsDir, LEDGER_FILENAME), signedFor(to), records);
}

/** Does for a ledger that is not open what its `renameDocuments` does. */
export function renameInClosedLedger(checkpointsDir: string, book: SignedFor, pairs: readonly RenamePair[]): void {
  const file = join(checkpointsDir, LEDGER_FILENAME);
  const read = readLedgerFile(file, book);
  if (!read?.isVerified || !read.isWhole) return;
  const records = renamedRecords(read.records, pairs);
  if (records !== read.records) writeLedgerFile(file, book, records);
}
