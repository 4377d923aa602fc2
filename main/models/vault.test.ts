/*
 * Tests the vault against real files: what it stores and reads back, how it reacts to damage, and
 * how it takes over the first file format. Each test gets its own path, and openVault builds a new
 * vault on it, so opening a second time within a test stands for a restart that has to read from
 * disk. The helpers envelope and rewrite go around the vault to inspect or alter the JSON file
 * directly.
 */
import { createCipheriv, randomBytes, scryptSync } from 'node:crypto';
import { existsSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { hostname, userInfo } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { ScriptedHost } from '../../host/scripted';
import { temporaryFolder } from '../../tests/temporary-folder';
import { SecretVault } from './vault';

let vaultPath: string;
beforeEach(() => {
  // Nothing here creates the "data" folder, so the vault has to do it before its first write.
  vaultPath = join(temporaryFolder(), 'data/secrets.vault');
});

const envelope = () => JSON.parse(readFileSync(vaultPath, 'utf8'));

/** A vault on a computer with or without a keyring, ready for changes. */
async function openVault({
  hasKeyring = false,
  fallbackPassphrase,
}: {
  hasKeyring?: boolean;
  fallbackPassphrase?: string;
} = {}) {
  const host = new ScriptedHost();
  host.hasKeyring = hasKeyring;
  const vault = new SecretVault({ vaultPath, secretStore: host.secrets, fallbackPassphrase });
  await vault.unlock({ toChange: true });
  return vault;
}

test.each([
  [{ hasKeyring: true }, 'os-secret-store'],
  [{}, 'aes-256-gcm-keyfile'],
  [{ fallbackPassphrase: '口令' }, 'aes-256-gcm-passphrase'],
])('with %o secrets are encrypted by %s', async (options, mode) => {
  const vault = await openVault(options);
  // The elements run in order, so the last one shows that reading, listing and deleting an absent
  // name have not created a file.
  expect([vault.get('a'), vault.listKeys(), vault.delete('a'), existsSync(vaultPath)]).toEqual([
    null,
    [],
    false,
    false,
  ]);
  // This name, like "toString" below, is also inherited by plain objects. It must be stored like
  // any other, and one that was never set must give null.
  vault.set('constructor', 'sk-秘密');
  vault.set('a', ' 1 ');
  expect(envelope()).toMatchObject({ version: 2, mode });
  expect(readFileSync(vaultPath, 'utf8')).not.toContain('sk-');
  // The mask drops the file type bits and leaves the permissions: read and write for the owner
  // alone.
  expect(statSync(vaultPath).mode & 0o777).toBe(0o600);

  const again = await openVault(options);
  // The names come back sorted, not in the order in which they were set.
  expect(again.listKeys()).toEqual(['a', 'constructor']);
  expect([again.get('a'), again.get('constructor'), again.get('toString')]).toEqual([' 1 ', 'sk-秘密', null]);
  expect([again.delete('a'), again.delete('a'), again.has('a')]).toEqual([true, false, false]);
});

test('keeps its key file, which may also hold digits, and never writes the same bytes twice', async () => {
  const vault = await openVault();
  vault.set('a', '1');
  const { iv } = envelope();
  const key = readFileSync(`${vaultPath}.key`);
  expect([key.length, statSync(`${vaultPath}.key`).mode & 0o777]).toEqual([32, 0o600]);
  vault.set('a', '2');
  // AES-GCM must not use an iv twice with the same key, so each write needs a new one.
  expect(envelope().iv).not.toBe(iv);
  // The same 32 bytes as 64 uppercase hex digits and a line break. The open vault must accept this
  // form too.
  writeFileSync(`${vaultPath}.key`, `${key.toString('hex').toUpperCase()}\n`);
  expect(vault.get('a')).toBe('2');
});

// Each row gives a name, the damage and the expected code. The damage is a function because it can
// only be done once the test has written a vault.
test.each<[string, () => void, string]>([
  ['no JSON', () => writeFileSync(vaultPath, '{'), 'VAULT_CORRUPT'],
  ['a list', () => writeFileSync(vaultPath, '[]'), 'VAULT_CORRUPT'],
  ['a later version', () => rewrite({ version: 3 }), 'UNSUPPORTED_VAULT_VERSION'],
  ['an old mode in the new version', () => rewrite({ mode: 'aes-256-gcm' }), 'VAULT_CORRUPT'],
  ['no text', () => rewrite({ ciphertext: undefined }), 'VAULT_CORRUPT'],
  ['a changed text', () => rewrite({ ciphertext: Buffer.from('{}').toString('base64') }), 'VAULT_TAMPERED_OR_CORRUPT'],
  ['a short tag', () => rewrite({ authTag: envelope().authTag.slice(0, 8) }), 'VAULT_TAMPERED_OR_CORRUPT'],
  ['no key file', () => rmSync(`${vaultPath}.key`), 'VAULT_KEY_MISSING'],
  ['a short key', () => writeFileSync(`${vaultPath}.key`, 'short'), 'VAULT_CORRUPT'],
  ['the system’s key gone', () => rewrite({ mode: 'os-secret-store', payload: 'eA==' }), 'SAFE_STORAGE_UNAVAILABLE'],
  ['a passphrase', () => rewrite({ mode: 'aes-256-gcm-passphrase', salt: 'eA==' }), 'PASSPHRASE_REQUIRED'],
])('a vault with %s is left as it is until it is cleared', async (_, damage, code) => {
  const vault = await openVault();
  vault.set('a', '1');
  damage();
  const damaged = readFileSync(vaultPath, 'utf8');
  for (const use of [
    () => vault.get('a'),
    () => vault.listKeys(),
    () => vault.set('b', '2'),
    () => vault.delete('a'),
  ]) {
    // Writing must fail as reading does; otherwise a set would replace secrets that might still be
    // recovered.
    expect(use).toThrow(expect.objectContaining({ name: 'SecretVaultError', code }));
  }
  expect(readFileSync(vaultPath, 'utf8')).toBe(damaged);
  // A missing system keyring may come back, so that case alone does not count as lost.
  expect(await vault.isLost()).toBe(code !== 'SAFE_STORAGE_UNAVAILABLE');
  if (code === 'VAULT_CORRUPT') await vault.setLostAside();
  vault.clear();
  expect(vault.listKeys()).toEqual([]);
});

/**
 * Replaces single fields and leaves the rest valid, so that a row tests one fault. A field set to
 * undefined disappears, as JSON.stringify leaves it out.
 */
const rewrite = (changes: object) => writeFileSync(vaultPath, JSON.stringify({ ...envelope(), ...changes }));

test('a linked key file is not followed', async () => {
  const vault = await openVault();
  vault.set('a', '1');
  const elsewhere = join(temporaryFolder(), 'key');
  // The link leads to an exact copy of the key, so only the link itself can be the reason for the
  // error.
  writeFileSync(elsewhere, readFileSync(`${vaultPath}.key`));
  rmSync(`${vaultPath}.key`);
  symlinkSync(elsewhere, `${vaultPath}.key`);
  expect(() => vault.get('a')).toThrow('Secret vault keyfile cannot be a symbolic link');
});

test('a vault of the first version is read once and written anew', async () => {
  const salt = randomBytes(16);
  const iv = randomBytes(12);
  // The first version kept no key file: its key is derived with scrypt from this text about the
  // computer and user, plus the salt. Order and separator must match exactly, or decryption fails.
  const seed = ['com.quilvane.app', hostname(), userInfo().username, process.platform, process.arch].join(':');
  const cipher = createCipheriv('aes-256-gcm', scryptSync(seed, salt, 32), iv);
  const ciphertext = Buffer.concat([cipher.update('{"a":"1"}'), cipher.final()]);
  // After the salt, rest holds the iv, the tag and the ciphertext in that order. The tag exists
  // only once final has been called above.
  const [first, ...rest] = [salt, iv, cipher.getAuthTag(), ciphertext].map((data) => data.toString('base64'));
  (await openVault()).clear();
  const old = { version: 1, mode: 'aes-256-gcm', salt: first, iv: rest[0], authTag: rest[1], ciphertext: rest[2] };
  writeFileSync(vaultPath, JSON.stringify(old));
  expect((await openVault()).get('a')).toBe('1');
  expect(envelope()).toMatchObject({ version: 2, mode: 'aes-256-gcm-keyfile' });
  // This time the file is already in the new form, so the rewritten vault can be read as well.
  expect((await openVault()).get('a')).toBe('1');
});

test('refuses names and values that are none', async () => {
  const vault = await openVault();
  expect(() => vault.get('  ')).toThrow('Secret key must be a non-empty string');
  expect(() => vault.set('a', 'b\0')).toThrow('Secret value must be a valid string without null bytes');
  // The constructor itself refuses the path, before any unlock.
  expect(() => new SecretVault({ vaultPath: ' ' })).toThrow('SecretVault vaultPath must be a non-empty string');
});
