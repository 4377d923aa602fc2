import { execFileSync } from 'node:child_process';
import { appendFileSync, chmodSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';

const MEGABYTE = Buffer.alloc(1 << 20);

/** A folder whose disk can fill up and become read-only: a disk of its own where this process may mount one. */
export class SmallDisk {
  readonly #isMounted: boolean;

  constructor(
    readonly folder: string,
    megabytes = 16,
  ) {
    mkdirSync(folder, { recursive: true });
    const size = `size=${megabytes}m`;
    this.#isMounted = process.platform === 'linux' && mount('-t', 'tmpfs', '-o', size, 'tmpfs', folder);
  }

  get canBeFull(): boolean {
    return this.#isMounted;
  }

  /** Administrators write wherever they like unless the disk itself refuses. */
  get canBeReadOnly(): boolean {
    return this.#isMounted || (process.platform !== 'win32' && process.getuid?.() !== 0);
  }

  /** Takes all the space that is left; answers how to give it back. */
  fill(): () => void {
    const ballast = join(this.folder, 'ballast');
    try {
      for (;;) appendFileSync(ballast, MEGABYTE);
    } catch {
      return () => rmSync(ballast, { force: true });
    }
  }

  /** Answers how to make the inner folder writable again. */
  lock(inner: string): () => void {
    if (this.#isMounted) {
      // While a file is being written the disk refuses to be locked.
      while (!mount('-o', 'remount,ro', this.folder));
      return () => void mount('-o', 'remount,rw', this.folder);
    }
    chmodSync(inner, 0o555);
    return () => chmodSync(inner, 0o755);
  }

  remove(): void {
    if (this.#isMounted) execFileSync('umount', ['--lazy', this.folder]);
  }
}

function mount(...args: string[]): boolean {
  try {
    execFileSync('mount', args, { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
