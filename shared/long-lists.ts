import type { ToPage } from './page-channel';
import { isPlainObject } from './values';

/**
 * With each answer and each event a page gets whole records, like all cards of a book, although one of thousands has
 * changed. So both ends remember the long lists that were sent last, and only what is new in them goes over the
 * channel. For this a list has to be frozen with its items: a frozen item that is still the same object is unchanged.
 * An answer that is being written is a long list of characters: each event has all that came so far.
 */
type LongList = readonly unknown[] | string;

/** One for each document that gets messages. */
export class LongListSender {
  /** By the name of the field that holds them. */
  readonly #sent = new Map<string, LongList>();

  shorten(message: ToPage): ToPage {
    const longest = longestFrozenList(message) ?? longTextOfEvent(message);
    if (!longest) return message;
    const { path, list } = longest;
    const name = path.at(-1)!;
    const last = this.#sent.get(name) ?? [];
    this.#sent.set(name, list);
    const { start, end } = whatStayed(last, list);
    const short = withField(message, path, list.slice(start, list.length - end)) as ToPage;
    return { ...short, shortened: { path, start, end } };
  }
}

/** The page's end. Items that it has already stay the same objects, and so does a list in which nothing is new. */
export class LongListReceiver {
  readonly #received = new Map<string, LongList>();

  complete({ shortened, ...message }: ToPage): ToPage {
    if (!shortened) return message;
    const { path, start, end } = shortened;
    const name = path.at(-1)!;
    const last = this.#received.get(name) ?? [];
    const news = path.reduce(fieldOf, message) as unknown as LongList;
    const isUnchanged = news.length === 0 && start + end === last.length;
    let list = last;
    if (typeof news === 'string') list = `${last.slice(0, start)}${news}`;
    else if (!isUnchanged) list = [...last.slice(0, start), ...news, ...last.slice(last.length - end)];
    this.#received.set(name, list);
    return withField(message, path, list) as ToPage;
  }
}

/** How many items at the beginning and at the end are still the same. */
function whatStayed(last: LongList, list: LongList): { start: number; end: number } {
  if (typeof list === 'string') {
    return { start: typeof last === 'string' && list.startsWith(last) ? last.length : 0, end: 0 };
  }
  const most = Math.min(last.length, list.length);
  let start = 0;
  while (start < most && isSame(last[start], list[start])) start++;
  let end = 0;
  while (end < most - start && isSame(last.at(-1 - end), list.at(-1 - end))) end++;
  return { start, end };
}

const isSame = (a: unknown, b: unknown) => a === b && Object.isFrozen(a);

const fieldOf = (value: object, name: string) => (value as Record<string, object>)[name]!;

/** A card's tags are frozen lists too, and may come before the list of all cards. */
function longestFrozenList(value: unknown): { path: string[]; list: readonly unknown[] } | undefined {
  if (Array.isArray(value)) return Object.isFrozen(value) ? { path: [], list: value } : undefined;
  if (!isPlainObject(value)) return undefined;
  let longest: ReturnType<typeof longestFrozenList>;
  for (const [name, inner] of Object.entries(value)) {
    const found = longestFrozenList(inner);
    if (found && found.list.length > (longest?.list.length ?? -1)) longest = { ...found, path: [name, ...found.path] };
  }
  return longest;
}

/** Shorter texts are sent as they are. */
const LONG_TEXT = 1000;

function longTextOfEvent(message: ToPage): { path: string[]; list: string } | undefined {
  if (message.kind !== 'event' || !isPlainObject(message.payload)) return undefined;
  let longest: ReturnType<typeof longTextOfEvent>;
  for (const [name, text] of Object.entries(message.payload)) {
    if (typeof text !== 'string' || text.length < (longest?.list.length ?? LONG_TEXT)) continue;
    longest = { path: ['payload', name], list: text };
  }
  return longest;
}

/** A copy of the value with something else at the path. */
function withField(value: unknown, [name, ...rest]: string[], field: unknown): unknown {
  if (name === undefined) return field;
  return { ...(value as object), [name]: withField(fieldOf(value as object, name), rest, field) };
}
