import type { NumberedParagraph, ReferenceRange } from '#shared/records/reference';
import { cutText } from '#shared/text/cut';
import type { AssistantServices } from '../given';
import { type Args, required, stringOnly, type Tool, textList, trimmed } from './arguments';

type Shelf = AssistantServices['referenceShelf'];

/** As many paragraphs and characters as a model gets in one answer; the shelf itself would read out a whole volume. */
const MAX_ASKED = 80;
const MAX_PARAGRAPHS = 120;
const MAX_CHARS = 24_000;

/** Tools that read the writer's reference shelf. `prepare` checks the arguments, whether or not there is a shelf. */
const onShelf =
  <Prepared>(
    tool: string,
    prepare: (args: Args) => Prepared,
    run: (shelf: Shelf, prepared: Prepared, args: Args) => unknown,
  ): Tool =>
  ({ referenceProvider }, args) => {
    const prepared = prepare(args);
    return referenceProvider ? run(referenceProvider, prepared, args) : emptyReferenceNotice(tool);
  };

const emptyReferenceNotice = (tool: string) => ({
  available: false,
  tool,
  hits: [],
  message:
    '当前尚未导入本地参考书架资料（Milestone 5 将接入参考书架 FTS5 全文检索；当前可正常使用本书设定、看板及联网搜索工具）。',
});

export const REFERENCE_TOOLS: Record<string, Tool> = {
  reference_search: onShelf(
    'reference_search',
    ({ query }) => searchText(query, '检索词无效'),
    (shelf, query, { mode, workIds, categories }) =>
      shelf.search({
        query,
        mode: stringOnly(mode) ?? 'local',
        workIds: textList(workIds),
        categories: textList(categories),
      }),
  ),
  reference_result: onShelf(
    'reference_result',
    ({ jobId }) => required(jobId, '缺少 jobId'),
    (shelf, jobId) => shelf.getResult({ jobId }),
  ),
  reference_card: onShelf(
    'reference_card',
    ({ cardId }) => required(cardId, '缺少 cardId'),
    (shelf, cardId, { workId }) => shelf.getCard({ cardId, workId: stringOnly(workId) }),
  ),
  reference_read: onShelf(
    'reference_read',
    ({ volumeId }) => required(volumeId, '缺少 volumeId'),
    async (shelf, volumeId, { workId, revisionId, start, end }) => {
      const from = ordinalOf(start) ?? 1;
      const to = Math.min(ordinalOf(end) ?? from, from + MAX_ASKED - 1);
      const range = { startOrdinal: from, endOrdinal: to };
      return shortRange(
        await shelf.readRange({ volumeId, workId: stringOnly(workId), revisionId: stringOnly(revisionId), ...range }),
      );
    },
  ),
};

/** A query for one of the writer's stores. */
export function searchText(value: unknown, refusal: string): string {
  const query = trimmed(value);
  if (!query || query.length > 1000) throw new Error(refusal);
  return query;
}

/** Paragraph numbers are also written like "p012". */
function ordinalOf(value: unknown): number | undefined {
  const digits = /^p?(\d{1,9})$/i.exec(trimmed(value))?.[1];
  return Number(digits) || undefined;
}

function shortRange(range: ReferenceRange): ReferenceRange {
  const paragraphs: NumberedParagraph[] = [];
  let chars = 0;
  for (const paragraph of range.paragraphs) {
    chars += paragraph.text.length;
    if (paragraphs.length === MAX_PARAGRAPHS || (chars > MAX_CHARS && paragraphs.length > 0)) break;
    paragraphs.push({ ...paragraph, text: cutText(paragraph.text, MAX_CHARS) });
  }
  const last = paragraphs.at(-1);
  if (!last || paragraphs.length === range.paragraphs.length) return { ...range, paragraphs };
  return { ...range, paragraphs, endOrdinal: last.ordinal, hasMoreAfter: true };
}
