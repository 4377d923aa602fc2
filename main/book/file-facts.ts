import { once } from 'node:events';
import { readFileSync, rmSync, type Stats, statSync } from 'node:fs';
import Database from 'better-sqlite3';
import { takeTurns } from '../turns';
import { startWorker } from '../worker';
import { FACTS_VERSION, factsOf, type TextFacts } from './text-facts';

/** Many may hold the same record; nobody changes it. */
export type FileFacts = Readonly<TextFacts & { /** When the file was last changed. */ mtimeMs: number }>;

/** The facts of a file and how it looked when they were taken. */
interface Kept {
  size: number;
  ctimeMs: number;
  facts: FileFacts;
}

/**
 * How coarse the times of files may be: a file changed so recently may change again without showing it,
 * and its facts are not kept. Any later change shows, as times hold fractions of a microsecond.
 */
const TIME_GRAIN_MS = 20;
/** A document longer than this would hold up everybody while it is read. */
const MAX_READ_HERE = 512 * 1024;

/**
 * Knows facts about the documents of all books and reads a file again only after it has changed.
 * They also last from one start to the next, in a database that may be deleted at any time.
 */
export class FileFactsStore {
  readonly #kept = new Map<string, Kept>();
  #table: FactsTable | null = null;

  /** Without a path the facts last as long as the process. */
  constructor(databasePath?: string) {
    if (databasePath) this.#table = openFactsTable(databasePath);
  }

  /** The facts of each file in the order asked, null for one that cannot be read. Other work goes on meanwhile. */
  async read(paths: readonly string[]): Promise<(FileFacts | null)[]> {
    const turn = takeTurns();
    const answers: (FileFacts | null)[] = [];
    let fresh = new Map<string, Kept>();
    const store = () => {
      if (fresh.size > 0) this.#withTable((table) => table.write(fresh));
      fresh = new Map();
    };
    for (const path of paths) {
      const facts = this.#read(path, fresh);
      answers.push(facts instanceof Promise ? await facts : facts);
      if (fresh.size >= 1000) store();
      const wait = turn();
      if (wait) await wait;
    }
    store();
    return answers;
  }

  /** What is known of a file without reading it: no more than when it was changed, if it is new or has changed. */
  known(path: string): FileFacts | Pick<FileFacts, 'mtimeMs'> | null {
    try {
      const status = statSync(path);
      return this.#unchanged(path, status) ?? status;
    } catch {
      return null;
    }
  }

  close(): void {
    this.#withTable((table) => table.close());
    this.#table = null;
  }

  #read(path: string, fresh: Map<string, Kept>): FileFacts | null | Promise<FileFacts | null> {
    try {
      // Before the text is read, so that a change in between shows the next time.
      const status = statSync(path);
      return this.#unchanged(path, status) ?? this.#readAnew(path, status, fresh);
    } catch {
      return null;
    }
  }

  #unchanged(path: string, { size, ctimeMs, mtimeMs }: Stats): FileFacts | undefined {
    const kept = this.#kept.get(path) ?? this.#fromTable(path);
    const isUnchanged = kept?.size === size && kept.ctimeMs === ctimeMs && kept.facts.mtimeMs === mtimeMs;
    return isUnchanged ? kept.facts : undefined;
  }

  #readAnew(path: string, { size, mtimeMs, ctimeMs }: Stats, fresh: Map<string, Kept>) {
    const isSettled = Date.now() - ctimeMs >= TIME_GRAIN_MS;
    const keep = (text: TextFacts): FileFacts => {
      const kept = { size, ctimeMs, facts: { mtimeMs, ...text } };
      if (isSettled) {
        this.#kept.set(path, kept);
        fresh.set(path, kept);
      }
      return kept.facts;
    };
    return size > MAX_READ_HERE ? readInWorker(path).then(keep, () => null) : keep(factsOf(readFileSync(path, 'utf8')));
  }

  #fromTable(path: string): Kept | undefined {
    const kept = this.#withTable((table) => table.read(path));
    if (kept) this.#kept.set(path, kept);
    return kept;
  }

  /** A table that fails is done without. */
  #withTable<T>(use: (table: FactsTable) => T): T | undefined {
    try {
      return this.#table ? use(this.#table) : undefined;
    } catch (error) {
      console.error('[Quilvane] facts about documents are no longer kept:', error);
      this.#table = null;
      return undefined;
    }
  }
}

async function readInWorker(path: string): Promise<TextFacts> {
  const [facts] = await once(startWorker('text-facts', { path }), 'message');
  return facts;
}

const MAX_ROWS = 200_000;

type FactsTable = ReturnType<typeof createFactsTable>;

function openFactsTable(path: string): FactsTable | null {
  try {
    return createFactsTable(path);
  } catch {
    for (const ending of ['', '-wal', '-shm']) rmSync(path + ending, { force: true });
  }
  try {
    return createFactsTable(path);
  } catch (error) {
    console.error('[Quilvane] facts about documents cannot be kept:', error);
    return null;
  }
}

function createFactsTable(path: string) {
  const database = new Database(path);
  database.pragma('journal_mode = WAL');
  database.pragma('synchronous = NORMAL');
  if (database.pragma('user_version', { simple: true }) !== FACTS_VERSION) {
    database.exec('DROP TABLE IF EXISTS facts');
    database.pragma(`user_version = ${FACTS_VERSION}`);
  }
  database.exec('CREATE TABLE IF NOT EXISTS facts (path TEXT PRIMARY KEY, size, ctimeMs, facts)');
  // Rows of files that are gone are never asked for again; the oldest make room.
  database.exec(`DELETE FROM facts WHERE rowid <= (SELECT max(rowid) FROM facts) - ${MAX_ROWS}`);

  type Row = Omit<Kept, 'facts'> & { facts: string };
  const select = database.prepare<[string], Row>('SELECT size, ctimeMs, facts FROM facts WHERE path = ?');
  const insert = database.prepare('INSERT OR REPLACE INTO facts VALUES (?, ?, ?, ?)');
  return {
    read(path: string): Kept | undefined {
      const row = select.get(path);
      return row && { ...row, facts: JSON.parse(row.facts) };
    },
    write: database.transaction((rows: ReadonlyMap<string, Kept>) => {
      for (const [path, { size, ctimeMs, facts }] of rows) insert.run(path, size, ctimeMs, JSON.stringify(facts));
    }),
    close: () => database.close(),
  };
}
