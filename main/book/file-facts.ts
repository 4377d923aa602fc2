import { readFileSync, rmSync, statSync } from 'node:fs';
import Database from 'better-sqlite3';
import { countNovelNetWords } from '#shared/text/net-words';
import { takeTurns } from '../turns';

/** What one reading of a document tells. Another fact is another field here and in `factsOf`. */
export interface TextFacts {
  words: number;
}

const factsOf = (text: string): TextFacts => ({ words: countNovelNetWords(text) });

/** To be raised whenever `factsOf` tells more or something else: all that was kept is then forgotten. */
const FACTS_VERSION = 1;

export interface FileFacts extends TextFacts {
  /** When the file was last changed. */
  mtimeMs: number;
}

/** The facts of a file and how it looked when they were taken. */
interface Kept {
  size: bigint;
  mtimeNs: bigint;
  ctimeNs: bigint;
  facts: TextFacts;
}

/** How coarse the times of files may be: a file changed so recently may change again without showing it. */
const TIME_GRAIN_MS = 20;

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
      answers.push(this.#read(path, fresh));
      if (fresh.size >= 1000) store();
      await turn();
    }
    store();
    return answers;
  }

  close(): void {
    this.#withTable((table) => table.close());
    this.#table = null;
  }

  #read(path: string, fresh: Map<string, Kept>): FileFacts | null {
    try {
      // Before the text is read, so that a change in between shows the next time.
      const { size, mtimeNs, ctimeNs } = statSync(path, { bigint: true });
      const mtimeMs = Number(mtimeNs) / 1e6;
      let kept = this.#kept.get(path) ?? this.#withTable((table) => table.read(path));
      if (kept?.size !== size || kept.mtimeNs !== mtimeNs || kept.ctimeNs !== ctimeNs) {
        kept = { size, mtimeNs, ctimeNs, facts: factsOf(readFileSync(path, 'utf8')) };
        if (Date.now() - Number(ctimeNs) / 1e6 < TIME_GRAIN_MS) return { mtimeMs, ...kept.facts };
        fresh.set(path, kept);
      }
      this.#kept.set(path, kept);
      return { mtimeMs, ...kept.facts };
    } catch {
      return null;
    }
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
  database.exec('CREATE TABLE IF NOT EXISTS facts (path TEXT PRIMARY KEY, size, mtimeNs, ctimeNs, facts)');
  // Rows of files that are gone are never asked for again; the oldest make room.
  database.exec(`DELETE FROM facts WHERE rowid <= (SELECT max(rowid) FROM facts) - ${MAX_ROWS}`);

  type Row = Omit<Kept, 'facts'> & { facts: string };
  const select = database
    .prepare<[string], Row>('SELECT size, mtimeNs, ctimeNs, facts FROM facts WHERE path = ?')
    .safeIntegers();
  const insert = database.prepare('INSERT OR REPLACE INTO facts VALUES (?, ?, ?, ?, ?)');
  return {
    read(path: string): Kept | undefined {
      const row = select.get(path);
      return row && { ...row, facts: JSON.parse(row.facts) };
    },
    write: database.transaction((rows: ReadonlyMap<string, Kept>) => {
      for (const [path, { size, mtimeNs, ctimeNs, facts }] of rows) {
        insert.run(path, size, mtimeNs, ctimeNs, JSON.stringify(facts));
      }
    }),
    close: () => database.close(),
  };
}
