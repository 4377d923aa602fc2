import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import type { AssistantServices } from '../given';

const KEY_ENTRY = '__internal__:integrity-key';
const KEY = /^[\da-f]{64}$/i;

/**
 * The key that signs the assistant's own records, so that nobody can put records of their own among them. When the
 * vault can't be used there is a key for this run only, and what other runs have signed can't be checked.
 */
export async function resolveIntegrityKey(vault: AssistantServices['vault']): Promise<Buffer> {
  try {
    const stored = (await vault?.get(KEY_ENTRY))?.trim();
    if (stored && KEY.test(stored)) return Buffer.from(stored, 'hex');
    const key = randomBytes(32);
    await vault?.set(KEY_ENTRY, key.toString('hex'));
    return key;
  } catch (error) {
    console.warn('[Quilvane] The key for the assistant’s records cannot be kept:', error);
    return randomBytes(32);
  }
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
