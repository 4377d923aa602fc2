import { normalizeTextV2, tokensOf } from './search-text';

/** A paragraph of a work, with the title of its chapter. Ordinals begin with 1. */
export interface SourceParagraph {
  ordinal: number;
  chapterTitle: string;
  text: string;
}

/** A window of consecutive paragraphs of one chapter: what a search finds. */
export interface PassageChunk {
  chapterTitle: string;
  startOrdinal: number;
  endOrdinal: number;
  text: string;
  /** The normalised titles and text. */
  searchText: string;
  titleTokens: string;
  bodyTokens: string;
}

/** How long a window gets; it ends at the first paragraph that reaches the smaller of both. */
export interface WindowSize {
  targetChars: number;
  maxChars: number;
}
export const LONG_WORK_WINDOW: WindowSize = { targetChars: 460, maxChars: 680 };

/** A last paragraph up to this length begins the next window too, so that what belongs together is found together. */
const MAX_CARRIED = 140;

/** Cuts paragraphs into windows, one at a time, because making them searchable takes a while. */
export function* passageChunks(
  workTitle: string,
  volumeTitle: string,
  paragraphs: Iterable<SourceParagraph>,
  { targetChars, maxChars }: WindowSize = LONG_WORK_WINDOW,
): Generator<PassageChunk, void, undefined> {
  let window: SourceParagraph[] = [];
  let length = 0;
  let chapter = '';
  let title = searchableTitle(workTitle, volumeTitle, chapter);
  const flush = () => toChunk(window, chapter, title);

  for (const paragraph of paragraphs) {
    if (paragraph.chapterTitle !== chapter) {
      if (window.length > 0) {
        yield flush();
        window = [];
        length = 0;
      }
      chapter = paragraph.chapterTitle;
      title = searchableTitle(workTitle, volumeTitle, chapter);
    }
    window.push(paragraph);
    length += paragraph.text.length;
    if (length < targetChars && length < maxChars) continue;
    yield flush();
    const carried = window.length > 1 && paragraph.text.length <= MAX_CARRIED;
    window = carried ? [paragraph] : [];
    length = carried ? paragraph.text.length : 0;
  }
  if (window.length > 0) yield flush();
}

interface SearchableTitle {
  normalized: string;
  tokens: string;
}

function searchableTitle(...titles: string[]): SearchableTitle {
  const normalized = normalizeTextV2(titles.join(' '));
  return { normalized, tokens: tokensOf(normalized).join(' ') };
}

function toChunk(window: readonly SourceParagraph[], chapterTitle: string, title: SearchableTitle): PassageChunk {
  const text = window.map((paragraph) => paragraph.text).join('\n');
  const normalized = normalizeTextV2(text);
  return {
    chapterTitle,
    startOrdinal: window[0]!.ordinal,
    endOrdinal: window.at(-1)!.ordinal,
    text,
    searchText: `${title.normalized} ${normalized}`.trim(),
    titleTokens: title.tokens,
    bodyTokens: tokensOf(normalized).join(' '),
  };
}
