import { mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { AppSettingsStore } from '../main/app';
import { FileFactsStore } from '../main/book';
import { buildWorkspaceSnapshot, listBookshelfCatalog, searchWorkspaceFiles } from '../main/workspace';
import { type Bench, longestPause, type Measurement, time } from './measure';
import { LAST_WORDS, writeNovel } from './novel';

/** The bare walk that opening, searching and listing are compared with. */
function walk(folder: string, visit: (file: string) => void = () => {}): void {
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    if (statSync(path).isDirectory()) walk(path, visit);
    else visit(path);
  }
}

const bench: Bench = async (folder) => {
  const vault = join(folder, '书库');
  for (let book = 1; book <= 10; book++) writeNovel(join(vault, `书${book}`));
  mkdirSync(join(folder, 'data'));
  const settingsStore = new AppSettingsStore(join(folder, 'data/settings.json'));
  settingsStore.update({ primaryVaultPath: vault });
  const start = () => new FileFactsStore(join(folder, 'data/facts.db'));
  let fileFacts = start();
  const list = () => listBookshelfCatalog({ settingsStore, fileFacts, folders: { getPath: () => folder } });
  const first = { floor: 'the first time', floorMs: await time(list, 1) };
  const again = await time(list);
  fileFacts.close();
  fileFacts = start();
  const restarted = await time(list, 1);
  fileFacts.close();
  const novel = join(vault, '书1');
  const open = () => buildWorkspaceSnapshot(novel);
  const openVault = () => buildWorkspaceSnapshot(vault);
  const search = () => searchWorkspaceFiles(vault, LAST_WORDS);
  if ((await search()).length !== 10) throw new Error('a search that reads everything finds each last line');

  const listAnew = () => {
    fileFacts = new FileFactsStore();
    return list();
  };

  const pause = async (what: string, run: () => Promise<unknown>): Promise<Measurement> => {
    const ms = await longestPause(run);
    return { what: `longest pause while ${what}`, ms, floor: 'the limit', floorMs: 50, atMost: 1 };
  };
  const walked = { floor: 'a walk with stat', floorMs: await time(() => walk(novel)), atMost: 3 };
  const readAll = () => walk(vault, (file) => readFileSync(file, 'utf8'));
  return [
    { what: 'open a novel of 3,000 chapters', ms: await time(open), ...walked },
    {
      what: 'search ten of them',
      ms: await time(search, 3),
      floor: 'reading them',
      floorMs: await time(readAll, 3),
      atMost: 3,
    },
    { what: 'list ten of them again', ms: again, ...first, atMost: 1 / 10 },
    { what: 'list ten of them after a restart', ms: restarted, ...first, atMost: 1 / 2 },
    await pause('opening ten', openVault),
    await pause('searching ten', search),
    await pause('listing ten anew', listAnew),
  ];
};

export default bench;
