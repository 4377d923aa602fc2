import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { ManuscriptEditPermissionState } from '#shared/records/assistant';
import type { ChannelTarget } from '#shared/records/settings';
import { messageOf, SandboxError } from '../errors';
import { atomicWriteJson, normalizePathKey } from '../files';
import { computeIntegrityMac, verifyIntegrityMac } from './checkpoints';
import type { BookEntry } from './entry';
import type { AssistantServices } from './given';

type PermittedEntry = Pick<BookEntry, 'bookRoot' | 'sessionManuscriptWriteAllowed'>;

/**
 * The writer's switch: may the assistant change the chapters of this book, in its present conversation or, with the
 * scope "book", until further notice. Switching it off ends both.
 */
export async function applyEntryManuscriptPermission(
  entry: PermittedEntry,
  enabled: boolean,
  scope: 'session' | 'book',
  store: ManuscriptPermissionStore,
): Promise<void> {
  if (!entry.bookRoot) throw new SandboxError('NO_BOOK_SELECTED', '当前未绑定作品目录，无法配置正文编辑权限');
  // What is withdrawn ends at once. What cannot be remembered is not allowed for the conversation either.
  entry.sessionManuscriptWriteAllowed &&= enabled;
  if (!enabled || scope === 'book') await store.setBookAllowed(entry.bookRoot, enabled);
  entry.sessionManuscriptWriteAllowed = enabled;
}

export function getManuscriptEditPermissionState(
  { bookRoot, sessionManuscriptWriteAllowed }: PermittedEntry,
  store: ManuscriptPermissionStore,
): ManuscriptEditPermissionState {
  const sessionAllowed = bookRoot !== null && sessionManuscriptWriteAllowed;
  const bookAllowed = bookRoot !== null && store.isBookAllowed(bookRoot);
  return { enabled: sessionAllowed || bookAllowed, sessionAllowed, bookAllowed };
}

/**
 * Whether everything that this channel writes goes through the book's tools, which is the condition for changing
 * chapters. These agents run with their own file tools switched off.
 */
export const isManuscriptWriteChannelIsolated = (target: ChannelTarget): boolean =>
  target.kind === 'builtin-engine' || ['claude', 'codex'].includes(target.cliInstanceId.trim());

const MAX_BOOKS = 500;
const EPOCH_ENTRY = '__internal__:permission-epoch';
const DOMAIN = 'quilvane-permissions-v001';

/**
 * The remembered books whose chapters the assistant may change. The file is signed and names its epoch, which the
 * vault knows too. Each save draws a new epoch, so an older copy of the file permits nothing, and neither does one that
 * somebody has edited.
 */
export class ManuscriptPermissionStore {
  #saved: Promise<void> = Promise.resolve();

  private constructor(
    private readonly path: string,
    private readonly integrityKey: Buffer,
    private readonly vault: AssistantServices['vault'],
    private epoch: string | null,
  ) {}

  static async open(path: string, integrityKey: Buffer, vault: AssistantServices['vault']) {
    let epoch: string | null | undefined;
    try {
      // Only this process changes the vault, so it need not be asked again.
      epoch = await vault.get(EPOCH_ENTRY);
    } catch {}
    return new ManuscriptPermissionStore(path, integrityKey, vault, epoch ?? null);
  }

  isBookAllowed(bookRoot: string): boolean {
    return bookRoot.trim() !== '' && this.#readKeys().includes(normalizePathKey(bookRoot));
  }

  /** Rejects with `PERMISSION_EPOCH_WRITE_FAILED` when the vault doesn't take part; then nothing is changed. */
  setBookAllowed(bookRoot: string, allowed: boolean): Promise<void> {
    const key = normalizePathKey(bookRoot);
    // One after the other, so that none replaces the list that another has just written.
    this.#saved = this.#saved.catch(() => {}).then(() => this.#save(key, allowed));
    return this.#saved;
  }

  async #save(key: string, allowed: boolean): Promise<void> {
    const keys = new Set(this.#readKeys());
    if (allowed) keys.add(key);
    else keys.delete(key);
    const epoch = randomBytes(16).toString('hex');
    try {
      await this.vault.set(EPOCH_ENTRY, epoch);
    } catch (error) {
      throw new SandboxError(
        'PERMISSION_EPOCH_WRITE_FAILED',
        `权限防重放纪元持久化失败，已中止正文编辑权限变更：${messageOf(error as Error)}`,
      );
    }
    this.epoch = epoch;
    const permissions = { version: 1, allowedBookKeys: [...keys].slice(0, MAX_BOOKS), epoch };
    const hmac = computeIntegrityMac(this.integrityKey, `${DOMAIN}:${epoch}`, [JSON.stringify(permissions)]);
    atomicWriteJson(this.path, { ...permissions, hmac });
  }

  /** Whatever is wrong with the file, it permits nothing. */
  #readKeys(): string[] {
    try {
      const { version, allowedBookKeys, epoch, hmac } = JSON.parse(readFileSync(this.path, 'utf8'));
      if (!this.epoch || epoch !== this.epoch) return [];
      const signed = JSON.stringify({ version, allowedBookKeys, epoch });
      return verifyIntegrityMac(this.integrityKey, `${DOMAIN}:${epoch}`, [signed], hmac) ? allowedBookKeys : [];
    } catch {
      return [];
    }
  }
}
