/*
 * Reads stored documents, whole or by a range of paragraphs, for the mounts that are enabled. Both
 * entry points first go through the same lookup, which throws for an unknown document or one in a
 * mount that is not active. A note comes from its full text, a long work as a preview built from
 * its first paragraphs, and a range as a window around the wanted paragraphs that is then cut to a
 * character budget. Ordinals count from 1, and lengths are in UTF-16 units.
 */
import type { KbDocContent, KbDocRange, KbMountStatus, KbRangeRequest } from '#shared/records/knowledge';
import type { NumberedParagraph } from '#shared/records/reference';
import { cutText } from '#shared/text/cut';
import { SandboxError } from '../../errors';
import type { Db } from '../sqlite';
import { activeIds, clamp, DOC_FIELDS, type DocRow, docFactsOf } from './tree';

/**
 * The guidance text in readNote spells this number out, so change both together.
 */
const MAX_NOTE_CHARS = 26_000;
const MAX_PREVIEW_PARAGRAPHS = 120;
const MAX_PREVIEW_CHARS = 12_000;
const MAX_KB_RANGE_SPAN = 80;
const MAX_KB_RANGE_WINDOW = 120;
const MAX_KB_RANGE_CHARS = 24_000;

interface StoredDoc extends DocRow {
  sha256: string;
}

/** Only what is in an enabled mount may be read. */
function findDoc(db: Db, mounts: readonly KbMountStatus[], docId: string): StoredDoc {
  const doc = db
    .prepare<[string], StoredDoc>(
      `SELECT ${DOC_FIELDS}, d.sha256 FROM kb_docs d JOIN kb_mounts m ON m.mount_id = d.mount_id WHERE d.doc_id = ?`,
    )
    .get(docId);
  if (!doc) throw new SandboxError('NOT_FOUND', `找不到知识库文档: ${docId}`);
  // Judged by the statuses that the caller passes, not by the mount's row in the database.
  if (!activeIds(mounts).includes(doc.mountId)) {
    throw new SandboxError('KB_SCOPE_DENIED', `该知识库文档所属挂载库在当前作品未启用: ${docId}`);
  }
  return doc;
}

export function readKbDocById(db: Db, mounts: readonly KbMountStatus[], docId: string): KbDocContent {
  const { sha256, ...row } = findDoc(db, mounts, docId);
  const isNote = row.docKind === 'note';
  // False for a long work. A note whose stored text is empty also goes on to the paragraph
  // preview.
  const text = isNote && (db.prepare('SELECT full_text FROM kb_docs WHERE doc_id = ?').pluck().get(docId) as string);
  const read = text ? readNote(docId, text) : previewLongWork(db, row);
  return { ...docFactsOf(row), ...read, ...(sha256 && { docSha256: sha256 }) };
}

type Read = Pick<KbDocContent, 'content' | 'truncated' | 'guidance'>;

function readNote(docId: string, text: string): Read {
  if (text.length <= MAX_NOTE_CHARS) return { content: text, truncated: false };
  const guidance = `内容超过单次上限，已返回前 26,000 字符；如需继续阅读请调用 kb_read_range(docId="${docId}")。`;
  return { content: cutText(text, MAX_NOTE_CHARS), truncated: true, guidance };
}

function previewLongWork(db: Db, { docId, charCount, paragraphCount }: DocRow): Read {
  const paragraphs = readParagraphs(db, docId, 1, MAX_PREVIEW_PARAGRAPHS);
  const lines: string[] = [];
  let used = 0;
  let chapter = '';
  // Already true when the document has more paragraphs than were read, even if all of those fit.
  let truncated = paragraphs.length < paragraphCount;
  for (const { ordinal, chapterTitle = '', text } of paragraphs) {
    const heading = `### ${chapterTitle}`;
    // The 2 is for the blank line that joins the parts. A heading that does not fit is left out
    // without being remembered, so the next paragraph tries it again.
    if (chapterTitle && chapterTitle !== chapter && used + heading.length + 2 <= MAX_PREVIEW_CHARS) {
      lines.push(heading);
      used += heading.length + 2;
      chapter = chapterTitle;
    }
    const line = `[#${ordinal}] ${text}`;
    if (used + line.length > MAX_PREVIEW_CHARS) {
      if (lines.length === 0) lines.push(`${cutText(line, MAX_PREVIEW_CHARS - 1)}…`);
      truncated = true;
      break;
    }
    lines.push(line);
    used += line.length + 2;
  }
  const content = lines.join('\n\n');
  if (!truncated) return { content, truncated };
  const count = charCount.toLocaleString('zh-CN');
  const guidance = `该文档为长篇资料（共 ${count} 字 / ${paragraphCount} 段），已返回开篇概览。请使用 kb_read_range(docId="${docId}", startIdx, endIdx) 按段落序号分段精读。`;
  return { content, truncated, guidance };
}

