/*
 * Builds the message for one turn: given blocks, the open document, mentioned files, quoted
 * passages, and the writer's own text last. Along the way it records in `shown` how much of each
 * open or mentioned file the model sees. Mentions share one budget in the order they were made,
 * while each quoted passage has its own limit.
 */
import type { ActiveDocumentPayload, AssistantSendPayload } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { normalizeLineEnds } from '#shared/text/line-ends';
import { attempt } from '../../attempt';
import type { VaultBookAdapter } from '../../book';
import { pathInBook } from '../book-path';
import { excerptOf, openDocumentSection } from './open-document';
import { beginningOf } from './text';

const MAX_ALL_MENTIONS_CHARS = 14_000;
const MAX_EXCERPT_CHARS = 4000;

type Adapter = Pick<VaultBookAdapter, 'bookRoot' | 'readBookFile'>;
type Payload = Pick<AssistantSendPayload, 'text' | 'mentions' | 'attachments' | 'activeDocument'>;

/**
 * The writer's text, after everything that belongs to it in this turn. `blocks` come first, and may be empty. `shown`
 * gets what the model sees of each document here, by its path in the book.
 */
export function buildUserTurnPrompt(
  adapter: Adapter | null,
  payload: Payload,
  blocks: readonly string[],
  shown = new Map<string, string>(),
): string {
  const { activeDocument, mentions } = payload;
  // Comes before the mentions, which compare their text with what is already recorded for the same
  // file.
  if (adapter && activeDocument) noteOpenDocument(adapter, activeDocument, shown);
  return [
    ...blocks.map((block) => block.trim()),
    openDocumentSection(activeDocument),
    ...(adapter ? mentionSections(adapter, mentions, shown) : []),
    ...attachmentSections(payload.attachments),
    payload.text.trim(),
  ]
    .filter(Boolean)
    .join('\n\n');
}

function noteOpenDocument(adapter: Adapter, document: ActiveDocumentPayload, shown: Map<string, string>): void {
  const { relPath } = document;
  const file = attempt(() => adapter.readBookFile(pathInBook(adapter.bookRoot, relPath, relPath), true));
  // A document that is not on disk is still shown in the prompt, but not recorded.
  if (!file?.existed) return;
  const { excerpt } = excerptOf(document);
  // When the whole file is visible, its text is recorded with its own line ends, not the
  // normalized ones of the excerpt.
  shown.set(file.path, excerpt === normalizeLineEnds(file.text) ? file.text : excerpt);
}

function mentionSections(adapter: Adapter, mentions: unknown, shown: Map<string, string>): string[] {
  const sections: string[] = [];
  let budget = MAX_ALL_MENTIONS_CHARS;
  for (const mentioned of mentionedPaths(mentions)) {
    const file = attempt(() => adapter.readBookFile(mentioned, true));
    // A file that cannot be read or is empty gets no section and uses none of the budget.
    if (!file?.content) continue;
    const max = Math.min(MAX_EXCERPT_CHARS, budget);
    sections.push(`【@提及文件：${file.path}】\n${beginningOf(file.content, max)}`);
    const known = cutText(file.text, max);
    // The longer view wins, so mentioning the open document does not replace a larger excerpt with
    // a shorter beginning.
    if (file.existed && known.length >= (shown.get(file.path) ?? '').length) shown.set(file.path, known);
    budget -= Math.min(file.content.length, max);
  }
  return sections;
}

/**
 * Backslashes are turned before duplicates are removed, so both spellings of a path count as one.
 */
function mentionedPaths(mentions: unknown): string[] {
  const paths = (Array.isArray(mentions) ? mentions : []).map((path) => String(path).trim().replaceAll('\\', '/'));
  return [...new Set(paths.filter(Boolean))];
}

function attachmentSections(attachments: Payload['attachments']): string[] {
  return (Array.isArray(attachments) ? attachments : []).flatMap((quoted) => {
    const { relPath, startLine, endLine, text } = quoted ?? {};
    if (typeof text !== 'string' || !text.trim()) return [];
    // Line numbers of 0 mean that there is no range, and the heading then has only the path.
    const range = startLine && endLine ? `:L${startLine}-${endLine}` : '';
    return `【引用选区：${relPath}${range}】\n${beginningOf(text, MAX_EXCERPT_CHARS)}`;
  });
}
