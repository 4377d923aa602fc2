/** What stored files and pages hand over is anything at all until one of these says otherwise. */

/** A JSON object: neither null nor a list. */
export const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The text without surrounding blanks; nothing when none is left, or when it is no text. */
export const trimmedText = (value: unknown): string | undefined =>
  (typeof value === 'string' && value.trim()) || undefined;

/** The record without the keys that hold nothing, so that an optional key is either there with a value or absent. */
export const withoutUndefined = <T extends object>(record: T): T =>
  Object.values(record).includes(undefined)
    ? (Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T)
    : record;
