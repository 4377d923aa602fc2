/*
 * Registers the handlers through which pages list, mount, remove, sync, search and read folders.
 * Raw payloads are first turned into checked ids, trimmed text and clamped numbers, and `auth`
 * resolves the book from the sending page and the key it asked for. Changes then go to `folders`
 * and queries to `knowledge`. Handlers that change something wait for it and then read a new
 * overview, so the answer already shows the result.
 */
import { lstatSync } from 'node:fs';
import { resolve } from 'node:path';
import type { DesktopHost } from '#host';
import type { KbAddMountRequest, KbDocFilter, KbMountStatus, KbOverview } from '#shared/records/knowledge';
import { trimmedText } from '#shared/values';
import { SandboxError } from '../errors';
import { assertSafePathInput, resolveExistingDir, samePathString } from '../files';
import type { IpcRegistry, Sender } from '../ipc';
import type { KbSenderAuth } from '../sources';
import type { Library } from './library';

const MAX_ID_CHARS = 128;
const MAX_QUERY_CHARS = 1000;
const DROPPED_FOLDER = '本地参考书架目录';

interface Services extends Pick<Library, 'folders' | 'knowledge'> {
  host: Pick<DesktopHost, 'dialogs'>;
  auth: KbSenderAuth;
}

/** Handles requests about mounted folders. Only the main window may change which there are. */
export function registerKbIpcHandlers(ipc: IpcRegistry, { host, folders, knowledge, auth }: Services): void {
  // The totals are summed after `shownTo`, so they cover just the mounts that it returns for this
  // page.
  const overview = async (bookKey: string | null, pageId: number) =>
    overviewOf(auth.shownTo(pageId, await knowledge.listMounts(bookKey)));
  // Builds the filter from known fields, so that nothing else in the payload reaches the queries;
  // an unknown `docKind` becomes undefined. `otherwise` stands in for a limit that is no number,
  // and `most` is the ceiling. For a search, a limit of 100 becomes 40, 0 becomes 1 and a missing
  // one 20.
  const filterOf = (payload: KbDocFilter, pageId: number, limit: { otherwise: number; most: number }): KbDocFilter => {
    const bookKey = auth.resolveBookForSender(pageId, payload?.bookKey);
    const { mountId, folderPrefix, docKind } = payload ?? {};
    return {
      bookKey,
      mountId: trimmedText(mountId) && assertValidId(mountId, 'mountId'),
      folderPrefix: typeof folderPrefix === 'string' ? folderPrefix.replace(/[\0\r\n]/g, '').trim() : undefined,
      docKind: docKind === 'note' || docKind === 'long_work' ? docKind : undefined,
      limit: wholeNumber(payload?.limit, 1, limit.most) ?? limit.otherwise,
    };
  };

  /** The folder that the writer dropped, once they have confirmed where it really lies. */
  const confirmDroppedFolder = async (dropped: string, { window }: Sender): Promise<string | null> => {
    assertSafePathInput(dropped, DROPPED_FOLDER);
    const path = resolve(dropped);
    // `lstat` does not follow links, so a dropped link is recognised as one here. A missing entry
    // gives undefined instead of Node's own error, which leaves room for `DIR_NOT_FOUND`.
    const own = lstatSync(path, { throwIfNoEntry: false });
    if (!own) throw new SandboxError('DIR_NOT_FOUND', `找不到拖入目录：${dropped}`);
    const real = resolveExistingDir(path, DROPPED_FOLDER);
    // The second comparison catches a link further up the path, when the dropped folder itself is
    // an ordinary one.
    const isRedirected = own.isSymbolicLink() || !samePathString(real, path);
    const where = isRedirected ? '实际目标目录（已解析符号链接/挂载点）：' : '目标目录：';
    const answer = await host.dialogs.showMessage(
      {
        type: 'question',
        title: '确认挂载参考书架目录',
        message: '确定将此本地文件夹以只读方式挂载到参考书架吗？',
        detail: `${where}\n${real}\n\n仅建立本地只读速查索引，绝不改动原目录内任何文件。`,
        buttons: ['取消', '确认挂载'],
        defaultButton: 1,
        cancelButton: 0,
      },
      window,
    );
    // Button 1 confirms, and any other answer counts as a refusal. What is returned is the path
    // shown in the dialog, not the dropped one, so that the writer gets exactly what they agreed
    // to.
    return answer === 1 ? real : null;
  };
  const pickAndAddMount = async (payload: KbAddMountRequest, sender: Sender) => {
    const bookKey = auth.resolveBookForSender(sender.pageId, payload?.bookKey);
    // Enabling for one book needs a book. Without one this wish is dropped, and `enabledByDefault`
    // below may count instead.
    const enableForBook = payload?.enableForBook === true && bookKey !== null;
    const dropped = trimmedText(payload?.rootPath);
    const title = '挂载本地参考书架文件夹（只读，不改动原目录）';
    const rootPath = dropped
      ? await confirmDroppedFolder(dropped, sender)
      : await host.dialogs.pickFolder({ title }, sender.window);
    // Cancelling is no error: the page still gets the current overview.
    if (!rootPath) return { canceled: true, overview: await overview(bookKey, sender.pageId) };
    // The two choices exclude each other. If both were asked for, the mount is enabled for the
    // current book alone and stays off by default elsewhere.
    const enabledByDefault = !enableForBook && payload?.enabledByDefault === true;
    const mount = await folders.addMount(
      { rootPath, name: trimmedText(payload?.name), enabledByDefault },
      { bookKey, enableForBookKey: enableForBook ? bookKey : null },
    );
    return { canceled: false, mount, overview: await overview(bookKey, sender.pageId) };
  };

  ipc.register({
    'kb:getOverview': (bookKey, { pageId }) => overview(auth.resolveBookForSender(pageId, bookKey), pageId),
    'kb:pickAndAddMount': pickAndAddMount,
    'kb:removeMount': async (payload, { pageId }) => {
      // This also guards the payload itself: if there is none, the id is undefined and the check
      // throws, so `payload.bookKey` can be read below without `?.`. The other handlers that begin
      // this way rely on the same.
      const mountId = assertValidId(payload?.mountId, 'mountId');
      const bookKey = auth.resolveBookForSender(pageId, payload.bookKey);
      await folders.removeMount(mountId);
      return overview(bookKey, pageId);
    },
    'kb:updateMountScope': async (payload, { pageId }) => {
      const mountId = assertValidId(payload?.mountId, 'mountId');
      const bookKey = auth.resolveBookForSender(pageId, payload.bookKey);
      // `bookKey` comes after the spread, so the resolved book replaces the one that the page
      // sent.
      await folders.updateScope(mountId, { ...payload, bookKey });
      return overview(bookKey, pageId);
    },
    'kb:syncMount': async (payload, { pageId }) => {
      const mountId = assertValidId(payload?.mountId, 'mountId');
      const status = await folders.syncMount(mountId, auth.resolveBookForSender(pageId, payload.bookKey));
      return auth.shownTo(pageId, [status])[0]!;
    },
    'kb:syncAll': async (rawBookKey, { pageId }) => {
      const bookKey = auth.resolveBookForSender(pageId, rawBookKey);
      await folders.syncAll();
      return overview(bookKey, pageId);
    },
    'kb:listTree': async (payload, { pageId }) => {
      const tree = await knowledge.listTree(filterOf(payload, pageId, { otherwise: 200, most: 500 }));
      return { ...tree, mounts: auth.shownTo(pageId, tree.mounts) };
    },
    'kb:search': (payload, { pageId }) => {
      const query = trimmedText(payload?.query) ?? '';
      // The length is measured without the blanks around the query: 1000 characters pass, 1001 do
      // not.
      if (query.length > MAX_QUERY_CHARS) throw new SandboxError('INVALID_ARGUMENT', '检索词过长');
      return knowledge.search(query, filterOf(payload, pageId, { otherwise: 20, most: 40 }));
    },
    'kb:readDoc': (payload: unknown, { pageId }) => {
      // Takes a bare document id as well as an object. With a bare id `bookKey` is undefined, and
      // `auth` resolves the book from that.
      const { docId, bookKey } = typeof payload === 'string' ? { docId: payload } : ((payload ?? {}) as ReadDocPayload);
      const id = assertValidId(docId, 'docId');
      return knowledge.readDoc(id, auth.resolveBookForSender(pageId, bookKey));
    },
    'kb:readRange': (payload, { pageId }) => {
      const docId = assertValidId(payload?.docId, 'docId');
      const bookKey = auth.resolveBookForSender(pageId, payload.bookKey);
      // Numbers are cut to whole ones and clamped, not refused: a `beforeCount` of 100 becomes 40,
      // -3 becomes 0 and 2.7 becomes 2. What is no finite number is passed on as undefined.
      return knowledge.readRange({
        docId,
        bookKey,
        startIdx: wholeNumber(payload.startIdx, 1),
        endIdx: wholeNumber(payload.endIdx, 1),
        beforeCount: wholeNumber(payload.beforeCount, 0, 40),
        afterCount: wholeNumber(payload.afterCount, 0, 40),
      });
    },
  });
}

