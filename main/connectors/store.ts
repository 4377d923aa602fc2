import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type {
  KbConnectorChange,
  KbConnectorInput,
  KbConnectorKind,
  KbConnectorOverview,
  KbConnectorSettings,
  KbConnectorStatus,
} from '#shared/records/connectors';
import type { ScopeChange } from '#shared/records/knowledge';
import { cutText } from '#shared/text/cut';
import { attempt } from '../attempt';
import type { SecretVault } from '../models';
import { type BookKey, enablementOf, nameOf, spreadOverBooks, withBookMoved, withChange, withChoice } from '../sources';
import { buildValidatedConnectorFields, deriveDefaultConnectorName, validateAuthToken } from './connector-settings';
import { GuidesFolder } from './guides';
import { redactKnownSecret } from './outside-text';
import { assertValidConnectorId, ConnectorsFile, isHttpKind, type KbConnectorRecord } from './records';

const KINDS: readonly KbConnectorKind[] = ['local-data', 'mcp-stdio', 'mcp-http', 'http-api'];
const MAX_ERROR_CHARS = 200;
const PREVIEW_CHARS = 240;

/** A connector without its token, but with the fact whether it has one. */
export type PublicConnector = KbConnectorRecord & Pick<KbConnectorStatus, 'hasAuthToken'>;

type ProbeResult = Pick<KbConnectorRecord, 'lastProbedAt' | 'lastError' | 'discoveredTools'>;
/** For changes that took long to prepare: they are dropped when the connector has changed since. */
interface Expected {
  expectedUpdatedAt?: string;
}

/**
 * What the writer has connected: the records, a usage guide for each and the tokens of servers. Everything is read
 * from the disk for each call, and every change is on the disk before `onChanged` is called.
 */
export class KbConnectorStore {
  readonly #file: ConnectorsFile;
  readonly #guides: GuidesFolder;

  constructor(
    userDataDir: string,
    private readonly secretVault: Pick<SecretVault, 'unlock' | 'get' | 'listKeys' | 'update'>,
    private readonly onChanged: () => unknown = () => {},
  ) {
    this.#file = new ConnectorsFile(join(userDataDir, 'knowledge-base/connectors.json'));
    this.#guides = new GuidesFolder(join(userDataDir, 'kb-profiles'));
  }

  async listConnectors(bookKey?: BookKey): Promise<KbConnectorStatus[]> {
    const connectors = await this.#withTokenState(this.#file.load());
    return connectors.map((connector) => {
      const guide = this.#guides.read(connector.id).trim();
      const profile = { hasProfile: guide !== '', profilePreview: cutText(guide, PREVIEW_CHARS) };
      return { ...connector, ...enablementOf(connector, bookKey), ...profile };
    });
  }

  async getOverview(bookKey?: BookKey): Promise<KbConnectorOverview> {
    const connectors = await this.listConnectors(bookKey);
    return { connectors, activeConnectorCount: connectors.filter(({ effectiveEnabled }) => effectiveEnabled).length };
  }

  async getConnector(id: string): Promise<PublicConnector | null> {
    assertValidConnectorId(id);
    const record = this.#file.load().find((connector) => connector.id === id);
    return record ? this.#public(record) : null;
  }

  /** Null also for a connector that is switched off in the book. */
  async getEnabledConnectorForBook(id: string, bookKey?: BookKey): Promise<PublicConnector | null> {
    const connector = await this.getConnector(id);
    return connector && enablementOf(connector, bookKey).effectiveEnabled ? connector : null;
  }

