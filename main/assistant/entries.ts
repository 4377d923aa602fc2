import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type AssistantScope, GLOBAL_BOOK_KEY } from '#shared/records/assistant';
import { trimmedText } from '#shared/values';
import { attempt } from '../attempt';
import { VaultBookAdapter } from '../book';
import { normalizePathKey } from '../files';
import { moveCheckpointLedger, openCheckpointLedger, setLeftoverAside } from './checkpoints';
import type { BookEntry } from './entry';
import { closeEntryAcpClient, settlePermissions } from './entry-state';
import { AssistantSessionStore } from './threads';
import { interruptedAnswer } from './turn/messages';

/** An entry whose threads its owner may also create, select and delete. */
export type OwnedEntry = BookEntry & { store: AssistantSessionStore };

interface BookFolders {
  sessionDir: string;
  checkpointsDir: string;
}

export const SESSION_LOST = '工作区或会话已切换，已中止当前回合';

/**
 * The live records of all books that the assistant was used for, and of the assistant without a book. They stay until
 * the program ends. What they keep on the disk lies in folders that are named by the book's path.
 */
export class BookEntries {
  readonly #byKey = new Map<string, OwnedEntry>();

  constructor(private readonly userData: string) {}

  all = (): Iterable<OwnedEntry> => this.#byKey.values();

  /** Never makes an entry. */
  get(bookKey: string): OwnedEntry | undefined {
    return this.#byKey.get(bookKey === GLOBAL_BOOK_KEY ? bookKey : normalizePathKey(bookKey));
  }

  /** The scope must have been checked: it decides which folder the assistant may read and write. */
  resolve(scope: AssistantScope | null, integrityKey: Buffer): OwnedEntry {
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
    this.#retire(from);
    this.#retire(to);
    const [old, next] = [this.#foldersOf(from), this.#foldersOf(to)];
    if (old.sessionDir === next.sessionDir) return;
    setLeftoverAside(next.sessionDir);
    if (existsSync(old.sessionDir)) renameSync(old.sessionDir, next.sessionDir);
    moveCheckpointLedger(
      { checkpointsDir: old.checkpointsDir, bookRoot: from },
      { checkpointsDir: next.checkpointsDir, bookRoot: to },
      integrityKey,
    );
  }

  /** To be called for a new book. What an earlier one left under the same path is set aside, not deleted. */
  setLeftoverAside(bookRoot: string): void {
    this.#retire(bookRoot);
    for (const folder of Object.values(this.#foldersOf(bookRoot))) setLeftoverAside(folder);
  }

  clear = (): void => this.#byKey.clear();

  #create(givenRoot: string | null, scope: AssistantScope | null, integrityKey: Buffer): OwnedEntry {
    const adapter = givenRoot ? new VaultBookAdapter(givenRoot) : null;
    const bookRoot = adapter?.bookRoot ?? null;
    const { sessionDir, checkpointsDir } = this.#foldersOf(bookRoot);
    mkdirSync(sessionDir, { recursive: true });
    const store = new AssistantSessionStore(sessionDir);
    const ledger = openCheckpointLedger({ checkpointsDir, bookRoot, integrityKey, store });
    store.recoverLostAnswers(ledger);
    const entry: OwnedEntry = {
      bookKey: bookRoot ?? GLOBAL_BOOK_KEY,
      ...identityOf(scope, bookRoot),
      bookRoot,
      adapter,
      store,
      ledger,
      mcpServer: null,
      acpClient: null,
      acpSessionId: null,
      acpHarnessId: null,
      acpLaunchFingerprint: null,
      acpMcpGrantToken: null,
      acpMcpGrantRevoke: null,
      busy: false,
      mutating: false,
      requestId: null,
      turnController: null,
      activeTurnToken: null,
      activeTurnThreadId: null,
      activeTurnAllowManuscriptWrite: false,
      activeTurnEffectiveSkillIds: [],
      activity: '',
      partial: '',
      partialThought: '',
      liveToolSteps: [],
      liveFileChanges: [],
      liveKbCitations: [],
      pendingPermissions: new Map(),
      lastError: null,
      pendingScopeSync: false,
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
      checkpointsDir: join(this.userData, 'assistant-checkpoints', name),
    };
  }

  /** Ends what works for the book that is no longer at this path. From now on nothing of it is stored. */
  #retire(bookRoot: string): void {
    const key = normalizePathKey(bookRoot);
    const entry = this.#byKey.get(key);
    if (!entry) return;
    this.#byKey.delete(key);
    const interrupted = entry.activeTurnToken && interruptedAnswer(entry, SESSION_LOST);
    if (interrupted) {
      entry.store.getActiveThread().messages.push(interrupted);
      attempt(() => entry.store.saveThread());
    }
    entry.store.retire();
    entry.turnController?.abort(new Error(SESSION_LOST));
    settlePermissions(entry);
    closeEntryAcpClient(entry).catch(() => {});
    entry.mcpServer?.close().catch(() => {});
  }
}

function identityOf(scope: AssistantScope | null, bookRoot: string | null): Pick<BookEntry, 'bookId' | 'bookTitle'> {
  return {
    bookId: trimmedText(scope?.bookId) ?? (bookRoot ? '.' : GLOBAL_BOOK_KEY),
    bookTitle: trimmedText(scope?.bookTitle) ?? (bookRoot ? basename(bookRoot) : '通用创作助手'),
  };
}
