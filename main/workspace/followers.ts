import { dirname, join, parse } from 'node:path';
import type { RenamePair } from '#shared/records/workspace';
import { trimmedText } from '#shared/values';
import { canonicalizePath, detectWorkspaceMode, flushFolder, relPathFrom, statIfThere } from '../files';
import { followUp, followUpSurely } from '../follow-up';
import type { Follower } from '../ground';
import type { MainWindowManager } from '../windows';
import type { BookRecords, MovedBooks } from './moved-books';

type FollowerEvent = Exclude<keyof Follower, 'name'>;
type Details<Event extends FollowerEvent> = Parameters<NonNullable<Follower[Event]>>;

/** Tells the windows and every `Follower`, which explains the events, what the application did to the files. */
export class Followers {
  constructor(
    private readonly windows: Pick<
      MainWindowManager,
      'broadcastEntriesRenamed' | 'remapPopoutBindings' | 'destroyPopoutsForBook'
    >,
    private readonly followers: readonly Follower[],
    private readonly movedBooks: Pick<MovedBooks, 'find' | 'follow' | 'setAside'>,
  ) {}

  beforeDocumentSaved(workspaceRoot: string, relPath: string, contentHash: string): void {
    this.#tell('beforeDocumentSaved', workspaceRoot, relPath, contentHash);
  }

  /**
   * The page could do this itself, but after a crash between the save and its next request the old text would be
   * offered again.
   */
  draftSaved(...details: Details<'draftSaved'>): void {
    this.#tell('draftSaved', ...details);
  }

  entryDeleted(workspaceRoot: string, relPath: string): void {
    this.#tell('entryDeleted', workspaceRoot, relPath);
  }

  /**
   * Either one entry was renamed, or chapters of one folder. Paths are relative to the workspace. The windows are told
   * when everything else is up to date.
   */
  renamed(workspaceRoot: string, pairs: RenamePair[]): void {
    if (pairs.length === 0) return;
    const root = canonicalizePath(workspaceRoot);
    // Earlier versions follow at once, maybe on another disk. After a power cut they would belong to nothing.
    flushFolder(dirname(join(root, pairs[0]!.to)));
    followUp('renamed window sync', () => this.windows.remapPopoutBindings(root, pairs));
    followUp('finding the renamed book', () => {
      const isVault = detectWorkspaceMode(root) === 'vault';
      if (isVault && !pairs[0]!.from.includes('/')) this.#entryMoved(root, pairs[0]!);
      else this.#renamedInBook(root, isVault ? pairs[0]!.from.split('/')[0]! : '.', pairs);
    });
    this.#tell('renamedInWorkspace', root, pairs);
    followUp('renamed notice', () => this.windows.broadcastEntriesRenamed(root, pairs));
  }

  #renamedInBook(root: string, bookId: string, pairs: readonly RenamePair[]): void {
    const inBook = (path: string) => (bookId === '.' ? path : path.slice(bookId.length + 1));
    const renamed = pairs.map(({ from, to }) => ({ from: inBook(from), to: inBook(to) }));
    const book = { bookId, bookRoot: canonicalizePath(join(root, bookId)) };
    // What stayed behind, as a chapter's earlier versions, would never be found again.
    for (const follower of this.followers) {
      followUpSurely(`renamedInBook ${follower.name}`, () => follower.renamedInBook?.(book, renamed));
    }
  }

  #entryMoved(root: string, { from, to }: RenamePair): void {
    const [old, next] = [join(root, from), join(root, to)];
    // The renamed entry may be a file that lies beside the books.
    if (statIfThere(next)?.isDirectory()) this.movedBooks.follow([{ from: old, to: next }], this.#records);
  }

  /**
   * Lets what is stored for books follow those that another program has moved; see `MovedBooks`. Their windows follow,
   * too, unless a copy has taken the old place.
   */
  booksFound(bookRoots: readonly string[], goneVault?: string): void {
    for (const pair of this.movedBooks.find(bookRoots, this.#records, goneVault)) {
      const { root } = parse(pair.from);
      const [from, to] = [pair.from, pair.to].map((path) => relPathFrom(root, path, '.'));
      if (!from || !to || statIfThere(pair.from)) continue;
      followUp('moved window sync', () => this.windows.remapPopoutBindings(root, [{ from, to }]));
      followUp('moved notice', () => this.windows.broadcastEntriesRenamed(root, [{ from, to }]));
    }
  }

  readonly #records: BookRecords = {
    move: (from, to) => this.#tell('bookMoved', from, to),
    textsOf: (bookRoot) =>
      this.followers.flatMap(({ textsOf }) => followUp('stored texts', () => textsOf?.(bookRoot)) ?? []),
  };

  async workspaceClosed(): Promise<void> {
    await this.#tellInTurn('workspaceClosed');
  }

  /** To be called after a book was made, wherever that happened. */
  bookCreated(bookRoot: string): void {
    const root = canonicalizePath(bookRoot);
    followUp('a new book', () => {
      this.movedBooks.setAside([root], this.#records);
      this.booksFound([root]);
    });
  }

  /** When it fails, the book must not be deleted. */
  async beforeBookDeleted(givenRoot: string): Promise<void> {
    const bookRoot = canonicalizePath(givenRoot);
    this.windows.destroyPopoutsForBook(bookRoot);
    for (const follower of this.followers) await follower.beforeBookDeleted?.(bookRoot);
    await this.letGoOfBook(bookRoot);
  }

  /** To be called when the system has refused to rename the book. */
  async letGoOfBook(bookRoot: string): Promise<void> {
    await this.#tellInTurn('letGoOfBook', bookRoot);
  }

  async bookDeleted(bookRoot: string): Promise<void> {
    await this.#tellInTurn('bookDeleted', canonicalizePath(bookRoot));
  }

  async knowledgeChosen(bookRoot: string, mountIds: unknown, connectorIds: unknown): Promise<void> {
    const chosen = { mountIds: usableIds(mountIds), connectorIds: usableIds(connectorIds) };
    const enabled = await this.#tellInTurn('knowledgeChosen', canonicalizePath(bookRoot), chosen);
    if (enabled.includes(true)) this.#tell('configChanged');
  }

  #tell<Event extends FollowerEvent>(event: Event, ...details: Details<Event>): void {
    for (const follower of this.followers) void tell(follower, event, details);
  }

  /** Each follower waits until the one before it is done. Resolves to what they returned. */
  async #tellInTurn<Event extends FollowerEvent>(event: Event, ...details: Details<Event>): Promise<unknown[]> {
    const answers: unknown[] = [];
    for (const follower of this.followers) answers.push(await tell(follower, event, details));
    return answers;
  }
}

const tell = (follower: Follower, event: FollowerEvent, details: readonly unknown[]) =>
  followUp(`${event} ${follower.name}`, () =>
    (follower as Partial<Record<FollowerEvent, (...details: readonly unknown[]) => unknown>>)[event]?.(...details),
  );

/** These ids come from a page, so anything may be among them. */
const usableIds = (ids: unknown): string[] => (Array.isArray(ids) ? ids.flatMap((id) => trimmedText(id) ?? []) : []);
