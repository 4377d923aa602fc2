import type { NumberedParagraph, ReferenceRange } from '#shared/records/reference';
import { cutText } from '#shared/text/cut';
import { required, stringOnly, type Tool, textList, trimmed } from './arguments';

/** As many paragraphs and characters as a model gets in one answer; the shelf itself would read out a whole volume. */
const MAX_ASKED = 80;
const MAX_PARAGRAPHS = 120;
const MAX_CHARS = 24_000;

/** The works on the writer's reference shelf. */
export const REFERENCE_TOOLS: Record<string, Tool> = {
  async reference_search({ referenceProvider }, { query, mode, workIds, categories }) {
    const found = await referenceProvider.search({
      query: searchText(query, '检索词无效'),
      mode: stringOnly(mode) ?? 'local',
      workIds: textList(workIds),
      categories: textList(categories),
    });
    // Writers see the folders that they have mounted on the same shelf.
    return found.totalCount > 0 ? found : { ...found, notice: '作者挂载的资料不在其中，请再用 kb_search 检索。' };
  },
  reference_result: ({ referenceProvider }, { jobId }) =>
    referenceProvider.getResult({ jobId: required(jobId, '缺少 jobId') }),
  reference_card: ({ referenceProvider }, { cardId, workId }) =>
    referenceProvider.getCard({ cardId: required(cardId, '缺少 cardId'), workId: stringOnly(workId) }),
  async reference_read({ referenceProvider }, { volumeId, workId, revisionId, start, end }) {
    const from = ordinalOf(start) ?? 1;
    const to = Math.min(ordinalOf(end) ?? from, from + MAX_ASKED - 1);
    return shortRange(
      await referenceProvider.readRange({
        volumeId: required(volumeId, '缺少 volumeId'),
        workId: stringOnly(workId),
        revisionId: stringOnly(revisionId),
        startOrdinal: from,
        endOrdinal: to,
      }),
    );
  },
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