export function readKbRangeById(
  db: Db,
  mounts: readonly KbMountStatus[],
  { docId, startIdx = 1, endIdx, beforeCount = 5, afterCount = 10 }: KbRangeRequest,
): KbDocRange {
  const { mountId, mountName, relPath, title, docKind, paragraphCount, sha256 } = findDoc(db, mounts, docId);
  // At least 1, so that the clamp below has a valid range for a document without paragraphs.
  const total = Math.max(1, paragraphCount);
  const start = clamp(Math.trunc(startIdx), 1, total);
  // Without an end, 25 paragraphs are wanted: a start of 100 in a document of 500 gives 124. An
  // end before the start gives the start alone.
  const wanted = Math.max(start, Math.trunc(endIdx ?? Math.min(total, start + 24)));
  const end = Math.min(total, start + MAX_KB_RANGE_SPAN - 1, wanted);
  const from = Math.max(1, start - clamp(Math.trunc(beforeCount), 0, 40));
  // Asking for 100 to 400 of 500 gives an end of 179, and with the default context 95 to 189. With
  // 40 on both sides it is 60 to 179: the window limit takes only from the context after the end,
  // never from the wanted span.
  const to = Math.min(total, end + clamp(Math.trunc(afterCount), 0, 40), from + MAX_KB_RANGE_WINDOW - 1);
  const paragraphs = withinBudget(readParagraphs(db, docId, from, to), start);
  // Taken from what is really returned, so that the two flags below also tell of paragraphs
  // dropped by the budget.
  const startOrdinal = paragraphs[0]?.ordinal ?? from;
  const endOrdinal = paragraphs.at(-1)?.ordinal ?? to;
  return {
    docId,
    mountId,
    mountName,
    relPath,
    title,
    docKind,
    paragraphs,
    startOrdinal,
    endOrdinal,
    totalParagraphs: paragraphCount,
    hasMoreBefore: startOrdinal > 1,
    hasMoreAfter: endOrdinal < paragraphCount,
    ...(sha256 && { docSha256: sha256 }),
  };
}

/**
 * As many paragraphs as fit. Those before the one at `start` are only its context, and must not take its place; so the
 * first of them go until it fits.
 */
function withinBudget(paragraphs: readonly NumberedParagraph[], start: number): NumberedParagraph[] {
  const costOf = ({ text, chapterTitle = '' }: NumberedParagraph) => text.length + chapterTitle.length;
  const wanted = paragraphs.findIndex(({ ordinal }) => ordinal >= start);
  let first = Math.max(0, wanted);
  // Starts with the cost of the wanted paragraph and walks back through its context while the sum
  // fits. With costs of 9,000 and 8,000 before a wanted 10,000, the sum goes to 18,000 and then
  // 27,000, so only the nearer one stays.
  for (let used = wanted < 0 ? 0 : costOf(paragraphs[wanted]!); first > 0; first--) {
    used += costOf(paragraphs[first - 1]!);
    if (used > MAX_KB_RANGE_CHARS) break;
  }
  const fitting: NumberedParagraph[] = [];
  let used = 0;
  for (const paragraph of paragraphs.slice(first)) {
    used += costOf(paragraph);
    if (used > MAX_KB_RANGE_CHARS) {
      // Reached when a single paragraph is over the budget. It is cut rather than dropped, or the
      // reader would get nothing and could not move on.
      if (fitting.length === 0) {
        fitting.push({ ...paragraph, text: `${cutText(paragraph.text, MAX_KB_RANGE_CHARS - 1)}…` });
      }
      break;
    }
    fitting.push(paragraph);
  }
  return fitting;
}

function readParagraphs(db: Db, docId: string, from: number, to: number): NumberedParagraph[] {
  const rows = db
    .prepare<[string, number, number], Required<NumberedParagraph>>(
      `SELECT ordinal, chapter_title AS chapterTitle, text FROM kb_paragraphs
       WHERE doc_id = ? AND ordinal BETWEEN ? AND ? ORDER BY ordinal`,
    )
    .all(docId, from, to);
  // An empty chapter title is left out, and the defaults in the callers put it back.
  return rows.map(({ ordinal, chapterTitle, text }) => ({ ordinal, ...(chapterTitle && { chapterTitle }), text }));
}
