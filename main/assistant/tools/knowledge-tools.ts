/*
 * Turns a model's calls into requests to the writer's mounted folders. Loose arguments are first
 * reduced to a filter, a query or a document id, and the book's key goes with each request, so
 * that the provider can tell what this book may see. Listing and searching hand back what was
 * found; the two reading tools also report the passage through `cite` before they return it.
 */
import type { KbCitation } from '#shared/records/assistant';
import type { KbDocFilter, KbDocKind } from '#shared/records/knowledge';
import { cutText } from '#shared/text/cut';
import { type Args, clamped, givenText, required, type Tool, wholeNumber } from './arguments';
import type { ToolExecutionContext } from './context';
import { searchText } from './reference-tools';

const MAX_SNIPPET_CHARS = 180;
/** So many paragraphs of a document count as read when it was read whole. */
const MAX_CITED_PARAGRAPHS = 12;

/** The folders that the writer has mounted. Only those that are enabled for the book can be seen. */
export const KNOWLEDGE_TOOLS: Record<string, Tool> = {
  // A limit of 0 is raised to 1. Mounts are copied field by field, so whatever else the provider
  // tells of them, such as a root path, does not reach the model.
  async kb_list_tree({ kbProvider, kbBookKey }, args) {
    const filter = { ...filterOf(args), bookKey: kbBookKey, limit: clamped(args.limit, 1, 300, 100) };
    const { mounts, folders, docs, totalDocs } = await kbProvider.listTree(filter);
    return {
      mounts: mounts
        .filter(({ effectiveEnabled }) => effectiveEnabled)
        .map(({ id, name, docCount, noteCount, longWorkCount }) => ({ id, name, docCount, noteCount, longWorkCount })),
      folders,
      docs,
      totalDocs,
    };
  },

  kb_search({ kbProvider, kbBookKey }, args) {
    const query = searchText(args.query, '知识库检索词无效');
    return kbProvider.search(query, {
      ...filterOf(args),
      bookKey: kbBookKey,
      limit: clamped(args.limit, 1, 30, 12),
    });
  },

  async kb_read_doc(ctx, args) {
    const doc = await ctx.kbProvider.readDoc(docIdOf(args), ctx.kbBookKey);
    // The lower bound keeps the range valid for a document without paragraphs: 500 are cited as 1
    // to 12, 7 as 1 to 7, and 0 as 1 to 1.
    const paragraphEnd = Math.max(1, Math.min(doc.paragraphCount, MAX_CITED_PARAGRAPHS));
    cite(ctx, doc, doc.content, { paragraphStart: 1, paragraphEnd });
    return doc;
  },

  async kb_read_range(ctx, args) {
    const range = await ctx.kbProvider.readRange({
      docId: docIdOf(args),
      bookKey: ctx.kbBookKey,
      startIdx: wholeNumber(args.startIdx),
      endIdx: wholeNumber(args.endIdx),
      beforeCount: wholeNumber(args.beforeCount),
      afterCount: wholeNumber(args.afterCount),
    });
    const text = range.paragraphs.map((paragraph) => paragraph.text).join(' ');
    cite(ctx, range, text, { paragraphStart: range.startOrdinal, paragraphEnd: range.endOrdinal });
    return range;
  },
};

/**
 * A blank id and an unknown kind such as "both" become undefined, so they widen the answer instead
 * of failing the call.
 */
const filterOf = ({ mountId, folderPrefix, docKind }: Args): KbDocFilter => ({
  mountId: givenText(mountId),
  folderPrefix: givenText(folderPrefix),
  docKind: docKind === 'note' || docKind === 'long_work' ? docKind : undefined,
});

const docIdOf = ({ docId }: Args) => required(docId, '缺少 docId');

/** The writer sees under the answer what the model has read for it. */
function cite(
  { onKbCitation }: ToolExecutionContext,
  doc: Pick<KbCitation, 'docId' | 'mountId' | 'mountName' | 'relPath' | 'title' | 'docSha256'> & { docKind: KbDocKind },
  text: string,
  paragraphs: Pick<KbCitation, 'paragraphStart' | 'paragraphEnd'>,
): void {
  // The fields are picked because callers pass the whole answer, whose full text must not travel
  // with the citation.
  const { docId, mountId, mountName, relPath, title, docKind, docSha256 } = doc;
  onKbCitation({
    docId,
    mountId,
    mountName,
    relPath,
    title,
    docKind,
    snippet: cutText(text.replace(/\s+/g, ' ').trim(), MAX_SNIPPET_CHARS),
    ...paragraphs,
    source: 'tool_read',
    ...(docSha256 && { docSha256 }),
  });
}
