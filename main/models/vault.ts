import { createCipheriv, createDecipheriv, randomBytes, scryptSync } from 'node:crypto';
import { lstatSync, readFileSync } from 'node:fs';
import { hostname, userInfo } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import type { SecretCipher, SecretStore } from '#host';
import { APP_ID } from '#shared/app';
import { isPlainObject } from '#shared/values';
import { attempt } from '../attempt';
import { asideName, atomicWriteFile, atomicWriteJson, readJson, rename } from '../files';

class SecretVaultError extends Error {
  override readonly name = 'SecretVaultError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

interface SecretVaultOptions {
  vaultPath: string;
  /** Where the system keeps keys for its users. */
  secretStore?: SecretStore;
  /** Encrypts the vault where the system keeps no key. Without it, the key lies in a file beside the vault. */
  fallbackPassphrase?: string;
}

type Secrets = Map<string, string>;

/**
 * Every secret of the application, by name, in one encrypted file. Each call reads the file, and each change writes
 * it anew. A file that cannot be decrypted makes every call fail, until it is cleared or set aside.
 */
export class SecretVault {
  readonly #path: string;
  readonly #keyPath: string;
  readonly #store?: SecretStore;
  readonly #passphrase?: string;
  #cipher: SecretCipher | null = null;
  #hasAsked = false;

  constructor({ vaultPath, secretStore, fallbackPassphrase }: SecretVaultOptions) {
    if (typeof vaultPath !== 'string' || !vaultPath.trim()) {
      throw new SecretVaultError('INVALID_VAULT_PATH', 'SecretVault vaultPath must be a non-empty string');
    }
    this.#path = resolve(vaultPath);
    this.#keyPath = `${this.#path}.key`;
    this.#store = secretStore;
    this.#passphrase = fallbackPassphrase;
  }

