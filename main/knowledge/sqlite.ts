import { existsSync, mkdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { attempt } from '../attempt';
import {
  isDatabaseDamage,
  isDatabaseMissing,
  isDiskFull,
  isReadOnly,
  messageOf,
  SandboxError,
  serviceUnavailable,
} from '../errors';
import { asideName, rename } from '../files';

export type Db = Database.Database;

export const INDEX_DAMAGED = 'INDEX_DAMAGED';

/**
 * A database of copies of the writer's files, which can be made anew from them. It is opened when it is first used.
 * Once it turns out to be damaged, requests fail with the code `INDEX_DAMAGED` until `setAside` is called.
 */
export class RebuildableDatabase {
  #db: Db | null = null;

  constructor(
    readonly path: string,
    private readonly options: {
      /** What the messages call it. */
      name: string;
      prepare(db: Db): void;
    },
  ) {}

  /** Runs something with the open database. It may go on for a while. */
  use<T>(run: (db: Db) => T): T {
    try {
      this.#db ??= this.#open();
      const result = run(this.#db);
      return result instanceof Promise ? (result.catch((error) => this.#fail(error)) as T) : result;
    } catch (error) {
      return this.#fail(error);
    }
  }

  #fail(error: unknown): never {
    if (isReadOnly(error)) this.close();
    if (!isDatabaseDamage(error)) throw error;
    throw new SandboxError(INDEX_DAMAGED, `${this.options.name}已损坏，将改名保留并重新建立，请重新添加其中的内容`);
  }

  /** The next use opens it again. */
  close(): void {
    const db = this.#db;
    this.#db = null;
    attempt(() => db?.close());
  }

  #open(): Db {
    let db: Db | undefined;
    try {
      mkdirSync(dirname(this.path), { recursive: true });
      db = new Database(this.path, { timeout: 5000 });
      db.pragma('foreign_keys = ON');
      db.pragma('journal_mode = WAL');
      db.pragma('synchronous = NORMAL');
      this.options.prepare(db);
      return db;
    } catch (error) {
      attempt(() => db?.close());
      if (isDatabaseDamage(error)) throw error;
      console.error(`[Quilvane] ${this.path} cannot be opened:`, error);
      throw isDiskFull(error) || isDatabaseMissing(error as Error)
        ? new SandboxError('SERVICE_UNAVAILABLE', messageOf(error as Error))
        : serviceUnavailable(this.options.name);
    }
  }

  /**
   * Renames the file, so that the next use begins a new one. All other connections must be closed already: the last to
   * close deletes the log by its name, which would then be that of the new database.
   */
  setAside(): void {
    this.close();
    const aside = join(dirname(this.path), asideName(basename(this.path)));
    console.error(`[Quilvane] ${this.path} is damaged and becomes ${aside}`);
    for (const part of ['', '-wal', '-shm']) {
      if (existsSync(this.path + part)) rename(this.path + part, aside + part);
    }
  }
}

/** Gives the room of what was deleted back to the disk, if it is half of the file. The rest is written anew for it. */
export function giveRoomBack(db: Db, searchIndex: string): void {
  const pages = (which: string) => db.pragma(which, { simple: true }) as number;
  if (pages('freelist_count') < pages('page_count') / 2) return;
  attempt(() => {
    // Until it is put in order, the index keeps what was deleted.
    db.exec(`INSERT INTO ${searchIndex} (${searchIndex}) VALUES ('optimize'); VACUUM`);
    db.pragma('wal_checkpoint(TRUNCATE)');
  });
}

/** The strings of a stored JSON array; none when it is something else. */
export function parseJsonStringArray(json: string): string[] {
  const value = attempt(() => JSON.parse(json) as unknown);
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
}
