import type { KbConnectorKind, KbConnectorStatus } from '#shared/records/connectors';
import { isPlainObject, trimmedText, withoutUndefined } from '#shared/values';
import { attempt } from '../attempt';
import { atomicWriteJson, keepBadCopy, readJson } from '../files';
import { cleanBookScopes, nameOf } from '../sources';

/** A connector as it is stored. Its token is kept elsewhere, in the vault. */
export type KbConnectorRecord = Omit<
  KbConnectorStatus,
  'effectiveEnabled' | 'currentBookOverride' | 'hasAuthToken' | 'hasProfile' | 'profilePreview'
>;

const CONNECTOR_ID_RE = /^[\w-]{4,64}$/;

export function assertValidConnectorId(id: unknown): string {
  if (typeof id === 'string' && CONNECTOR_ID_RE.test(id)) return id;
  throw new Error('连接器 ID 格式无效（仅允许 4~64 位字母、数字、下划线或连字符）');
}

/** Only these send a token. */
export const isHttpKind = (kind: KbConnectorKind) => kind === 'mcp-http' || kind === 'http-api';

/** The only code that reads and writes `connectors.json`. Nothing of it is kept in memory. */
export class ConnectorsFile {
  constructor(private readonly path: string) {}

  /** No connectors when the file cannot be read. */
  load(): KbConnectorRecord[] {
    return attempt(() => this.#read().records) ?? [];
  }

  /**
   * Writes the records anew when `change` has changed them and returns true. Throws when the file is there but cannot
   * be read, because its connectors would be lost.
   */
  edit(change: (records: KbConnectorRecord[]) => boolean): boolean {
    const { records, isWhole } = this.#read();
    if (!change(records)) return false;
    if (!isWhole) keepBadCopy(this.path);
    atomicWriteJson(this.path, { version: 1, connectors: records });
    return true;
  }

  #read(): { records: KbConnectorRecord[]; isWhole: boolean } {
    const stored = readJson(this.path);
    if (stored === undefined) return { records: [], isWhole: true };
    const entries = isPlainObject(stored) && Array.isArray(stored.connectors) ? stored.connectors : null;
    const records = (entries ?? []).flatMap((entry) => cleanRecord(entry) ?? []);
    return { records, isWhole: records.length === entries?.length };
  }
}

const TEXT_FIELDS = [
  ...['rootPath', 'rootType', 'dirIdentity', 'command', 'cwd', 'endpointUrl'],
  ...['method', 'queryParamName', 'bodyTemplateJson', 'authHeaderName'],
];
const NULLABLE_FIELDS = ['profileUpdatedAt', 'lastProbedAt', 'lastError'];

function cleanRecord(entry: unknown): KbConnectorRecord | null {
  if (!isPlainObject(entry) || !CONNECTOR_ID_RE.test(String(entry.id))) return null;
  const now = new Date().toISOString();
  const kept = (fields: string[], isKept: (value: unknown) => boolean) =>
    Object.fromEntries(fields.filter((field) => isKept(entry[field])).map((field) => [field, entry[field]]));
  return withoutUndefined({
    id: String(entry.id),
    name: nameOf(entry.name) ?? '外部知识库',
    kind: entry.kind as KbConnectorKind,
    enabledByDefault: entry.enabledByDefault === true,
    bookScopes: cleanBookScopes(entry.bookScopes),
    createdAt: trimmedText(entry.createdAt) ?? now,
    updatedAt: trimmedText(entry.updatedAt) ?? now,
    ...kept(TEXT_FIELDS, (value) => typeof value === 'string' && value !== ''),
    args: Array.isArray(entry.args) ? entry.args.map(String) : undefined,
    ...kept(NULLABLE_FIELDS, (value) => value === null || typeof value === 'string'),
    discoveredTools: Array.isArray(entry.discoveredTools) ? entry.discoveredTools : undefined,
  });
}
