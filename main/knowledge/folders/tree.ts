import type {
  KbDocFilter,
  KbDocFormat,
  KbDocKind,
  KbDocSummary,
  KbMountStatus,
  KbTree,
} from '#shared/records/knowledge';
import { type Db, parseJsonStringArray } from '../sqlite';

const DEFAULT_TREE_LIMIT = 200;
const MAX_TREE_LIMIT = 500;

export const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

/** Without blanks and slashes around it; null when all folders are wanted. */
function normalizeKbFolderPrefix(folder: unknown): string | null {
  if (typeof folder !== 'string') return null;
  const path = process.platform === 'win32' ? folder.replaceAll('\\', '/') : folder;
  return (
    path
      .trim()
      .replace(/^\/+/, '')
      .replace(/(?<!\/)\/+$/, '') || null
  );
}

/** A condition on `kb_docs d` for the parameters @mounts, @kind and @folder. */
export const DOC_FILTER = `d.mount_id IN (SELECT value FROM json_each(@mounts))
  AND (@kind IS NULL OR d.doc_kind = @kind)
  AND (@folder IS NULL OR d.folder_path = @folder OR substr(d.folder_path, 1, length(@folder) + 1) = @folder || '/')`;

export const filterOf = (mountIds: readonly string[], { docKind, folderPrefix }: KbDocFilter) => ({
  mounts: JSON.stringify(mountIds),
  kind: docKind ?? null,
  folder: normalizeKbFolderPrefix(folderPrefix),
});

export const activeIds = (mounts: readonly KbMountStatus[], mountId?: string) =>
  mounts.filter(({ id, effectiveEnabled }) => effectiveEnabled && (!mountId || id === mountId)).map(({ id }) => id);

export function queryKbTree(db: Db, mounts: KbMountStatus[], filter: KbDocFilter): KbTree {
  const targets = activeIds(mounts, filter.mountId);
  const limit = clamp(Math.trunc(filter.limit ?? DEFAULT_TREE_LIMIT), 1, MAX_TREE_LIMIT);
  const rows = db
    .prepare<[object], DocRow>(
      `SELECT ${DOC_FIELDS}, d.folder_path AS folderPath, d.updated_at AS updatedAt
       FROM kb_docs d JOIN kb_mounts m ON m.mount_id = d.mount_id
       WHERE ${DOC_FILTER} ORDER BY d.doc_kind <> 'note', d.rel_path LIMIT @limit`,
    )
    .all({ ...filterOf(targets, filter), limit });
  const docs = rows.map(docFactsOf) as KbDocSummary[];
  const folders = new Map<string, KbTree['folders'][number]>();
  for (const { mountId, mountName, folderPath } of docs) {
    const key = `${mountId}/${folderPath}`;
    const folder = folders.get(key) ?? { mountId, mountName, folderPath, docCount: 0 };
    folder.docCount++;
    folders.set(key, folder);
  }
  return { mounts, folders: [...folders.values()], docs, totalDocs: docs.length };
}

/** What is told of a document, read from `kb_docs d` and `kb_mounts m`. */
export const DOC_FIELDS = `d.doc_id AS docId, d.mount_id AS mountId, m.name AS mountName, d.rel_path AS relPath, d.title,
  d.format, d.doc_kind AS docKind, d.char_count AS charCount, d.paragraph_count AS paragraphCount,
  d.tags_json AS tags, d.aliases_json AS aliases, d.headings_json AS headings`;

export interface DocRow {
  docId: string;
  mountId: string;
  mountName: string;
  relPath: string;
  title: string;
  format: KbDocFormat;
  docKind: KbDocKind;
  charCount: number;
  paragraphCount: number;
  tags: string;
  aliases: string;
  headings: string;
}

/** Reads the lists of a row. */
export const docFactsOf = <Row extends DocRow>({ tags, aliases, headings, ...row }: Row) => ({
  ...row,
  tags: parseJsonStringArray(tags),
  aliases: parseJsonStringArray(aliases),
  headings: parseJsonStringArray(headings),
});
