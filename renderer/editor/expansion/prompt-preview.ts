import { withoutColorTags } from '#shared/text/color-marks';
import { cutText } from '#shared/text/cut';

const MAX_LABEL = 18;
const BRACKETS = [/^\(\((.*)\)\)$/s, /^（（(.*)））$/s, /^\((.*)\)$/s, /^（(.*)）$/s];

/** A few words that tell which prompt a text is written for. */
export function extractPromptPreview(originalSlice: string, promptOverride?: string): string {
  const prompt = promptOverride?.trim() || insideBrackets(withoutColorTags(originalSlice).trim());
  const label = prompt.replace(/\s+/g, ' ').trim() || '扩写片段';
  return label.length > MAX_LABEL ? `${cutText(label, MAX_LABEL)}…` : label;
}

function insideBrackets(text: string): string {
  const inside = BRACKETS.map((pair) => pair.exec(text)?.[1]).find((found) => found !== undefined) ?? text;
  // "AI: …", or whatever other prefix the prompt was written with.
  return inside.trim().replace(/^[\w\u4e00-\u9fa5]{1,12}\s*[:：]\s*(?=\S)/, '');
}

/** The length of a draft as the writer counts it: without blanks and punctuation. */
export const countPreviewChars = (text: string): number => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;
