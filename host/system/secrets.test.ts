import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { KeyringSecrets } from './secrets';

test('gives back what it encrypted, and nothing that was changed or belongs to another key', async () => {
  const secrets = new KeyringSecrets(async () => Buffer.alloc(32, 7));
  const encrypted = await secrets.encrypt('密钥 sk-🔑');
  expect(await secrets.decrypt(encrypted)).toBe('密钥 sk-🔑');
  expect(encrypted.equals(await secrets.encrypt('密钥 sk-🔑'))).toBe(false);

  for (const at of [0, 12, encrypted.length - 1]) {
    const changed = Buffer.from(encrypted);
    changed[at]! ^= 1;
    await expect(secrets.decrypt(changed)).rejects.toThrow();
  }
  await expect(secrets.decrypt(encrypted.subarray(0, 20))).rejects.toThrow();
  await expect(new KeyringSecrets(async () => randomBytes(32)).decrypt(encrypted)).rejects.toThrow();
});

test('does not wait for a locked keyring, and takes its late answer without asking twice', async () => {
  let unlock = (_: Buffer) => {};
  let questions = 0;
  const answer = new Promise<Buffer>((resolve) => {
    unlock = resolve;
  });
  const secrets = new KeyringSecrets(() => {
    questions += 1;
    return answer;
  }, 5);
  expect(await secrets.isAvailable()).toBe(false);
  await expect(secrets.encrypt('x')).rejects.toThrow('locked');
  unlock(Buffer.alloc(32));
  expect(await secrets.isAvailable()).toBe(true);
  expect(questions).toBe(1);
});

test('a keyring that refuses counts as none', async () => {
  const secrets = new KeyringSecrets(() => Promise.reject(new Error('refused')));
  expect(await secrets.isAvailable()).toBe(false);
});
