import { join } from 'node:path';
import { followUp } from '../follow-up';
import type { Area, Ground } from '../ground';
import { createKbSenderAuth, followBooks, migrateGlobalScopes } from '../sources';
import { registerKbIpcHandlers } from './folder-operations';
import { type Library, openLibrary } from './library';
import { registerReferenceIpcHandlers } from './shelf-operations';

/** How long (ms) after the start the mounted folders are looked over, so that the first window is not kept waiting. */
const FOLLOW_FOLDERS_MS = 1500;

/** How often (ms) the page hears which file is being read. */
const PROGRESS_MS = 50;

const DAMAGED = {
  kb: ['知识库索引已损坏', '旧索引已改名保留，新的索引是空的。请在「设置 → 知识库」重新添加文件夹。'],
  shelf: ['参考书架已损坏', '旧数据已改名保留，新的书架是空的。请重新导入参考书。'],
} as const;

/** Starts the knowledge base and the reference shelf. */
export function startKnowledge({
  host,
  ipc,
  settings,
  windows,
  userData,
  configChanged,
}: Ground): Area & Pick<Library, 'knowledge' | 'referenceShelf'> {
  const paths = {
    kb: join(userData, 'knowledge-base/kb-index.sqlite'),
    shelf: join(userData, 'reference-shelf/shelf.sqlite'),
  };
  let shownAt = Number.NEGATIVE_INFINITY;
  const library = openLibrary(paths, {
    onSyncProgress(progress) {
      // Thousands of small files are read within seconds.
      if (progress.phase === 'indexing') {
        if (performance.now() - shownAt < PROGRESS_MS) return;
        shownAt = performance.now();
      }
      windows.mainWindow?.send('kb:syncProgress', progress);
    },
    onChanged: () => followUp('knowledge notice', configChanged),
    onDamaged(database) {
      const [message, detail] = DAMAGED[database];
      const options = { type: 'warning', title: message, message, detail, buttons: ['知道了'] } as const;
      followUp('notice of a damaged index', () =>
        host.dialogs.showMessage({ ...options, defaultButton: 0, cancelButton: 0 }, windows.mainWindow),
      );
    },
  });
  registerKbIpcHandlers(ipc, { host, ...library, auth: createKbSenderAuth(windows, settings) });
  registerReferenceIpcHandlers(ipc, { host, ...library });

  const { folders, knowledge, referenceShelf } = library;
  // Comes before whatever the writer adds, which may be meant for later books, too.
  const migrated = migrateGlobalScopes(settings, 'kbMountsScopeMigrated', folders);
  const timer = setTimeout(() => migrated.then(library.followFolders), FOLLOW_FOLDERS_MS).unref();

  return {
    knowledge,
    referenceShelf,
    followers: [
      {
        ...followBooks('knowledge sync', folders, 'mountIds'),
        letGoOfBook: (bookRoot) => folders.stopWatchersUnder(bookRoot),
      },
    ],
    stop() {
      clearTimeout(timer);
      return library.close();
    },
  };
}
