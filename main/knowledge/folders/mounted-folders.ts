import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import type { KbMountStatus, KbSyncProgress, ScopeChange } from '#shared/records/knowledge';
import { attempt } from '../../attempt';
import { isSameOrInside } from '../../files';
import { type BookKey, spreadOverBooks, withBookMoved, withChange } from '../../sources';
import { giveRoomBack, INDEX_DAMAGED, type RebuildableDatabase } from '../sqlite';
import { deleteMountFromDbTx } from './documents';
import {
  buildFallbackMountStatus,
  changeMountsTx,
  getMountRecordFromDb,
  type KbMountRecord,
  listMountStatusesFromDb,
  loadAllMountRecordsFromDb,
  type MountInput,
  updateMountRecordInDb,
  upsertMountRecordInDb,
} from './mounts';
import { openKbIndex } from './schema';
import { runMountSync } from './sync';
import { MountWatcherCoordinator } from './watchers';

/**
 * What is told without being asked: how far a sync is; which mounts are being synced; that the list of mounts, their
 * contents or the books that use them have changed; and that a sync in the background has found the index damaged.
 */
export type FoldersNews = { progress: KbSyncProgress } | { syncing: string[] } | { changed: true } | { damaged: true };

/**
 * Mounts folders, keeps their index up to date and removes them. One sync runs for each mount at a time. Searching and
 * reading is done by `KnowledgeBase`, over a connection of its own.
 */
