/*
 * Checks that the migration hands the known books to a store once, and sets that store's flag only
 * after the store has succeeded. Each test has its own settings file in a temporary folder, and
 * the stores are mocks that record their calls.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { canonicalizePath } from '../files';
import { AppSettingsStore } from '../settings';
import { migrateGlobalScopes } from './migration';

let folder: string;
let settings: AppSettingsStore;

beforeEach(() => {
  folder = temporaryFolder();
  settings = new AppSettingsStore(join(folder, 'settings.json'));
});

const store = () => ({ spreadOverBooks: vi.fn(() => 1) });

function addBook(): string {
  const book = join(folder, '书');
  mkdirSync(join(book, '正文'), { recursive: true });
  settings.recordRecentWorkspace({ path: book, name: '书', mode: 'single-book' });
  return book;
}

test('knowledge that was on for all books goes on for each known one, once for each store', async () => {
  const book = addBook();
  // This folder is never made, so the migration must skip it and pass on only the real book.
  settings.recordRecentWorkspace({ path: join(folder, '不在了'), name: '不在了', mode: 'single-book' });

  const connectors = store();
  await migrateGlobalScopes(settings, 'kbConnectorsScopeMigrated', connectors);
  expect(connectors.spreadOverBooks).toHaveBeenCalledWith([canonicalizePath(book)]);
  expect(settings.load()).toMatchObject({ kbConnectorsScopeMigrated: true });
  // The common flag has to wait until both stores are done; one alone must not set it.
  expect(settings.load().kbBookScopeMigrated).toBeUndefined();

  const mounts = store();
  // The first round migrates the mounts and skips the connectors, whose flag is already set; the
  // second finds both flags and calls neither store.
  for (let start = 0; start < 2; start++) {
    await migrateGlobalScopes(settings, 'kbMountsScopeMigrated', mounts);
    await migrateGlobalScopes(settings, 'kbConnectorsScopeMigrated', connectors);
  }
  expect(mounts.spreadOverBooks).toHaveBeenCalledOnce();
  expect(connectors.spreadOverBooks).toHaveBeenCalledOnce();
  expect(settings.load().kbBookScopeMigrated).toBe(true);
});

test('a store that fails has another try at the next start', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  addBook();
  const failing = store();
  failing.spreadOverBooks.mockImplementation(() => {
    throw new Error('disk');
  });
  // The error is caught and logged inside, so this resolves; the throw comes before the flag is
  // written, which leaves it undefined.
  await migrateGlobalScopes(settings, 'kbMountsScopeMigrated', failing);
  expect(failing.spreadOverBooks).toHaveBeenCalledOnce();
  expect(settings.load().kbMountsScopeMigrated).toBeUndefined();
});

test('knowledge stays on for all books while the settings cannot be read, as under a virus guard', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // A folder in the place of the settings file makes reading it fail, so no book is known.
  mkdirSync(settings.settingsPath);
  const mounts = store();
  await migrateGlobalScopes(settings, 'kbMountsScopeMigrated', mounts);
  expect(mounts.spreadOverBooks).not.toHaveBeenCalled();
});
