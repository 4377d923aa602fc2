/**
 * The new value, in which every part that is as before is the very object from before. The back end sends whole records
 * with each answer; so only what has changed in them is drawn again.
 */
export function withKnownParts<T>(known: unknown, value: T): T {
  if (known === value || typeof known !== 'object' || typeof value !== 'object' || !known || !value) return value;
  const before = known as Record<string, unknown>;
  const parts = Object.entries(value).map(([key, part]) => [key, withKnownParts(before[key], part)] as const);
  const isSame = parts.length === Object.keys(before).length && parts.every(([key, part]) => part === before[key]);
  if (isSame) return known as T;
  return (Array.isArray(value) ? parts.map(([, part]) => part) : Object.fromEntries(parts)) as T;
}
