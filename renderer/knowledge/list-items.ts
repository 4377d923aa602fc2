import type { KbDocKind, KbDocSummary, KbSearchHit } from '#shared/records/knowledge';
import { formatCount } from '../controls/count';
import { api } from '../state/bridge';
import { type Excerpt, excerptOfNote, excerptOfParagraphs } from './excerpt';

const SHOWN_PARAGRAPHS = 12;
const SHOWN_HEADINGS = 4;

/** A document of the shelf, or a passage that was found in one. */
export interface KbListItem
  extends Pick<KbDocSummary, 'docId' | 'mountId' | 'mountName' | 'relPath' | 'title' | 'format' | 'docKind' | 'tags'> {
  id: string;
  paragraphStart: number;
  paragraphEnd: number;
  snippet: string;
  chapterTitle?: string;
}

/** While there is something to search for, what was found; otherwise all documents. */
export function buildKbListItems(
  query: string,
  hits: readonly KbSearchHit[],
  docs: readonly KbDocSummary[],
): KbListItem[] {
  return query.trim() ? hits.map(itemOfHit) : docs.map(itemOfDoc);
}

const itemOfHit = (hit: KbSearchHit): KbListItem => ({ ...hit, id: hit.hitId });

const itemOfDoc = (doc: KbDocSummary): KbListItem => ({
  ...doc,
  id: doc.docId,
  paragraphStart: 1,
  paragraphEnd: Math.max(1, Math.min(doc.paragraphCount, SHOWN_PARAGRAPHS)),
  snippet:
    doc.headings.length > 0
      ? `目录：${doc.headings.slice(0, SHOWN_HEADINGS).join(' · ')}`
      : `${formatCount(doc.charCount)} 字 · ${doc.paragraphCount} 段`,
});

/** The text that is copied or quoted for an item: a note from its beginning, or the passage. At least the snippet. */
export async function resolveKbExcerptText(item: KbListItem, bookKey: string | null): Promise<Excerpt> {
  const { docId, docKind, paragraphStart: startIdx, paragraphEnd: endIdx } = item;
  const snippet = { startLine: startIdx, endLine: endIdx, text: item.snippet };
  if (docKind === 'note') {
    const doc = await api.kb.readDoc(docId, bookKey);
    return doc.ok && doc.data.content ? excerptOfNote(doc.data) : snippet;
  }
  const range = await api.kb.readRange({ docId, bookKey, startIdx, endIdx, beforeCount: 0, afterCount: 0 });
  return (range.ok && excerptOfParagraphs(range.data.paragraphs)) || snippet;
}

export const DOC_KIND_OPTIONS: readonly { value: KbDocKind | ''; label: string }[] = [
  { value: '', label: '全部类型' },
  { value: 'note', label: '技巧/卡片' },
  { value: 'long_work', label: '长篇原著' },
];
