import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { AssistantMessage, ThreadMeta, ThreadRecord } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { isPlainObject } from '#shared/values';
import { SandboxError } from '../../errors';
import { atomicWriteJson, keepBadCopy, readJson, remove } from '../../files';
import { assertSafeThreadId, resolveStrictThreadFilePath } from './thread-files';
import { createThreadRecord, indexFromFile, metaOf, type ThreadIndex, threadFromFile } from './threads';

const INDEX_VERSION = 1;
const MAX_TITLE_CHARS = 40;

/**
 * One book's conversations with the assistant: an index, and a file for each. There is always an active one. Its
 * record is shared: whoever changes it calls `saveThread`. A file that cannot be understood counts as empty, and is
 * copied before it is replaced.
 */
export class AssistantSessionStore {
  /** Agents work in this folder. */
  readonly sessionDir: string;
  readonly #threadsDir: string;
  readonly #indexPath: string;
  /** Files that this version does not understand; each is copied before its first replacement. */
  readonly #foreign = new Set<string>();
  readonly #index: ThreadIndex;
  #active: ThreadRecord;
  #findLostAnswer: (thread: ThreadRecord) => AssistantMessage | null = () => null;
  #isRetired = false;

  constructor(sessionDir: string) {
    this.sessionDir = resolve(sessionDir);
    this.#threadsDir = join(this.sessionDir, 'threads');
    this.#indexPath = join(this.sessionDir, 'threads.json');
    const index = indexFromFile(this.#read(this.#indexPath, (stored) => stored.version === INDEX_VERSION));
    if (index) {
      this.#index = index;
      this.#active = this.readThreadFile(index.activeThreadId);
    } else {
      this.#active = createThreadRecord();
      this.#index = { activeThreadId: this.#active.id, threads: [metaOf(this.#active)] };
      if (existsSync(this.#indexPath)) this.#foreign.add(this.#indexPath);
      this.saveThread();
    }
  }

  getThreads = (): readonly ThreadMeta[] => this.#index.threads;
  getActiveThread = (): ThreadRecord => this.#active;
  isListed = (id: string): boolean => this.#metaOf(id) !== undefined;

  /** A missing file becomes an empty thread, which is stored at once. */
  readThreadFile(id: string): ThreadRecord {
    const path = this.#pathOf(id);
    const stored = this.#read(path, ({ messages }) => Array.isArray(messages));
    if (stored) return threadFromFile(id, stored);
    const thread = createThreadRecord({ id });
    this.saveThread(thread);
    return thread;
  }

  saveThread(thread: ThreadRecord = this.#active): void {
    const path = this.#pathOf(thread.id);
    thread.updatedAt = new Date().toISOString();
    const meta = this.#metaOf(thread.id);
    if (meta) {
      const { title, updatedAt, messageCount, modelId } = metaOf(thread);
      Object.assign(meta, { title, updatedAt, messageCount });
      if (modelId) meta.modelId = modelId;
      else delete meta.modelId;
    }
    this.#write(path, thread);
    this.saveThreadsIndex();
  }

  saveThreadsIndex(): void {
    this.#write(this.#indexPath, { version: INDEX_VERSION, ...this.#index });
  }

  /** The new thread becomes the active one. */
  createThread(known: Pick<Partial<ThreadRecord>, 'title' | 'modelId' | 'modeId'> = {}): ThreadRecord {
    const thread = createThreadRecord({ ...known, modelId: known.modelId || this.#active.modelId });
    this.#index.threads.unshift(metaOf(thread));
    this.#activate(thread);
    this.saveThread();
    return thread;
  }

  selectThread(id: string): ThreadRecord {
    this.#assertListed(id);
    if (id === this.#active.id) return this.#active;
    this.#activate(this.readThreadFile(id));
    this.#recoverLostAnswer();
    this.saveThreadsIndex();
    return this.#active;
  }

  renameThread(id: string, title: string): ThreadRecord {
    const cleaned = cutText(
      String(title ?? '')
        .replace(/[\r\n]+/g, ' ')
        .trim(),
      MAX_TITLE_CHARS,
    ).trim();
    if (!cleaned) throw new SandboxError('INVALID_TITLE', '会话标题不能为空');
    this.#assertListed(id);
    const thread = id === this.#active.id ? this.#active : this.readThreadFile(id);
    thread.title = cleaned;
    this.saveThread(thread);
    return thread;
  }

  /** Returns the thread that is active afterwards. */
  deleteThread(id: string): ThreadRecord {
    assertSafeThreadId(id);
    this.#assertListed(id);
    const path = this.#pathOf(id);
    const { threads } = this.#index;
    threads.splice(threads.indexOf(this.#metaOf(id)!), 1);
    if (threads.length === 0) this.createThread();
    else {
      if (id === this.#active.id) this.#activate(this.readThreadFile(threads[0]!.id));
      this.saveThreadsIndex();
    }
    for (const file of [path, this.#copyBeforeCompaction(path)]) remove(file);
    return this.#active;
  }

  /** Marks changes in the messages of these threads and of the active one, and saves where something was marked. */
  markFileChangesUndone(threadIds: Iterable<string>, changeIds: ReadonlySet<string>): void {
    for (const id of new Set([this.#active.id, ...threadIds])) {
      if (!this.isListed(id)) continue;
      const thread = id === this.#active.id ? this.#active : this.readThreadFile(id);
      const changes = thread.messages.flatMap(({ fileChanges }) => fileChanges ?? []);
      const undone = changes.filter(({ changeId, undone }) => changeIds.has(changeId) && !undone);
      for (const change of undone) change.undone = true;
      if (undone.length > 0) this.saveThread(thread);
    }
  }

  /** Adds answers that a crash has swallowed to the active thread, and to others when they are selected. */
  recoverLostAnswers(find: (thread: ThreadRecord) => AssistantMessage | null): void {
    this.#findLostAnswer = find;
    this.#recoverLostAnswer();
  }

  /** From now on nothing is written: the book has moved, and another store has its files. */
  retire(): void {
    this.#isRetired = true;
  }

  /** Keeps a copy of the active thread, for the case that its summary turns out to be a poor one. */
  keepBeforeCompaction(): void {
    atomicWriteJson(this.#copyBeforeCompaction(this.#pathOf(this.#active.id)), this.#active);
  }

  #copyBeforeCompaction = (path: string) => path.replace(/json$/, 'precompact.json');
  #pathOf = (id: string) => resolveStrictThreadFilePath(this.sessionDir, this.#threadsDir, id);
  #metaOf = (id: string) => this.#index.threads.find((meta) => meta.id === id);

  #assertListed(id: string): void {
    if (!this.isListed(id)) throw new SandboxError('THREAD_NOT_FOUND', `找不到指定的对话线程: ${id}`);
  }

  #activate(thread: ThreadRecord): void {
    this.#active = thread;
    this.#index.activeThreadId = thread.id;
  }

  #read(path: string, isOurs: (stored: Record<string, unknown>) => boolean): Record<string, unknown> | null {
    const stored = readJson(path);
    const record = isPlainObject(stored) ? stored : null;
    if (record ? !isOurs(record) : stored !== undefined) this.#foreign.add(path);
    return record;
  }

  #recoverLostAnswer(): void {
    const answer = this.#findLostAnswer(this.#active);
    if (!answer) return;
    this.#active.messages.push(answer);
    this.saveThread();
  }

  #write(path: string, value: unknown): void {
    if (this.#isRetired) return;
    if (this.#foreign.has(path)) keepBadCopy(path);
    this.#foreign.delete(path);
    atomicWriteJson(path, value);
  }
}
