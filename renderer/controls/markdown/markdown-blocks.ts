const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/;
/** Parts two scenes; three tildes may begin code. */
const ROW_OF_TILDES = /^~{5}[~\s]*$/;
const LIST_ITEM = /^ {0,3}([-+*]|\d{1,9}[.)])\s/;
/** Targets of links and footnotes may stand anywhere, and hold for the whole text. */
const DEFINITION = /^ {0,3}\[[^\]]+\]:/m;

/**
 * Cuts Markdown into blocks that look the same when each is shown alone. Text that is appended changes only the last
 * one, so a long answer is not parsed anew with each word.
 */
export function splitMarkdown(text: string): string[] {
  if (DEFINITION.test(text)) return [text];
  const blocks: string[] = [];
  let start = 0;
  let fence = '';
  let isInList = false;
  let isAfterBlank = false;
  for (let from = 0, end = 0; from < text.length; from = end) {
    end = text.indexOf('\n', from) + 1 || text.length;
    const line = text.slice(from, end);
    if (line.trim() === '') {
      isAfterBlank = true;
      continue;
    }
    if (!fence && ROW_OF_TILDES.test(line)) {
      blocks.push(text.slice(start, from), '***');
      start = end;
      isInList = isAfterBlank = false;
      continue;
    }
    const isItem = LIST_ITEM.test(line);
    // An indented line may belong to what stands above it, and an item to the list there.
    if (isAfterBlank && !fence && !/^\s/.test(line) && !(isInList && isItem)) {
      blocks.push(text.slice(start, from));
      start = from;
      isInList = false;
    }
    isAfterBlank = false;
    isInList ||= isItem && !fence;
    const mark = FENCE.exec(line)?.[1];
    if (!fence) fence = mark ?? '';
    else if (mark?.startsWith(fence) && line.trim() === mark) fence = '';
  }
  blocks.push(text.slice(start));
  return blocks;
}

/** Thirty quotes and lists within each other. */
const DEEP = /^(?:(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])[ \t])){30}|[ \t]{200})/m;
const MARKS = /[*_~[]/g;
const MAX_MARKS = 2000;
/** Makes a heading of the line above it. */
const UNDERLINE = /^ {0,3}(?:=+|-+)[ \t]*$/gm;
const MAX_UNDERLINES = 500;

/**
 * Whether parsing this block would take minutes, or fail and take the conversation from the screen. Nobody writes such
 * a text, but a model that repeats itself does.
 */
export const isTangled = (block: string) =>
  DEEP.test(block) || count(block, MARKS) > MAX_MARKS || count(block, UNDERLINE) > MAX_UNDERLINES;

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;
