import { trimmedText } from '#shared/values';

/** Windows show versions in one line, and a mirror could send a line of any length. */
const MAX_VERSION_CHARS = 64;
const VERSION_RE = /^(\d+\.\d+\.\d+)(?:-([A-Za-z0-9.-]+))?(?:\+[A-Za-z0-9.-]+)?$/;

/** Takes the blanks and the one "v" off that many write before a version. */
export const cleanVersion = (raw: unknown): string => (trimmedText(raw) ?? '').replace(/^v/i, '');

/** Whether a text is a version such as "1.2.3" or "1.2.3-beta.1". */
export const isVersion = (text: string) => text.length <= MAX_VERSION_CHARS && VERSION_RE.test(text);

/** Negative when the first version is older, positive when it is newer. */
export function compareVersions(a: string, b: string): number {
  const [, numbers, preview] = VERSION_RE.exec(a) ?? [];
  const [, otherNumbers, otherPreview] = VERSION_RE.exec(b) ?? [];
  if (!numbers || !otherNumbers) return a.localeCompare(b);
  const order = compareParts(numbers, otherNumbers);
  if (order !== 0 || preview === otherPreview) return order;
  // A version comes after its own previews.
  return preview && otherPreview ? compareParts(preview, otherPreview) : preview ? -1 : 1;
}

/** Part by part: numbers by their size, however many digits they have, then words; whoever has more parts is newer. */
function compareParts(a: string, b: string): number {
  const [parts, others] = [a.split('.'), b.split('.')];
  for (const [index, part] of parts.entries()) {
    const other = others[index];
    if (other === undefined) return 1;
    const isNumber = /^\d+$/.test(part);
    if (isNumber !== /^\d+$/.test(other)) return isNumber ? -1 : 1;
    const order = part.localeCompare(other, undefined, { numeric: isNumber });
    if (order !== 0) return order;
  }
  return parts.length - others.length;
}
