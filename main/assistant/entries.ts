import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type AssistantScope, GLOBAL_BOOK_KEY } from '#shared/records/assistant';
import type { RenamePair } from '#shared/records/workspace';
import { trimmedText } from '#shared/values';
import { attempt } from '../attempt';
import { VaultBookAdapter } from '../book';
import { normalizePathKey, rename } from '../files';
import { followUp } from '../follow-up';
import {
  CheckpointLedger,
  lostAnswer,
  moveCheckpointLedger,
  renameInClosedLedger,
  setLeftoverAside,
} from './checkpoints';
import type { BookEntry } from './entry';
import { closeAgent, settlePermissions } from './entry-state';
import { AssistantSessionStore } from './threads';
import { interruptedAnswer } from './turn/messages';

interface BookFolders {
  sessionDir: string;
  checkpointsDir: string;
}

const CHECKPOINTS = 'assistant-checkpoints';

export const SESSION_LOST = '工作区或会话已切换，已中止当前回合';

/**
 * The live records of all books that the assistant was used for, and of the assistant without a book. They stay until
 * they are closed. What they keep on the disk lies in folders that are named by the book's path.
 */
export class BookEntries {
  readonly #byKey = new Map<string, BookEntry>();

  constructor(private readonly userData: string) {}

  all = (): Iterable<BookEntry> => this.#byKey.values();

  /** Never makes an entry. */
  get(bookKey: string): BookEntry | undefined {
    return this.#byKey.get(bookKey === GLOBAL_BOOK_KEY ? bookKey : normalizePathKey(bookKey));
  }

  /** The scope must have been checked: it decides which folder the assistant may read and write. */
  resolve(scope: AssistantScope | null, integrityKey: Buffer): BookEntry {
    const bookRoot = trimmedText(scope?.bookRoot) ?? null;
    const known = this.get(bookRoot ?? GLOBAL_BOOK_KEY);
    if (!known) return this.#create(bookRoot, scope, integrityKey);
    if (bookRoot && !existsSync(known.adapter?.bookRoot ?? '')) {
      known.adapter = new VaultBookAdapter(bookRoot);
      known.bookRoot = known.adapter.bookRoot;
    }
    return Object.assign(known, identityOf(scope, known.bookRoot));
  }

  /** Lets conversations and undo follow a book whose folder was renamed. A running turn ends. */
  moveBook(from: string, to: string, integrityKey: Buffer): void {
    void this.#retire(normalizePathKey(from), SESSION_LOST);
    void this.#retire(normalizePathKey(to), SESSION_LOST);
    const [old, next] = [this.#foldersOf(from), this.#foldersOf(to)];
    if (old.sessionDir === next.sessionDir) return;
    if (existsSync(old.sessionDir)) moveContents(old.sessionDir, next.sessionDir);
    moveCheckpointLedger(
      { checkpointsDir: old.checkpointsDir, bookRoot: from },
      { checkpointsDir: next.checkpointsDir, bookRoot: to },
      integrityKey,
    );
  }

  /** Without a book: whether any has one. */
  hasLedger = (bookRoot?: string): boolean =>
    existsSync(bookRoot ? this.#foldersOf(bookRoot).checkpointsDir : join(this.userData, CHECKPOINTS));

  /** Lets undo follow renamed files and folders of a book. */
  renameDocuments(bookRoot: string, pairs: readonly RenamePair[], integrityKey: Buffer): void {
    const entry = this.get(bookRoot);
    if (entry) entry.ledger.renameDocuments(pairs);
    else renameInClosedLedger(this.#foldersOf(bookRoot).checkpointsDir, { bookRoot, integrityKey }, pairs);
  }

  /** Ends what works for any book, also when the program ends. Resolves when the agents have ended too. */
  async close(): Promise<void> {
    await Promise.all([...this.#byKey.keys()].map((key) => this.#retire(key, '应用正在退出')));
  }

  #create(givenRoot: string | null, scope: AssistantScope | null, integrityKey: Buffer): BookEntry {
    const adapter = givenRoot ? new VaultBookAdapter(givenRoot) : null;
    const bookRoot = adapter?.bookRoot ?? null;
    const { sessionDir, checkpointsDir } = this.#foldersOf(bookRoot);
    mkdirSync(sessionDir, { recursive: true });
    const store = new AssistantSessionStore(sessionDir);
    const ledger = new CheckpointLedger({ checkpointsDir, bookRoot, integrityKey, store });
    store.recoverLostAnswers((thread) => lostAnswer(thread, ledger.getCheckpoints()));
    const entry: BookEntry = {
      bookKey: bookRoot ?? GLOBAL_BOOK_KEY,
      ...identityOf(scope, bookRoot),
      bookRoot,
      adapter,
      store,
      ledger,
      mcpServer: null,
      agent: null,
      turn: null,
      mutating: false,
      lastError: null,
      sessionManuscriptWriteAllowed: false,
    };
    this.#byKey.set(bookRoot ? normalizePathKey(bookRoot) : GLOBAL_BOOK_KEY, entry);
    return entry;
  }

  #foldersOf(bookRoot: string | null): BookFolders {
    const name = bookRoot
      ? createHash('sha256').update(normalizePathKey(bookRoot)).digest('hex').slice(0, 16)
      : '_global';
    return {
      sessionDir: join(this.userData, 'assistant-sessions', name),
      checkpointsDir: join(this.userData, CHECKPOINTS, name),
    };
  }

  /**
   * Ends what works for a book. The answer that is being written is stored as far as it has come, without waiting for
   * the turn, and from now on nothing more.
   */
  async #retire(key: string, reason: string): Promise<void> {
    const entry = this.#byKey.get(key);
    if (!entry) return;
    this.#byKey.delete(key);
    const { store, mcpServer, turn } = entry;
    const interrupted = turn?.rights && interruptedAnswer(turn, reason);
    if (interrupted) {
      store.getActiveThread().messages.push(interrupted);
      attempt(() => store.saveThread());
    }
    store.retire();
    entry.turn = null;
    if (turn) {
      turn.controller.abort(new Error(reason));
      settlePermissions(turn);
    }
    await Promise.allSettled([closeAgent(entry), mcpServer?.close()]);
  }
}

/**
 * An agent that was started in the folder may still be ending. Until then Windows doesn't rename the folder, nor the one
 * in it in which the agent watches its skills: these stay, and are copied anew.
 */
function moveContents(from: string, to: string): void {
  mkdirSync(to, { recursive: true });
  for (const name of readdirSync(from)) {
    followUp(`moving ${name} of a book`, () => {
      setLeftoverAside(join(to, name));
      rename(join(from, name), join(to, name));
    });
  }
}

function identityOf(scope: AssistantScope | null, bookRoot: string | null): Pick<BookEntry, 'bookId' | 'bookTitle'> {
  return {
    bookId: trimmedText(scope?.bookId) ?? (bookRoot ? '.' : GLOBAL_BOOK_KEY),
    bookTitle: trimmedText(scope?.bookTitle) ?? (bookRoot ? basename(bookRoot) : '通用创作助手'),
  };
}