  /** Null when there is none or the vault cannot be read. */
  async getAuthToken(id: string): Promise<string | null> {
    const name = secretKeyForKbConnector(id);
    if (!this.#mayHaveToken(id)) return null;
    try {
      await this.secretVault.unlock();
      return this.secretVault.get(name);
    } catch {
      return null;
    }
  }

  async addConnector(input: KbConnectorInput): Promise<KbConnectorStatus> {
    const { kind, bookKey, enableForBook } = input;
    if (!KINDS.includes(kind)) throw new Error(`不支持的连接器类型: ${kind}`);
    const settings = buildValidatedConnectorFields(kind, input);
    const token = isHttpKind(kind) ? validateAuthToken(input.authToken) : undefined;
    if (token) await this.secretVault.unlock({ toChange: true });

    const now = new Date().toISOString();
    const record: KbConnectorRecord = {
      id: `kbc_${randomUUID().replaceAll('-', '').slice(0, 12)}`,
      name: nameOf(input.name) ?? deriveDefaultConnectorName(kind, settings),
      kind,
      enabledByDefault: input.enabledByDefault === true,
      bookScopes: withChoice({}, bookKey, enableForBook === true ? true : undefined),
      createdAt: now,
      updatedAt: now,
      ...settings,
      profileUpdatedAt: null,
      lastProbedAt: null,
      lastError: null,
    };
    if (token) this.secretVault.update({ [secretKeyForKbConnector(record.id)]: token });
    this.#edit((records) => records.push(record) > 0);
    return this.#status(record.id, bookKey);
  }

  async updateConnector(input: KbConnectorChange): Promise<KbConnectorStatus> {
    const { id, bookKey } = input;
    const { kind } = this.#find(this.#file.load(), id);
    const token = isHttpKind(kind) ? validateAuthToken(input.authToken) : undefined;
    if (isHttpKind(kind)) await this.secretVault.unlock({ toChange: true });
    this.#change(id, (old) => {
      const settings = buildValidatedConnectorFields(kind, input, old);
      // A token is never sent to another server, or in another header, than it was given for.
      const isForgotten = isHttpKind(kind) && (input.clearAuthToken === true || isOtherReceiver(old, settings));
      if (token || isForgotten) this.secretVault.update({ [secretKeyForKbConnector(id)]: token ?? null });
      const { bookScopes, createdAt, updatedAt, discoveredTools } = old;
      return {
        id,
        name: nameOf(input.name) ?? old.name,
        kind,
        enabledByDefault: input.enabledByDefault ?? old.enabledByDefault,
        bookScopes,
        createdAt,
        updatedAt,
        ...settings,
        profileUpdatedAt: old.profileUpdatedAt ?? null,
        lastProbedAt: old.lastProbedAt ?? null,
        lastError: old.lastError ?? null,
        ...(discoveredTools && { discoveredTools }),
      };
    });
    return this.#status(id, bookKey);
  }

  /** Returns whether there was such a connector. */
  async removeConnector(id: string): Promise<boolean> {
    const secret = secretKeyForKbConnector(id);
    if (this.#mayHaveToken(id)) {
      try {
        await this.secretVault.unlock();
        this.secretVault.update({ [secret]: null });
      } catch {}
    }
    this.#guides.delete(id);
    return this.#edit((records) => {
      const at = records.findIndex((record) => record.id === id);
      return at >= 0 && records.splice(at, 1).length > 0;
    });
  }

  async updateScope(id: string, change: ScopeChange): Promise<KbConnectorStatus> {
    this.#changeEach((old) => (old.id === id ? withChange(old, change) : null));
    return this.#status(id, change.bookKey);
  }

  /** Returns how many connectors it has changed, as `moveBook` does. */
  spreadOverBooks(bookRoots: string[]): number {
    return this.#changeEach((connector) => spreadOverBooks(connector, bookRoots));
  }

  moveBook(oldBookRoot: string, newBookRoot?: string): number {
    return this.#changeEach((connector) => withBookMoved(connector, oldBookRoot, newBookRoot));
  }

  /** The usage guide, or an empty text. */
  readProfile(id: string): string {
    return this.#guides.read(assertValidConnectorId(id));
  }

  /** Returns the guide as it was stored. */
  async writeProfile(id: string, content: string, { expectedUpdatedAt }: Expected = {}): Promise<string> {
    const token = await this.getAuthToken(id);
    const record = this.#file.load().find((connector) => connector.id === id);
    if (!record) throw new Error(`知识库连接器已不存在，取消写入调用指南: ${id}`);
    if (expectedUpdatedAt !== undefined && record.updatedAt !== expectedUpdatedAt) {
      throw new Error('连接器配置已在探查期间被更新，已放弃写入过期的调用指南');
    }
    const stored = this.#guides.write(id, redactKnownSecret(content.replace(/\r\n?/g, '\n').trim(), token));
    this.#change(id, (old) => ({ ...old, profileUpdatedAt: new Date().toISOString() }));
    return stored;
  }

  /** Keeps what a probe has found. Null when the connector is gone or has changed since. */
  async updateProbeMetadata(
    id: string,
    patch: ProbeResult,
    { expectedUpdatedAt }: Expected = {},
  ): Promise<PublicConnector | null> {
    const token = await this.getAuthToken(id);
    const record = this.#file.load().find((connector) => connector.id === id);
    if (!record || (expectedUpdatedAt !== undefined && record.updatedAt !== expectedUpdatedAt)) return null;
    const { lastError } = patch;
    const shown = lastError ? { lastError: cutText(redactKnownSecret(lastError, token), MAX_ERROR_CHARS) } : {};
    return this.#public(this.#change(id, (old) => ({ ...old, ...patch, ...shown })));
  }

  #edit(change: (records: KbConnectorRecord[]) => boolean): boolean {
    const isChanged = this.#file.edit(change);
    if (isChanged) attempt(this.onChanged);
    return isChanged;
  }

  /** Replaces one record and returns the new one, which has a new version in any case. */
  #change(id: string, change: (old: KbConnectorRecord) => KbConnectorRecord): KbConnectorRecord {
    let next: KbConnectorRecord | undefined;
    this.#edit((records) => {
      const old = this.#find(records, id);
      next = renewed(change(old));
      records[records.indexOf(old)] = next;
      return true;
    });
    return next!;
  }

  /** Changes where connectors are used. That makes no new version: a guide that is being written fits all the same. */
  #changeEach(change: (record: KbConnectorRecord) => Partial<KbConnectorRecord> | null): number {
    let count = 0;
    this.#edit((records) => {
      for (const [at, record] of records.entries()) {
        const patch = change(record);
        if (!patch) continue;
        records[at] = { ...record, ...patch };
        count++;
      }
      return count > 0;
    });
    return count;
  }

  #find(records: KbConnectorRecord[], id: string): KbConnectorRecord {
    assertValidConnectorId(id);
    const record = records.find((connector) => connector.id === id);
    if (!record) throw new Error(`找不到知识库连接器: ${id}`);
    return record;
  }

  async #status(id: string, bookKey: BookKey): Promise<KbConnectorStatus> {
    const connectors = await this.listConnectors(bookKey);
    const status = connectors.find((connector) => connector.id === id);
    if (!status) throw new Error(`找不到知识库连接器: ${id}`);
    return status;
  }

  async #public(record: KbConnectorRecord): Promise<PublicConnector> {
    const [connector] = await this.#withTokenState([record]);
    return connector!;
  }

  /** The vault is opened only for connectors that can have a token, as that may ask for the system's password. */
  #mayHaveToken(id: string): boolean {
    const record = this.#file.load().find((connector) => connector.id === id);
    return !record || isHttpKind(record.kind);
  }

  async #withTokenState(records: KbConnectorRecord[]): Promise<PublicConnector[]> {
    const stored = records.some(({ kind }) => isHttpKind(kind)) ? await this.#storedSecrets() : [];
    return records.map((record) => {
      const hasAuthToken = stored.includes(secretKeyForKbConnector(record.id));
      return isHttpKind(record.kind) ? { ...record, hasAuthToken } : record;
    });
  }

  async #storedSecrets(): Promise<string[]> {
    try {
      await this.secretVault.unlock();
      return this.secretVault.listKeys();
    } catch {
      return [];
    }
  }
}

const secretKeyForKbConnector = (id: string) => `kb-connector:${assertValidConnectorId(id)}:token`;

/** `updatedAt` is also the version, so it grows even within one millisecond. */
function renewed(record: KbConnectorRecord): KbConnectorRecord {
  const after = (Date.parse(record.updatedAt) || 0) + 1;
  return { ...record, updatedAt: new Date(Math.max(Date.now(), after)).toISOString() };
}

function isOtherReceiver(old: KbConnectorSettings, next: KbConnectorSettings): boolean {
  const originOf = ({ endpointUrl = '' }: KbConnectorSettings) =>
    attempt(() => new URL(endpointUrl).origin) ?? endpointUrl;
  const headerOf = ({ authHeaderName }: KbConnectorSettings) => (authHeaderName ?? 'Authorization').toLowerCase();
  return originOf(old) !== originOf(next) || headerOf(old) !== headerOf(next);
}
