import { lstatSync } from 'node:fs';
import { isPlainObject } from '#shared/values';
import { atomicWriteFile, normalizePathKey, readJson } from '../../files';
import { computeIntegrityMac, verifyIntegrityMac } from './integrity';
import { type CheckpointRecord, isManuscriptFile, isOwnRecord, readCheckpointRecord } from './record';

const MAX_ROLLING_CHECKPOINTS = 60;
/** For the records of one file. Each has two whole texts, and every change writes the whole ledger. */
const MAX_CHARS_OF_FILE = 4_000_000;

export interface SignedFor {
  /** Null for the assistant without a book. */
  bookRoot: string | null;
  integrityKey: Buffer;
}

/**
 * Reads the records of a book, oldest first; null when there is no file. Those that change chapters are left out when
 * they belong to another book or when the signature isn't good. Without `book` no signature is. With `threads` only
 * the records of listed threads are read.
 */
export function readLedgerFile(
  path: string,
  book: SignedFor | null,
  threads?: { isListed(threadId: string): boolean },
): {
  records: CheckpointRecord[];
  isVerified: boolean;
  /** False when the file has something that is not among the records, so that it is worth a copy. */
  isWhole: boolean;
} | null {
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (!found) return null;
  const stored = found.isFile() ? readJson(path) : null;
  const { version, items, hmac } = isPlainObject(stored) ? stored : {};
  if (!Array.isArray(items)) return { records: [], isVerified: false, isWhole: false };
  const isVerified =
    book !== null &&
    version === 1 &&
    verifyIntegrityMac(book.integrityKey, domainOf(book), payload(items.map((item) => [compactJson(item)])), hmac);
  const records = items.flatMap((item) => {
    const record = readCheckpointRecord(item);
    if (!record || (threads && !threads.isListed(record.threadId))) return [];
    return !isManuscriptFile(record.relPath) || (isVerified && isOwnRecord(record, book.bookRoot)) ? [record] : [];
  });
  return { records: newest(records), isVerified, isWhole: version === 1 && records.length === items.length };
}

/** Replaces the file and signs it. */
export function writeLedgerFile(path: string, book: SignedFor, records: readonly CheckpointRecord[]): void {
  const texts = records.map(textsOf);
  const hmac = computeIntegrityMac(book.integrityKey, domainOf(book), payload(texts.map(({ compact }) => compact)));
  atomicWriteFile(path, [
    '{\n  "version": 1,\n  "items": [',
    ...texts.flatMap(({ indented }, i) => [i > 0 ? ',\n    ' : '\n    ', ...indented]),
    `${records.length > 0 ? '\n  ' : ''}],\n  "hmac": "${hmac}"\n}\n`,
  ]);
}

/**
 * The newest records, as many as a ledger keeps; always the last one of each file. A large card box displaces only
 * records of its own: there may be no other copy of what a note was before.
 */
export function newest(records: readonly CheckpointRecord[]): CheckpointRecord[] {
  const charsOf = new Map<string, number>();
  return records
    .slice(-MAX_ROLLING_CHECKPOINTS)
    .reverse()
    .filter(({ relPath, beforeContent, afterContent }) => {
      const later = charsOf.get(relPath);
      const chars = (later ?? 0) + beforeContent.length + afterContent.length;
      charsOf.set(relPath, chars);
      return later === undefined || chars <= MAX_CHARS_OF_FILE;
    })
    .reverse();
}

const domainOf = ({ bookRoot }: SignedFor) =>
  `quilvane-checkpoints-v01:${bookRoot ? normalizePathKey(bookRoot) : '_global'}`;

function* payload(items: readonly (readonly (string | Buffer)[])[]): Iterable<string | Buffer> {
  yield '{"version":1,"items":[';
  for (const [i, item] of items.entries()) {
    if (i > 0) yield ',';
    yield* item;
  }
  yield ']}';
}

const compactJson = (value: unknown) => JSON.stringify(value);

type Text = readonly Buffer[];

/** A record as it is signed, and as it stands in the file. Records never change, so each is written out once. */
const written = new WeakMap<CheckpointRecord, { compact: Text; indented: Text; after: Buffer }>();

function textsOf(record: CheckpointRecord, _: number, records: readonly CheckpointRecord[]) {
  const known = written.get(record);
  if (known) return known;
  // Both contents may be long. A file that is written again mostly begins with what the last record ends with.
  const last = records.findLast((each) => written.has(each) && each.afterContent === record.beforeContent);
  const before = (last && written.get(last)?.after) ?? Buffer.from(compactJson(record.beforeContent));
  const after = Buffer.from(compactJson(record.afterContent));
  const withContents = (json: string): Text => {
    const [start = '', middle = '', end = ''] = json.split(/(?<="(?:before|after)Content": ?)""/);
    return [Buffer.from(start), before, Buffer.from(middle), after, Buffer.from(end)];
  };
  const short = { ...record, beforeContent: '', afterContent: '' };
  const texts = {
    compact: withContents(compactJson(short)),
    indented: withContents(JSON.stringify(short, null, 2).replaceAll('\n', '\n    ')),
    after,
  };
  written.set(record, texts);
  return texts;
}
