/*
 * Registers the IPC handlers through which a page lists, adds, changes and removes connectors and
 * reads or saves their guides. A request's book key is resolved against the sending page, and the
 * resolved key is what reaches the service. Handlers that change something first await the change
 * and then fetch the overview, so the reply already shows the new state.
 */
import type { DesktopHost } from '#host';
import { booleanOnly } from '#shared/values';
import { SandboxError } from '../errors';
import type { IpcRegistry } from '../ipc';
import type { Remote } from '../remote';
import { type KbSenderAuth, resolveLocalDataRoot } from '../sources';
import { assertValidConnectorId } from './records';
import type { ConnectorService } from './service';

/**
 * Compared with `length`, which counts UTF-16 units: 8000 pass, 8001 are refused.
 */
const MAX_GUIDE_CHARS = 8000;

interface Services {
  host: Pick<DesktopHost, 'dialogs'>;
  connectors: Remote<ConnectorService>;
  auth: KbSenderAuth;
}

/** Handles requests about connectors. Only the main window may change them. */
export function registerKbConnectorIpcHandlers(ipc: IpcRegistry, { host, connectors, auth }: Services): void {
  /** The checked id and book of a request, in the order in which they are refused. */
  const named = (payload: { id: string; bookKey?: string | null }, pageId: number) => {
    // Checked first, so a missing payload is refused here and `payload.bookKey` below can be read
    // without a guard.
    const id = assertValidConnectorId(payload?.id);
    return { id, bookKey: auth.resolveBookForSender(pageId, payload.bookKey) };
  };

  ipc.register({
    'kbConnector:getOverview': async (rawBookKey, { pageId }) => {
      const overview = await connectors.getOverview(auth.resolveBookForSender(pageId, rawBookKey));
      // Replaces the list from the spread, so the page receives only what `shownTo` returns for
      // it.
      return { ...overview, connectors: auth.shownTo(pageId, overview.connectors) };
    },
    'kbConnector:pickLocalPath': async (payload, { window }) => {
      const picked =
        payload?.mode === 'sqlite-file'
          ? (await host.dialogs.pickFiles(DATABASE_PICKER, window))[0]
          : await host.dialogs.pickFolder({ title: '选择外部知识库目录（只读，不执行目录内脚本）' }, window);
      // An empty list of picked files gives undefined at index 0 and ends here too.
      if (!picked) return { canceled: true };
      const { realPath, rootType } = resolveLocalDataRoot(picked);
      return { canceled: false, path: realPath, rootType };
    },
    'kbConnector:add': async (payload, { pageId }) => {
      const bookKey = auth.resolveBookForSender(pageId, payload?.bookKey);
      // Only a literal true counts, and only with a book. Without one the request falls back to
      // `enabledByDefault`.
      const enableForBook = payload?.enableForBook === true && bookKey !== null;
      // The book wins when both are asked for: two trues with a book give true and false, with a
      // null book false and true.
      const enabledByDefault = !enableForBook && payload?.enabledByDefault === true;
      // The checked values come after the spread, so they replace the raw ones of the same name.
      const connector = await connectors.addConnector({ ...payload, bookKey, enableForBook, enabledByDefault });
      return { connector, overview: await connectors.getOverview(bookKey) };
    },
    'kbConnector:update': async (payload, { pageId }) => {
      const { id, bookKey } = named(payload, pageId);
      const enabledByDefault = booleanOnly(payload.enabledByDefault);
      const connector = await connectors.updateConnector({ ...payload, id, bookKey, enabledByDefault });
      return { connector, overview: await connectors.getOverview(bookKey) };
    },
    'kbConnector:remove': async (payload, { pageId }) => {
      const { id, bookKey } = named(payload, pageId);
      await connectors.removeConnector(id);
      return connectors.getOverview(bookKey);
    },
    'kbConnector:updateScope': async (payload, { pageId }) => {
      const { id, bookKey } = named(payload, pageId);
      await connectors.updateScope(id, { ...payload, bookKey });
      return connectors.getOverview(bookKey);
    },
    'kbConnector:onboard': async (payload, { pageId }) => {
      const { id, bookKey } = named(payload, pageId);
      const result = await connectors.onboard(id, bookKey);
      return { ...result, overview: await connectors.getOverview(bookKey) };
    },
    'kbConnector:readProfile': async (payload) => {
      const id = assertValidConnectorId(payload?.id);
      return { id, content: await connectors.readProfile(id) };
    },
    'kbConnector:saveProfile': async (payload, { pageId }) => {
      // The id is checked before `content` is read, because a missing payload would otherwise fail
      // with a TypeError. `named` runs after the content checks, so unusable content is refused
      // before the book is resolved.
      assertValidConnectorId(payload?.id);
      if (typeof payload.content !== 'string') throw new SandboxError('INVALID_ARGUMENT', '调用指南内容无效');
      if (payload.content.length > MAX_GUIDE_CHARS) {
        throw new SandboxError('INVALID_ARGUMENT', '调用指南内容过长（建议 <= 1200 字）');
      }
      const { id, bookKey } = named(payload, pageId);
      const content = await connectors.writeProfile(id, payload.content);
      // Returns what `writeProfile` gave back, not the text that was sent.
      return { id, content, overview: await connectors.getOverview(bookKey) };
    },
  });
}

const DATABASE_PICKER = {
  title: '选择外部知识库 SQLite 数据库文件（只读）',
  filters: [{ name: 'SQLite 数据库', extensions: ['sqlite', 'db', 'sqlite3'] }],
};