export class MountedFolders {
  readonly #database: RebuildableDatabase;
  readonly #syncingMounts = new Map<string, Promise<void>>();
  /** Raised to end the running sync of a mount. */
  readonly #mountGenerations = new Map<string, number>();
  readonly #watchers = new MountWatcherCoordinator((mountId) => {
    if (this.#exists(mountId)) this.#runInBackground(() => this.syncMount(mountId));
  });
  #closing = false;

  constructor(
    path: string,
    private readonly tell: (news: FoldersNews) => void,
  ) {
    this.#database = openKbIndex(path);
    const records = attempt(() => this.#records()) ?? [];
    for (const record of records) this.#watch(record);
    // Finds what has changed in the folders while the program was closed.
    if (records.length > 0) setImmediate(() => this.#runInBackground(() => this.syncAll()));
  }

  async addMount(
    input: MountInput,
    options: { syncNow?: boolean; bookKey?: BookKey; enableForBookKey?: BookKey } = {},
  ): Promise<KbMountStatus> {
    if (this.#closing) throw new Error('知识库索引服务正在关闭');
    const { syncNow = true, enableForBookKey, bookKey = enableForBookKey } = options;
    const record = this.#use((db) => upsertMountRecordInDb(db, input, enableForBookKey));
    this.#watch(record);
    if (syncNow) return this.syncMount(record.id, bookKey);
    this.#notifyChanged();
    return this.#status(record.id, bookKey, record);
  }

  async removeMount(mountId: string): Promise<boolean> {
    this.#bumpGeneration(mountId);
    await this.#watchers.stopMountWatcher(mountId);
    await this.#syncingMounts.get(mountId)?.catch(() => {});
    if (this.#closing) return false;
    const removed = this.#use((db) => deleteMountFromDbTx(db, mountId)) > 0;
    // Ends a sync that was asked for while this waited.
    this.#bumpGeneration(mountId);
    if (removed) this.#notifyChanged();
    this.#use((db) => giveRoomBack(db, 'kb_fts'));
    return removed;
  }

  updateScope(mountId: string, change: ScopeChange): KbMountStatus {
    this.#assertOpen();
    const record = this.#use((db) => getMountRecordFromDb(db, mountId));
    if (!record) throw new Error(`找不到知识库挂载点: ${mountId}`);
    this.#use((db) => updateMountRecordInDb(db, { ...record, ...withChange(record, change) }));
    this.#notifyChanged();
    return this.#status(mountId, change.bookKey, record);
  }

  /** Resolves when the folder has been read and did not change meanwhile. */
  async syncMount(mountId: string, bookKey?: BookKey): Promise<KbMountStatus> {
    do {
      if (this.#closing) return buildFallbackMountStatus(mountId, bookKey);
      const running = this.#syncingMounts.get(mountId) ?? this.#startSync(mountId);
      await running;
    } while (this.#watchers.hasDirty(mountId) && this.#exists(mountId));
    return this.#status(mountId, bookKey);
  }

  async syncAll(): Promise<void> {
    if (this.#closing) return;
    for (const { id } of this.#records()) {
      // It may have been removed while others were read.
      if (this.#exists(id)) await this.syncMount(id);
    }
  }

  /** Returns how many mounts it has changed, as `moveBook` does. */
  spreadOverBooks(bookRoots: string[]): number {
    return this.#changeEach((mount) => spreadOverBooks(mount, bookRoots));
  }

  /** Folders that are mounted inside of the book have moved with it, unless only its records are put aside. */
  moveBook(oldBookRoot: string, newBookRoot?: string): number {
    const count = this.#changeEach((mount) => {
      const moved = withBookMoved(mount, oldBookRoot, newBookRoot);
      if (!newBookRoot || !isSameOrInside(oldBookRoot, mount.rootPath)) return moved;
      const rootPath = join(newBookRoot, relative(oldBookRoot, mount.rootPath));
      return existsSync(rootPath) ? { ...moved, rootPath } : moved;
    });
    if (newBookRoot && !this.#closing) for (const record of this.#records()) this.#watchers.watchAgain(record);
    return count;
  }

  async stopWatchersUnder(bookRoot: string): Promise<number> {
    return this.#closing ? 0 : this.#watchers.stopWatchersUnder(bookRoot, this.#records());
  }

  /** Ends all syncs and waits for them. Afterwards the database is closed. */
  async close(): Promise<void> {
    this.#closing = true;
    await Promise.allSettled([this.#watchers.closeAllAsync(), ...this.#syncingMounts.values()]);
    this.#database.close();
  }

  /** Puts a damaged index aside and begins with an empty one. */
  async setAside(): Promise<void> {
    await this.close();
    this.#database.setAside();
    this.#closing = false;
  }

  #startSync(mountId: string): Promise<void> {
    const mount = this.#use((db) => getMountRecordFromDb(db, mountId));
    if (!mount) throw new Error(`找不到知识库挂载点: ${mountId}`);
    const generation = this.#generation(mountId);
    this.#watchers.clearDirty(mountId);
    const isAborted = () => this.#closing || this.#generation(mountId) !== generation;
    const task = this.#use((db) =>
      runMountSync({
        db,
        mount,
        isAborted,
        emitProgress: (progress) => {
          if (!isAborted()) this.tell({ progress: { mountId, mountName: mount.name, ...progress } });
        },
        onDone: () => this.#notifyChanged(),
      }),
    ).finally(() => {
      this.#syncingMounts.delete(mountId);
      this.#reportSyncing();
    });
    this.#syncingMounts.set(mountId, task);
    this.#reportSyncing();
    return task;
  }

  #runInBackground(sync: () => Promise<unknown>): void {
    sync().catch(({ code }) => {
      if (code === INDEX_DAMAGED) this.tell({ damaged: true });
    });
  }

  #reportSyncing(): void {
    this.tell({ syncing: [...this.#syncingMounts.keys()] });
  }

  #watch(record: KbMountRecord): void {
    if (!this.#closing) this.#watchers.ensureWatcherForMount(record);
  }

  #changeEach(change: Parameters<typeof changeMountsTx>[1]): number {
    if (this.#closing) return 0;
    const count = this.#use((db) => changeMountsTx(db, change));
    if (count > 0) this.#notifyChanged();
    return count;
  }

  #notifyChanged(): void {
    if (!this.#closing) this.tell({ changed: true });
  }

  #status(mountId: string, bookKey: BookKey, record?: KbMountRecord): KbMountStatus {
    if (this.#closing) return buildFallbackMountStatus(mountId, bookKey, record);
    const syncing = new Set(this.#syncingMounts.keys());
    const statuses = this.#use((db) => listMountStatusesFromDb(db, syncing, bookKey));
    return statuses.find(({ id }) => id === mountId) ?? buildFallbackMountStatus(mountId, bookKey, record);
  }

  #exists(mountId: string): boolean {
    return !this.#closing && attempt(() => this.#use((db) => getMountRecordFromDb(db, mountId))) != null;
  }

  #records(): KbMountRecord[] {
    return this.#use(loadAllMountRecordsFromDb);
  }

  #assertOpen(): void {
    if (this.#closing) throw new Error('本地知识库服务已关闭');
  }

  #generation(mountId: string): number {
    return this.#mountGenerations.get(mountId) ?? 0;
  }

  #bumpGeneration(mountId: string): void {
    this.#mountGenerations.set(mountId, this.#generation(mountId) + 1);
  }

  #use: RebuildableDatabase['use'] = (run) => this.#database.use(run);
}
