import type { KbCitation } from '#shared/records/assistant';

const MAX_CITATIONS = 10;
const MAX_BEFORE_AUTOMATIC = 8;

export const isSamePassage = (a: KbCitation, b: KbCitation): boolean =>
  a.docId === b.docId && a.paragraphStart === b.paragraphStart && a.paragraphEnd === b.paragraphEnd;

const isToolRead = ({ source }: KbCitation) => source === 'tool_read';

/**
 * Adds a source to those of the running turn. What the model read itself counts more than what it was given, and may
 * take the place of that.
 */
export function recordKbCitation(held: KbCitation[], citation: KbCitation): void {
  const same = held.findIndex((other) => isSamePassage(other, citation));
  const sameDocument = held.findIndex(({ docId }) => docId === citation.docId);
  if (same >= 0) {
    const before = held[same]!;
    if (isToolRead(citation) || !isToolRead(before)) held[same] = { ...before, ...citation };
  } else if (isToolRead(citation)) {
    const given = held.findIndex((other) => !isToolRead(other) && other.docId === citation.docId);
    if (given >= 0) {
      held[given] = citation;
      return;
    }
    if (held.length >= MAX_CITATIONS) {
      const automatic = held.findIndex((other) => !isToolRead(other));
      if (automatic < 0) return;
      held.splice(automatic, 1);
    }
    held.push(citation);
  } else if (sameDocument < 0 && held.length < MAX_BEFORE_AUTOMATIC) {
    held.push(citation);
  }
}
