import { lstatSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { splitPath } from '#shared/document-file';
import { computeLineDiff } from '#shared/text/line-diff';
import { attempt } from '../../attempt';
import { isStrictlyInside, type RealPath, realPath } from '../../files';
import type { CheckpointRecord } from './record';

/**
 * Finds out what became of writes that were announced when the program ended. Those that did not happen are left
 * out, those that did are confirmed. Where the file has neither the old text nor the new, the record stays pending.
 * Returns the given list when nothing changes.
 */
export function reconcilePendingCheckpointsOnDisk(
  records: CheckpointRecord[],
  bookRoot: string | null,
): CheckpointRecord[] {
  if (!bookRoot || !records.some(({ pending }) => pending)) return records;
  const root = attempt(() => realPath(bookRoot));
  if (!root) return records;
  const settled = records.flatMap((record) => {
    if (!record.pending) return [record];
    const fate = attempt(() => fateOf(record, root)) ?? 'unknown';
    if (fate === 'unknown') return [record];
    return fate === 'written' ? [confirmed(record)] : [];
  });
  const isSame = settled.length === records.length && settled.every((record, i) => record === records[i]);
  return isSame ? records : settled;
}

function fateOf(record: CheckpointRecord, root: RealPath): 'written' | 'not written' | 'unknown' {
  const parts = splitPath(record.relPath);
  if (parts.length === 0 || parts.includes('.') || parts.includes('..')) return 'unknown';
  const path = join(root, ...parts);
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (!found) return record.existedBefore ? 'unknown' : 'not written';
  if (!found.isFile() || !isStrictlyInside(root, realPath(path))) return 'unknown';
  const text = readFileSync(path, 'utf8');
  if (record.existedBefore && text === record.beforeContent) return 'not written';
  return text === record.afterContent ? 'written' : 'unknown';
}

/** A record that was only announced does not tell yet which lines have changed. */
function confirmed({ pending, ...record }: CheckpointRecord): CheckpointRecord {
  return { ...record, ...computeLineDiff(record.beforeContent, record.afterContent) };
}