  /**
   * Gets the system's key, which can take seconds when its keyring is locked. Wait for this before any other call.
   * To read a vault that is encrypted in another way, the system is not asked.
   */
  async unlock({ toChange = false } = {}): Promise<void> {
    if (this.#cipher || !this.#store) return;
    const isLocked = attempt(() => this.#readEnvelope()?.mode) === 'os-secret-store';
    if (!isLocked && (!toChange || this.#hasAsked)) return;
    this.#hasAsked = true;
    this.#cipher = await this.#store.open();
  }

  /** How the next change will be encrypted. */
  getBackendMode(): 'os-secret-store' | 'passphrase' | 'keyfile' {
    if (this.#cipher) return 'os-secret-store';
    return this.#passphrase === undefined ? 'keyfile' : 'passphrase';
  }

  get(name: string): string | null {
    checkName(name);
    return this.#read().get(name) ?? null;
  }

  has(name: string): boolean {
    return this.get(name) !== null;
  }

  listKeys(): string[] {
    return [...this.#read().keys()].sort();
  }

  set(name: string, value: string): void {
    this.update({ [name]: value });
  }

  /** Changes several secrets in one write. Null deletes a secret. */
  update(changes: Record<string, string | null>): void {
    for (const [name, value] of Object.entries(changes)) {
      checkName(name);
      if (value !== null && (typeof value !== 'string' || value.includes('\0'))) {
        throw new SecretVaultError('INVALID_SECRET_VALUE', 'Secret value must be a valid string without null bytes');
      }
    }
    const secrets = this.#read();
    const changed = Object.entries(changes).filter(([name, value]) => (secrets.get(name) ?? null) !== value);
    for (const [name, value] of changed) {
      if (value === null) secrets.delete(name);
      else secrets.set(name, value);
    }
    if (changed.length > 0) this.#write(secrets);
  }

  /** Returns whether there was such a secret. */
  delete(name: string): boolean {
    const existed = this.has(name);
    if (existed) this.update({ [name]: null });
    return existed;
  }

  /** Deletes all secrets, also those that can no longer be read. */
  clear(): void {
    this.#write(new Map());
  }

  /** Whether this computer cannot decrypt the file, also not later: with a locked keyring nothing is lost. */
  async isLost(): Promise<boolean> {
    await this.unlock();
    try {
      this.#read();
      return false;
    } catch (error) {
      return error instanceof SecretVaultError && error.code !== 'SAFE_STORAGE_UNAVAILABLE';
    }
  }

  /** Begins anew when the file is lost. It stays beside the new one, under another name. */
  async setLostAside(): Promise<void> {
    if (!(await this.isLost())) return;
    const setAside = (path: string) => rename(path, join(dirname(path), asideName(basename(path))));
    // No new vault could be written with a damaged key.
    if (attempt(() => this.#readKey()) === undefined) setAside(this.#keyPath);
    setAside(this.#path);
  }

  #readEnvelope(): Record<string, unknown> | null {
    const envelope = readJson(this.#path);
    if (envelope === undefined) return null;
    if (!isPlainObject(envelope)) throw corrupt('Secret vault file is corrupted');
    return envelope;
  }

  #read(): Secrets {
    const envelope = this.#readEnvelope();
    if (!envelope) return new Map();
    const { version, mode } = envelope;
    if (version !== 1 && version !== 2) {
      throw new SecretVaultError('UNSUPPORTED_VAULT_VERSION', 'Unsupported secret vault version');
    }
    if (mode === 'os-secret-store') return this.#readWithCipher(envelope.payload);
    if (version === 1 && mode === 'aes-256-gcm') {
      const sealed = sealedOf(envelope, ['salt'], 'Incomplete AES-GCM v1 vault envelope');
      const secrets = open(sealed, (salt) => deriveKey(this.#passphrase ?? legacySeed(), salt));
      this.#write(secrets);
      return secrets;
    }
    if (version === 2 && mode === 'aes-256-gcm-keyfile') {
      const sealed = sealedOf(envelope, [], 'Incomplete keyfile AES-GCM v2 vault envelope');
      const key = this.#readKey();
      if (!key) throw new SecretVaultError('VAULT_KEY_MISSING', 'Secret vault keyfile is missing');
      return open(sealed, () => key);
    }
    if (version === 2 && mode === 'aes-256-gcm-passphrase') {
      const sealed = sealedOf(envelope, ['salt'], 'Incomplete passphrase AES-GCM v2 vault envelope');
      const passphrase = this.#passphrase;
      if (passphrase === undefined) {
        const message = 'Passphrase-encrypted vault requires explicit fallbackPassphrase';
        throw new SecretVaultError('PASSPHRASE_REQUIRED', message);
      }
      return open(sealed, (salt) => deriveKey(passphrase, salt));
    }
    throw corrupt('Unknown secret vault encryption mode');
  }

  #readWithCipher(payload: unknown): Secrets {
    const cipher = this.#cipher;
    if (!cipher) {
      const message = 'os-secret-store encryption is unavailable to decrypt vault';
      throw new SecretVaultError('SAFE_STORAGE_UNAVAILABLE', message);
    }
    if (typeof payload !== 'string' || !payload) throw corrupt('Missing os-secret-store payload');
    const secrets = attempt(() => parseSecrets(cipher.decrypt(Buffer.from(payload, 'base64'))));
    if (!secrets) throw tampered('Failed to decrypt os-secret-store vault payload');
    return secrets;
  }

  #write(secrets: Secrets): void {
    const text = JSON.stringify(Object.fromEntries(secrets));
    atomicWriteJson(this.#path, this.#encrypt(text), { mode: 0o600 });
  }

  #encrypt(text: string): object {
    const mode = this.getBackendMode();
    if (mode === 'os-secret-store') {
      return { version: 2, mode, payload: this.#cipher!.encrypt(text).toString('base64') };
    }
    if (mode === 'keyfile') {
      return { version: 2, mode: 'aes-256-gcm-keyfile', ...seal(text, this.#readKey() ?? this.#makeKey()) };
    }
    const salt = randomBytes(16);
    const sealed = seal(text, deriveKey(this.#passphrase!, salt));
    return { version: 2, mode: 'aes-256-gcm-passphrase', salt: salt.toString('base64'), ...sealed };
  }

  #readKey(): Buffer | null {
    const found = lstatSync(this.#keyPath, { throwIfNoEntry: false });
    if (!found) return null;
    if (found.isSymbolicLink()) throw corrupt('Secret vault keyfile cannot be a symbolic link');
    const content = readFileSync(this.#keyPath);
    const text = content.toString('latin1').trim();
    const key = content.length !== 32 && /^[\da-f]{64}$/i.test(text) ? Buffer.from(text, 'hex') : content;
    if (key.length !== 32) throw corrupt('Secret vault keyfile has invalid key length');
    return key;
  }

  #makeKey(): Buffer {
    const key = randomBytes(32);
    atomicWriteFile(this.#keyPath, key, { mode: 0o600 });
    return key;
  }
}

const corrupt = (message: string) => new SecretVaultError('VAULT_CORRUPT', message);
const tampered = (message: string) => new SecretVaultError('VAULT_TAMPERED_OR_CORRUPT', message);

function checkName(name: unknown): void {
  if (typeof name !== 'string' || !name.trim() || name.includes('\0')) {
    throw new SecretVaultError('INVALID_SECRET_KEY', 'Secret key must be a non-empty string');
  }
}

/** Throws unless the text is a JSON object of texts. */
function parseSecrets(text: string): Secrets {
  const secrets: unknown = JSON.parse(text);
  const entries = isPlainObject(secrets) ? Object.entries(secrets) : null;
  if (!entries?.every((entry): entry is [string, string] => typeof entry[1] === 'string'))
    throw new Error('no secrets');
  return new Map(entries);
}

/** The parts of an encrypted text, in Base64. */
type Sealed = Record<'iv' | 'authTag' | 'ciphertext', string> & { salt?: string };

function seal(text: string, key: Buffer): Sealed {
  const iv = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  const base64 = (data: Buffer) => data.toString('base64');
  return { iv: base64(iv), authTag: base64(cipher.getAuthTag()), ciphertext: base64(ciphertext) };
}

function sealedOf(envelope: Record<string, unknown>, more: string[], message: string): Sealed {
  const isComplete = ['iv', 'authTag', 'ciphertext', ...more].every((field) => typeof envelope[field] === 'string');
  if (!isComplete) throw corrupt(message);
  return envelope as unknown as Sealed;
}

function open({ salt = '', ...sealed }: Sealed, keyFor: (salt: Buffer) => Buffer): Secrets {
  const bytes = (field: keyof typeof sealed) => Buffer.from(sealed[field], 'base64');
  const secrets = attempt(() => {
    if (bytes('iv').length !== 12) throw new Error('invalid length');
    const key = keyFor(Buffer.from(salt, 'base64'));
    const decipher = createDecipheriv('aes-256-gcm', key, bytes('iv'), { authTagLength: 16 });
    decipher.setAuthTag(bytes('authTag'));
    return parseSecrets(Buffer.concat([decipher.update(bytes('ciphertext')), decipher.final()]).toString('utf8'));
  });
  if (!secrets) throw tampered('Secret vault authentication failed: data may be tampered or corrupted');
  return secrets;
}

function deriveKey(passphrase: string, salt: Buffer): Buffer {
  if (salt.length !== 16) throw new Error('invalid length');
  return scryptSync(passphrase, salt, 32, { N: 16384, r: 8, p: 1 });
}

/** Vaults of the first version were encrypted with what is known of the computer and its user. */
function legacySeed(): string {
  const user = attempt(() => userInfo().username) || 'user';
  return [APP_ID, hostname(), user, process.platform, process.arch].join(':');
}
