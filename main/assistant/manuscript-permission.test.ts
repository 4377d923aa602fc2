import { randomBytes } from 'node:crypto';
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import {
  applyEntryManuscriptPermission,
  getManuscriptEditPermissionState,
  ManuscriptPermissionStore,
} from './manuscript-permission';

let home: string;
let secrets: Map<string, string>;
const integrityKey = randomBytes(32);

beforeEach(() => {
  home = temporaryFolder();
  secrets = new Map();
});

const vault = {
  get: (name: string) => secrets.get(name),
  set: async (name: string, value: string) => secrets.set(name, value),
  isOpen: () => true,
};
const file = () => join(home, 'manuscript-permissions.json');
const open = (kept = vault) => ManuscriptPermissionStore.open(file(), integrityKey, kept);
const entry = () => ({ bookRoot: home, sessionManuscriptWriteAllowed: false });

test('a book stays permitted after a restart, by whichever path it is reached', async () => {
  const store = await open();
  const book = entry();
  await applyEntryManuscriptPermission(book, true, 'book', store);
  symlinkSync(home, join(home, 'link'));
  const again = await open();
  expect(again.isBookAllowed(join(home, 'link'))).toBe(true);
  expect([again.isBookAllowed(''), again.isBookAllowed(join(home, '乙'))]).toEqual([false, false]);
  expect(getManuscriptEditPermissionState(entry(), again)).toEqual({
    enabled: true,
    sessionAllowed: false,
    bookAllowed: true,
  });
  await applyEntryManuscriptPermission(book, false, 'session', again);
  expect(getManuscriptEditPermissionState(book, await open()).enabled).toBe(false);
  await expect(applyEntryManuscriptPermission({ ...book, bookRoot: null }, true, 'book', again)).rejects.toThrow(
    '当前未绑定作品目录',
  );
});

test('neither an older file nor one of somebody else permits anything', async () => {
  const store = await open();
  await store.setBookAllowed('/a', true);
  const old = readFileSync(file(), 'utf8');
  await store.setBookAllowed('/b', false);
  const now = readFileSync(file(), 'utf8');
  for (const [text, permitted] of [
    [now, true],
    [old, false],
    [now.replace('/a', '/c'), false],
    ['{}', false],
  ] as const) {
    writeFileSync(file(), text);
    expect([store.isBookAllowed('/a'), store.isBookAllowed('/c')]).toEqual([permitted, false]);
    expect((await open()).isBookAllowed('/a')).toBe(permitted);
  }
  await Promise.all([store.setBookAllowed('/d', true), store.setBookAllowed('/e', true)]);
  expect(JSON.parse(readFileSync(file(), 'utf8')).allowedBookKeys).toEqual(['/d', '/e']);
});

test('a vault that fails refuses new permissions, and takes none away', async () => {
  const store = await open();
  await store.setBookAllowed('/a', true);
  const failing = { ...vault, set: () => Promise.reject(new Error('locked')) };
  const book = entry();
  await expect(applyEntryManuscriptPermission(book, true, 'book', await open(failing))).rejects.toMatchObject({
    code: 'PERMISSION_EPOCH_WRITE_FAILED',
  });
  expect(book.sessionManuscriptWriteAllowed).toBe(false);
  expect(store.isBookAllowed('/a')).toBe(true);
});
