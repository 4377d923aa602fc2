import type { AssistantSendPayload } from '#shared/records/assistant';
import { attempt } from '../../attempt';
import type { VaultBookAdapter } from '../../book';
import { openDocumentSection } from './open-document';
import { beginningOf } from './text';

const MAX_MENTIONS = 8;
const MAX_ALL_MENTIONS_CHARS = 14_000;
const MAX_ATTACHMENTS = 6;
const MAX_EXCERPT_CHARS = 4000;

type Adapter = Pick<VaultBookAdapter, 'readBookFile'>;
type Payload = Pick<AssistantSendPayload, 'text' | 'mentions' | 'attachments' | 'activeDocument'>;

/** The writer's text, after everything that belongs to it in this turn. `blocks` come first, and may be empty. */
export function buildUserTurnPrompt(adapter: Adapter | null, payload: Payload, blocks: readonly string[]): string {
  return [
    ...blocks.map((block) => block.trim()),
    openDocumentSection(payload.activeDocument),
    ...(adapter ? mentionSections(adapter, payload.mentions) : []),
    ...attachmentSections(payload.attachments),
    payload.text.trim(),
  ]
    .filter(Boolean)
    .join('\n\n');
}

function mentionSections(adapter: Adapter, mentions: unknown): string[] {
  const sections: string[] = [];
  let budget = MAX_ALL_MENTIONS_CHARS;
  for (const mentioned of mentionedPaths(mentions)) {
    if (budget <= 0) break;
    const file = attempt(() => adapter.readBookFile(mentioned));
    if (!file?.content) continue;
    const max = Math.min(MAX_EXCERPT_CHARS, budget);
    sections.push(`【@提及文件：${file.path}】\n${beginningOf(file.content, max)}`);
    budget -= Math.min(file.content.length, max);
  }
  return sections;
}

function mentionedPaths(mentions: unknown): string[] {
  const paths = (Array.isArray(mentions) ? mentions : []).map((path) => String(path).trim().replaceAll('\\', '/'));
  return [...new Set(paths.filter(Boolean))].slice(0, MAX_MENTIONS);
}

function attachmentSections(attachments: Payload['attachments']): string[] {
  return (Array.isArray(attachments) ? attachments : []).slice(0, MAX_ATTACHMENTS).flatMap((quoted) => {
    const { relPath, startLine, endLine, text } = quoted ?? {};
    if (typeof text !== 'string' || !text.trim()) return [];
    const range = startLine && endLine ? `:L${startLine}-${endLine}` : '';
    return `【引用选区：${relPath}${range}】\n${beginningOf(text, MAX_EXCERPT_CHARS)}`;
  });
}
