import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { SandboxError } from '../../errors';
import { atomicWriteJson, normalizePathKey } from '../../files';
import { computeIntegrityMac, verifyIntegrityMac } from '../checkpoints';
import type { ManuscriptPermissionStore } from '../entry';
import type { AssistantServices } from '../given';

const MAX_BOOKS = 500;
const EPOCH_ENTRY = '__internal__:permission-epoch';
const DOMAIN = 'quilvane-permissions-v001';

type Vault = AssistantServices['vault'];

/**
 * The file is signed and names its epoch, which the vault knows too. Each save draws a new epoch, so an older copy of
 * the file permits nothing, and neither does one that somebody has edited. Without a vault the permissions last as
 * long as this process.
 */
export async function createManuscriptPermissionStore(
  path: string,
  integrityKey: Buffer,
  vault: Vault,
): Promise<ManuscriptPermissionStore> {
  let epoch: string | null | undefined;
  try {
    // Only this process changes the vault, so it need not be asked again.
    epoch = await vault?.get(EPOCH_ENTRY);
  } catch {}
  return new SignedPermissions(path, integrityKey, vault, epoch ?? null);
}

class SignedPermissions implements ManuscriptPermissionStore {
  #saved: Promise<void> = Promise.resolve();

  constructor(
    private readonly path: string,
    private readonly integrityKey: Buffer,
    private readonly vault: Vault,
    private epoch: string | null,
  ) {}

  isBookAllowed(bookRoot: string): boolean {
    return bookRoot.trim() !== '' && this.#readKeys().includes(normalizePathKey(bookRoot));
  }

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
      await this.vault?.set(EPOCH_ENTRY, epoch);
    } catch (error) {
      throw new SandboxError(
        'PERMISSION_EPOCH_WRITE_FAILED',
        `权限防重放纪元持久化失败，已中止正文编辑权限变更：${(error as Error).message}`,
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
