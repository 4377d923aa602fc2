import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import type { AssistantServices } from '../given';

const KEY_ENTRY = '__internal__:integrity-key';
const KEY = /^[\da-f]{64}$/i;

interface IntegrityKey {
  key: Buffer;
  /** To be awaited before something is signed: stores a key that was only just made. */
  keep(): Promise<void>;
  /** The stored key lies behind a locked keyring. */
  isMakeshift?: boolean;
}

/**
 * The key that signs the assistant's own records, so that nobody can put records of their own among them. A new one is
 * not stored at once, as the system may ask for a password then, also those who never ask the assistant anything. When
 * the vault can't be used there is a key for this run only, and what other runs have signed can't be checked. It is
 * stored after all when the writer has set a lost vault aside.
 */
export async function resolveIntegrityKey(vault: AssistantServices['vault']): Promise<IntegrityKey> {
  const complain = (error: unknown) =>
    console.warn('[Quilvane] The key for the assistant’s records cannot be kept:', error);
  const key = randomBytes(32);
  const nothingToKeep = async () => {};
  try {
    const stored = (await vault.get(KEY_ENTRY))?.trim();
    if (stored && KEY.test(stored)) return { key: Buffer.from(stored, 'hex'), keep: nothingToKeep };
  } catch (error) {
    complain(error);
    const isMakeshift = (error as { code?: unknown }).code === 'SAFE_STORAGE_UNAVAILABLE';
    if (isMakeshift) return { key, keep: nothingToKeep, isMakeshift };
  }
  let kept: Promise<void> | undefined;
  const store = async () => {
    if (!(await vault.get(KEY_ENTRY))) await vault.set(KEY_ENTRY, key.toString('hex'));
  };
  return {
    key,
    keep() {
      kept ??= store().catch((error) => {
        complain(error);
        kept = undefined;
      });
      return kept;
    },
  };
}

/**
 * Signs the compact JSON text of a record, which may be given in pieces. The domain says what kind of record it is
 * and whose, because a signature must not be good for another.
 */
export function computeIntegrityMac(key: Buffer, domain: string, json: Iterable<string | Buffer>): string {
  const mac = createHmac('sha256', key).update(`${domain}\0`);
  for (const piece of json) mac.update(piece);
  return mac.digest('hex');
}

export function verifyIntegrityMac(key: Buffer, domain: string, json: Iterable<string | Buffer>, mac: unknown) {
  if (typeof mac !== 'string' || !KEY.test(mac)) return false;
  return timingSafeEqual(Buffer.from(mac, 'hex'), Buffer.from(computeIntegrityMac(key, domain, json), 'hex'));
}
