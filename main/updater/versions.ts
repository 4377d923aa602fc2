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
  const [, numbers = a, preview] = VERSION_RE.exec(a) ?? [];
  const [, otherNumbers = b, otherPreview] = VERSION_RE.exec(b) ?? [];
  const order = compareCounting(numbers, otherNumbers);
  if (order !== 0 || preview === otherPreview) return order;
  // A version comes after its own previews.
  return preview && otherPreview ? compareCounting(preview, otherPreview) : preview ? -1 : 1;
}

/** Of two numbers the smaller comes first, however many digits it has; letters come after numbers. */
const compareCounting = (a: string, b: string) => a.localeCompare(b, 'en', { numeric: true });