/**
 * The fields are unknown because the payload is cast to this type without a check; `docId` is
 * checked afterwards.
 */
interface ReadDocPayload {
  docId?: unknown;
  bookKey?: unknown;
}

/**
 * The totals include mounts that are switched off for the book; only `activeMountCount` leaves
 * them out. Without mounts all counts are 0.
 */
function overviewOf(mounts: KbMountStatus[]): KbOverview {
  const sum = (count: 'docCount' | 'noteCount' | 'longWorkCount') =>
    mounts.reduce((total, mount) => total + mount[count], 0);
  return {
    mounts,
    totalDocs: sum('docCount'),
    totalNotes: sum('noteCount'),
    totalLongWorks: sum('longWorkCount'),
    activeMountCount: mounts.filter(({ effectiveEnabled }) => effectiveEnabled).length,
  };
}

function assertValidId(value: unknown, label: string): string {
  // NUL and length are checked before trimming, so 127 characters with a blank on either side make
  // 129 and are refused.
  if (typeof value !== 'string' || !value.trim() || value.includes('\0') || value.length > MAX_ID_CHARS) {
    throw new SandboxError('INVALID_ARGUMENT', `${label}无效`);
  }
  return value.trim();
}

/** Undefined for what is no number. */
const wholeNumber = (value: unknown, least: number, most = Number.MAX_SAFE_INTEGER): number | undefined =>
  Number.isFinite(value) ? Math.min(most, Math.max(least, Math.trunc(value as number))) : undefined;
