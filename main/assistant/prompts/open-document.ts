import type { ActiveDocumentPayload } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { normalizeLineEnds } from '#shared/text/line-ends';
import { cleanPromptLine, partNote } from './text';

const MAX_PATH_CHARS = 260;
const MAX_CONTENT_CHARS = 12_000;
const MAX_EXCERPT_CHARS = 3000;

interface DocumentExcerpt {
  excerpt: string;
  /** Lines of the content, counted from 1. */
  startLine: number;
  endLine: number;
  isPart: boolean;
}

/** The lines around the cursor, whole as long as the cursor's own line fits. */
export function buildActiveDocumentExcerpt(
  content: unknown,
  cursorLine: unknown,
  maxChars = MAX_EXCERPT_CHARS,
): DocumentExcerpt {
  const text = typeof content === 'string' ? normalizeLineEnds(content) : '';
  const lines = text.split('\n');
  if (text.length <= maxChars) return { excerpt: text, startLine: 1, endLine: lines.length, isPart: false };

  const cursor = Number.isFinite(cursorLine) ? Math.trunc(cursorLine as number) : 1;
  let from = Math.min(Math.max(cursor, 1), lines.length) - 1;
  let to = from;
  let cost = lines[from]!.length;
  const takes = (line: string | undefined) => {
    if (line === undefined || cost + line.length + 1 > maxChars) return false;
    cost += line.length + 1;
    return true;
  };
  for (let grown = true; grown; ) {
    const above = takes(lines[from - 1]);
    if (above) from--;
    const below = takes(lines[to + 1]);
    if (below) to++;
    grown = above || below;
  }
  const excerpt = cutText(lines.slice(from, to + 1).join('\n'), maxChars);
  return { excerpt, startLine: from + 1, endLine: to + 1, isPart: true };
}

/** What the prompt shows of the document in the editor. */
export function excerptOf({ content, cursorLine }: ActiveDocumentPayload): DocumentExcerpt {
  return buildActiveDocumentExcerpt(typeof content === 'string' ? cutText(content, MAX_CONTENT_CHARS) : '', cursorLine);
}

/** The section of the prompt with the document in the editor; empty when there is none. */
export function openDocumentSection(document: ActiveDocumentPayload | undefined): string {
  const path = cleanPromptLine(document?.relPath, MAX_PATH_CHARS);
  if (!document || !path) return '';
  const { excerpt, startLine, endLine, isPart } = excerptOf(document);
  // A new chapter is what the writer means by "this chapter".
  if (!excerpt.trim() && !isPart) return `【当前打开文档：${path}（还是空白）】`;
  const first = Number.isFinite(document.startLine) ? Math.trunc(document.startLine!) : 1;
  const shift = Math.max(first, 1) - 1;
  const unsaved = document.dirty ? ' · 未保存缓冲区' : '';
  const note = isPart ? `\n\n${partNote('光标附近的部分')}` : '';
  return `【当前打开文档：${path} (L${startLine + shift}-${endLine + shift}${unsaved})】\n${excerpt}${note}`;
}
