import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { canonicalizePath } from '../files';
import { AppSettingsStore } from '../settings';
import { runStartupKbScopeMigration } from './scope-migration';

let folder: string;
let settingsStore: AppSettingsStore;

beforeEach(() => {
  folder = temporaryFolder();
  settingsStore = new AppSettingsStore(join(folder, 'settings.json'));
});

const store = () => ({ migrateLegacyGlobalDefaultsToBooks: vi.fn(() => 1) });
const run = (kbStore: ReturnType<typeof store> | null, kbConnectorStore: ReturnType<typeof store> | null) =>
  runStartupKbScopeMigration({ initialSettings: settingsStore.load(), settingsStore, kbStore, kbConnectorStore });

test('knowledge that was on for all books goes on for each known one, once for each store', async () => {
  const book = join(folder, '书');
  mkdirSync(join(book, '正文'), { recursive: true });
  settingsStore.recordRecentWorkspace({ path: book, name: '书', mode: 'single-book' });
  settingsStore.recordRecentWorkspace({ path: join(folder, '不在了'), name: '不在了', mode: 'single-book' });

  const connectors = store();
  await run(null, connectors);
  expect(connectors.migrateLegacyGlobalDefaultsToBooks).toHaveBeenCalledWith([canonicalizePath(book)]);
  expect(settingsStore.load()).toMatchObject({ kbConnectorsScopeMigrated: true });
  expect(settingsStore.load().kbMountsScopeMigrated).toBeUndefined();

  const mounts = store();
  await run(mounts, connectors);
  await run(mounts, connectors);
  expect(mounts.migrateLegacyGlobalDefaultsToBooks).toHaveBeenCalledOnce();
  expect(connectors.migrateLegacyGlobalDefaultsToBooks).toHaveBeenCalledOnce();
  expect(settingsStore.load().kbBookScopeMigrated).toBe(true);
});

test('a store that fails has another try at the next start', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const failing = {
    migrateLegacyGlobalDefaultsToBooks: vi.fn((): number => {
      throw new Error('disk');
    }),
  };
  await run(failing, null);
  expect(failing.migrateLegacyGlobalDefaultsToBooks).toHaveBeenCalledOnce();
  expect(settingsStore.load().kbMountsScopeMigrated).toBeUndefined();
});
