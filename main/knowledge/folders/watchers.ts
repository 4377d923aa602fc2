import { extname, relative } from 'node:path';
import { type FSWatcher, watch } from 'chokidar';
import { splitPath } from '#shared/document-file';
import { canonicalizePath, isSameOrInside } from '../../files';
import { mapExtToFormat } from '../parsing/knowledge-file';
import type { KbMountRecord } from './mounts';

/** How long (ms) nothing must change in a folder before it is read again. */
const QUIET_MS = 1200;

interface Watched {
  rootPath: string;
  watcher: FSWatcher;
  timer?: NodeJS.Timeout;
}

/**
 * Notices when files of mounted folders change. A mount is dirty from such a change until the next sync of it begins.
 */
export class MountWatcherCoordinator {
  readonly #watched = new Map<string, Watched>();
  readonly #dirty = new Set<string>();

  /** `onQuiet` is called when a changed folder has come to rest. */
  constructor(private readonly onQuiet: (mountId: string) => void) {}

  hasDirty(mountId: string): boolean {
    return this.#dirty.has(mountId);
  }

  clearDirty(mountId: string): void {
    this.#dirty.delete(mountId);
  }

  ensureWatcherForMount({ id, rootPath }: Pick<KbMountRecord, 'id' | 'rootPath'>): void {
    if (this.#watched.has(id)) return;
    const watcher = watch(rootPath, {
      ignoreInitial: true,
      followSymlinks: false,
      // The mounted folder itself may be hidden. Files that are not indexed may change all day long, as those of chats do.
      ignored: (path, stats) =>
        splitPath(relative(rootPath, path)).some(isPassedOver) ||
        (stats?.isFile() === true && !mapExtToFormat(extname(path))),
      awaitWriteFinish: { stabilityThreshold: 500, pollInterval: 150 },
    });
    const watched: Watched = { rootPath, watcher };
    this.#watched.set(id, watched);
    const note = () => {
      if (this.#watched.get(id) !== watched) return;
      this.#dirty.add(id);
      clearTimeout(watched.timer);
      watched.timer = setTimeout(() => this.onQuiet(id), QUIET_MS).unref();
    };
    for (const event of ['add', 'change', 'unlink'] as const) watcher.on(event, note);
    // A folder that cannot be watched is still read when the writer asks for it.
    watcher.on('error', () => {});
  }

  /** For a folder that has moved, or whose watcher was stopped. Nobody saw what changed there, so it is read again. */
  watchAgain(mount: Pick<KbMountRecord, 'id' | 'rootPath'>): void {
    if (this.#watched.get(mount.id)?.rootPath === mount.rootPath) return;
    void this.stopMountWatcher(mount.id);
    this.ensureWatcherForMount(mount);
    this.#dirty.add(mount.id);
    this.onQuiet(mount.id);
  }

  async stopMountWatcher(mountId: string): Promise<void> {
    this.#dirty.delete(mountId);
    const watched = this.#watched.get(mountId);
    this.#watched.delete(mountId);
    clearTimeout(watched?.timer);
    await watched?.watcher.close().catch(() => {});
  }

  /** Closes the watchers of all mounts in a folder, so that it can be deleted or renamed. Returns their number. */
  async stopWatchersUnder(folder: string, records: readonly KbMountRecord[]): Promise<number> {
    const root = canonicalizePath(folder);
    const inside = records.filter(
      ({ id, rootPath }) => this.#watched.has(id) && isSameOrInside(root, canonicalizePath(rootPath)),
    );
    await Promise.all(inside.map(({ id }) => this.stopMountWatcher(id)));
    return inside.length;
  }

  async closeAllAsync(): Promise<void> {
    await Promise.all([...this.#watched.keys()].map((id) => this.stopMountWatcher(id)));
  }
}

const isPassedOver = (name: string) =>
  (name.startsWith('.') && name.length > 1) || name === 'node_modules' || name === '__MACOSX';
