import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { KbSyncProgress } from '#shared/records/knowledge';
import { isSameOrBelow } from '#shared/renames';
import { isDatabaseDamage, messageOf } from '../../errors';
import { readKbFileSafelyBounded } from '../../sources';
import { takeTurns } from '../../turns';
import { computeBufferSha256, type KbFileMeta, type ParsedKbDoc, parseKbFile } from '../parsing/knowledge-file';
import type { PassageChunk } from '../passages';
import type { Db } from '../sqlite';
import {
  deleteKbDocsByIds,
  type KbDocFingerprint,
  loadDocFingerprintsByMount,
  type ReadyKbDoc,
  upsertParsedKbDocsBatch,
} from './documents';
import type { KbMountRecord } from './mounts';
import { type KbScan, scanKbFolderFilesAsync } from './scan';

/** A batch is written when it has so many documents or characters; sixteen novels at once would be too much. */
const BATCH_DOCS = 16;
const BATCH_CHARS = 1_000_000;
const BATCH_DELETIONS = 32;
const MAX_NOTED_FAILURES = 3;
const MAX_WARNING_CHARS = 500;
/** File times that differ by less (ms) are the same. */
const SAME_TIME_MS = 0.001;

type Progress = Omit<KbSyncProgress, 'mountId' | 'mountName'>;

interface KbSyncContext {
  db: Db;
  mount: KbMountRecord;
  /** True once nothing more must be written: the mount is being removed, or the program ends. */
  isAborted(): boolean;
  emitProgress(progress: Progress): void;
  /** Called when the index is up to date. */
  onDone(): void;
}

/**
 * Brings what is indexed of a mounted folder up to date. What goes wrong is kept with the mount and reported. Rejects
 * when the index is damaged, or when it cannot take even that, as on a full disk.
 */
export async function runMountSync(context: KbSyncContext): Promise<void> {
  const { db, mount, isAborted, emitProgress } = context;
  try {
    emitProgress({ phase: 'scanning', processedFiles: 0, totalFiles: 0, message: '正在只读扫描文件夹…' });
    const scan = await scanKbFolderFilesAsync(mount.rootPath, { expectedIdentity: mount.rootIdentity, isAborted });
    if (isAborted()) return;
    const known = loadDocFingerprintsByMount(db, mount.id);
    const failures = await indexFiles(context, scan.files, known);
    if (isAborted()) return;

    const totalFiles = scan.files.length;
    const removed = findRemoved(mount, scan, known);
    if (removed.length > 0) {
      const message = `正在清理 ${removed.length} 份已移除文档索引…`;
      emitProgress({ phase: 'cleaning', processedFiles: totalFiles, totalFiles, message });
      deleteKbDocsByIds(db, removed);
    }
    const warning = warningOf(scan, failures);
    const syncedAt = new Date().toISOString();
    db.prepare('UPDATE kb_mounts SET last_synced_at = ?, last_error = ? WHERE mount_id = ?').run(
      syncedAt,
      warning,
      mount.id,
    );
    const message = warning ? `同步完成但存在提醒：${warning}` : `同步完成（共 ${totalFiles} 份文档）`;
    emitProgress({ phase: 'done', processedFiles: totalFiles, totalFiles, message });
    context.onDone();
  } catch (error) {
    if (isDatabaseDamage(error)) throw error;
    if (isAborted()) return;
    const message = messageOf(error as Error);
    try {
      db.prepare('UPDATE kb_mounts SET last_error = ? WHERE mount_id = ?').run(message, mount.id);
    } finally {
      emitProgress({ phase: 'error', processedFiles: 0, totalFiles: 0, message });
    }
  }
}

/** Reads the files that have changed. Returns what went wrong with which; what was indexed of those stays. */
async function indexFiles(
  { db, mount, isAborted, emitProgress }: KbSyncContext,
  files: readonly KbFileMeta[],
  known: ReadonlyMap<string, KbDocFingerprint>,
): Promise<string[]> {
  const failures: string[] = [];
  const turn = takeTurns();
  let docs: ReadyKbDoc[] = [];
  let chars = 0;
  let deletions: string[] = [];
  const flush = () => {
    if (!isAborted()) {
      upsertParsedKbDocsBatch(db, mount.id, docs);
      deleteKbDocsByIds(db, deletions);
    }
    docs = [];
    deletions = [];
    chars = 0;
  };

  for (const [position, file] of files.entries()) {
    await turn();
    if (isAborted()) return failures;
    const before = known.get(file.relPath);
    if (before?.size === file.size && Math.abs(before.mtimeMs - file.mtimeMs) < SAME_TIME_MS) continue;
    const { relPath: currentFile } = file;
    emitProgress({ phase: 'indexing', processedFiles: position, totalFiles: files.length, currentFile });
    try {
      const { buf, size, mtimeMs } = readKbFileSafelyBounded(mount.rootPath, mount.rootIdentity, file.relPath);
      if (before?.size === size && before.sha256 === computeBufferSha256(buf)) {
        db.prepare('UPDATE kb_docs SET mtime_ms = ? WHERE doc_id = ?').run(mtimeMs, before.docId);
        continue;
      }
      const parsed = await parseKbFile({ ...file, size, mtimeMs }, buf);
      const doc = parsed && (await makeChunks(parsed, isAborted));
      if (isAborted()) return failures;
      if (doc) {
        docs.push(doc);
        chars += doc.charCount;
      } else if (before) deletions.push(before.docId);
    } catch (error) {
      if (isDatabaseDamage(error)) throw error;
      failures.push(`${file.relPath}: ${messageOf(error as Error)}`);
    }
    if (docs.length >= BATCH_DOCS || chars >= BATCH_CHARS || deletions.length >= BATCH_DELETIONS) flush();
  }
  flush();
  return failures;
}

/** Makes all texts searchable. Other requests are served meanwhile. */
async function makeChunks(doc: ParsedKbDoc, isAborted: () => boolean): Promise<ReadyKbDoc | null> {
  const chunks: PassageChunk[] = [];
  const turn = takeTurns();
  for (const chunk of doc.chunks) {
    chunks.push(chunk);
    await turn();
    if (isAborted()) return null;
  }
  return { ...doc, chunks };
}

/** The documents whose files are gone, or are no longer among those that are indexed. */
function findRemoved(
  mount: KbMountRecord,
  { files, incompleteDirs, truncatedByLimit }: KbScan,
  known: ReadonlyMap<string, KbDocFingerprint>,
): string[] {
  if (truncatedByLimit) return [];
  const seen = new Set(files.map(({ relPath }) => relPath));
  const mayExist = (relPath: string) => incompleteDirs.some((folder) => !folder || isSameOrBelow(relPath, folder));
  return [...known.values()]
    .filter(({ relPath }) => !seen.has(relPath) && !mayExist(relPath))
    .filter(({ relPath }) => {
      try {
        lstatSync(join(mount.rootPath, relPath));
        return true;
      } catch (error) {
        return ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
      }
    })
    .map(({ docId }) => docId);
}

function warningOf({ files, skipped, truncatedByLimit }: KbScan, failures: readonly string[]): string | null {
  const parts: string[] = [];
  if (truncatedByLimit) parts.push(`文件数超过单库上限，仅索引前 ${files.length} 份`);
  if (skipped > 0) parts.push(`${skipped} 处目录/文件扫描受限`);
  if (failures.length > 0) {
    const noted = failures.slice(0, MAX_NOTED_FAILURES).join('；');
    parts.push(`${failures.length} 份文件解析失败（旧索引未更新）：${noted}`);
  }
  return parts.join('；').slice(0, MAX_WARNING_CHARS) || null;
}
