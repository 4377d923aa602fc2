/*
 * Probes a connector and turns what is found into a short summary and the raw material of a guide.
 * The kind decides the way: local data is explored and its databases inspected, an HTTP service
 * gets one trial query, and the others are asked for their tools. Success and failure are both
 * stored with the connector, but only while it still has the updatedAt it came with.
 */
import type { KbConnectorKind, KbConnectorTool } from '#shared/records/connectors';
import { messageOf } from '../../errors';
import { validateExternalKbUrl } from '../endpoint';
import { HttpStatusError } from '../http-exchange';
import type { ConnectorDirEntry } from '../local/files';
import { localReads } from '../local/reader';
import type { SqliteInspection, SqliteTable } from '../local/sqlite';
import { listExternalKbTools, queryExternalKbConnector } from '../query';
import type { KbConnectorRecord } from '../records';
import type { KbConnectorStore, PublicConnector } from '../store';
import type { KbProbeArtifacts } from './guide';

/**
 * A folder with more entries is not read to its end; the count in the summary then gets a plus
 * sign.
 */
const MAX_PROBED_ENTRIES = 120;
/**
 * The databases are inspected at the same time, so this also limits how many are open at once.
 */
const MAX_INSPECTED_DATABASES = 5;
const TRIAL_QUERY = '测试';
const SAMPLE_CHARS = 320;

/**
 * Finds out what a connector offers, and keeps the result or the failure with it. Rejects when the connector was
 * changed meanwhile.
 */
export async function runDeterministicProbe(
  connector: PublicConnector,
  connectorStore: KbConnectorStore,
): Promise<{ connector: PublicConnector; artifacts: KbProbeArtifacts }> {
  const { id, kind, updatedAt } = connector;
  const lastProbedAt = new Date().toISOString();
  // Yields null and stores nothing when the connector was changed or removed since it was handed
  // in.
  const keep = (found: { lastError: string | null; discoveredTools?: KbConnectorTool[] }) =>
    connectorStore.updateProbeMetadata(id, { lastProbedAt, ...found }, { expectedUpdatedAt: updatedAt });
  let found: Partial<KbProbeArtifacts> & { probeSummary: string; discoveredTools?: KbConnectorTool[] };
  try {
    if (kind === 'local-data') found = await probeLocalData(connector);
    else if (kind === 'http-api') found = await probeHttpApi(connector, await connectorStore.getAuthToken(id));
    else found = await probeTools(connector, await connectorStore.getAuthToken(id));
  } catch (error) {
    // Whether this was stored is not asked: the caller gets the original error either way, while
    // the connector keeps the readable message.
    await keep({ lastError: messageOf(error as Error) });
    throw error;
  }
  // The tools belong to the stored connector, not to the artifacts.
  const { discoveredTools, ...artifacts } = found;
  // The key is left out for kinds that have no tools. An empty list is still stored, and so
  // replaces tools that a server no longer offers.
  const probed = await keep({ lastError: null, ...(discoveredTools && { discoveredTools }) });
  if (!probed) throw new Error('连接器在探查期间已被修改或移除，已取消本次建档');
  // The connector returned has a newer updatedAt than the one passed in. Whoever writes its guide
  // next must go by this one, or the write is refused as outdated.
  return { connector: probed, artifacts: { dirEntries: [], sqliteSchemas: [], ...artifacts } };
}

async function probeLocalData(connector: KbConnectorRecord): Promise<KbProbeArtifacts> {
  const { entries, truncated } = await localReads.exploreConnectorDir(connector, undefined, MAX_PROBED_ENTRIES);
  // Filters before it cuts, so other files do not use up the five places.
  const databases = entries.filter(({ isSqlite }) => isSqlite).slice(0, MAX_INSPECTED_DATABASES);
  const inspect = ({ relPath }: ConnectorDirEntry) =>
    localReads.inspectSqliteDatabase(connector, relPath).catch((error) => {
      // In a folder one may be none, as the Thumbs.db of Windows, or belong to a program that locks it while it runs.
      if (connector.rootType === 'sqlite-file') throw error;
      return [];
    });
  // Keeps the order of the entries, whichever inspection ends first. Databases that failed are
  // empty lists, which vanish in the flattening.
  const sqliteSchemas = (await Promise.all(databases.map(inspect))).flat();
  const probeSummary = formatLocalDataProbeSummary(connector, entries, truncated, sqliteSchemas);
  return { probeSummary, dirEntries: entries, sqliteSchemas };
}

async function probeTools(connector: KbConnectorRecord, authToken: string | null) {
  const discoveredTools = await listExternalKbTools(connector, { authToken });
  return { probeSummary: formatMcpToolsProbeSummary(connector.kind, discoveredTools), discoveredTools };
}

async function probeHttpApi(connector: KbConnectorRecord, authToken: string | null) {
  // Only origin and path go into the summary. A query string may hold a key and is left out.
  const { origin, pathname } = validateExternalKbUrl(connector.endpointUrl);
  let sample: string;
  try {
    const { data } = await queryExternalKbConnector(connector, { query: TRIAL_QUERY, authToken });
    sample = data.slice(0, SAMPLE_CHARS);
  } catch (error) {
    // The service is there, but wants something else than the trial.
    if (!(error instanceof HttpStatusError) || ![400, 422].includes(error.status)) throw error;
    sample = `接口可达（试探返回参数提示：${error.message.slice(0, 120)}）`;
  }
  const lines = [
    `类型：http-api (${connector.method ?? 'GET'} ${origin}${pathname})`,
    `参数：${connector.queryParamName || 'query'}`,
    `探查返回示例：${sample}`,
  ];
  return { probeSummary: lines.join('\n') };
}

function formatLocalDataProbeSummary(
  { rootType }: KbConnectorRecord,
  entries: readonly ConnectorDirEntry[],
  truncated: boolean,
  sqliteSchemas: readonly SqliteInspection[],
): string {
  const lines = [`类型：local-data (${rootType ?? 'directory'})`, `条目数：${entries.length}${truncated ? '+' : ''}`];
  for (const { relPath, tables } of sqliteSchemas) {
    // A database that opened but has no tables still gets its line, unlike one that failed.
    lines.push(`数据库 ${relPath}：${tables.map(tableInBrief).join('；') || '无用户表'}`);
  }
  // Databases are left out even when they were beyond the five or could not be read, so they show
  // up in the number of entries alone.
  const files = entries.filter(({ kind, isSqlite }) => kind === 'file' && !isSqlite).slice(0, 12);
  const samples = files.map(({ relPath, sizeBytes }) => `${relPath}(${formatBytesCompact(sizeBytes)})`);
  if (samples.length > 0) lines.push(`数据/文本文件样本：${samples.join('、')}`);
  return lines.join('\n');
}

/**
 * With ten columns the first eight are named, followed by an ellipsis. A count of 0 is shown, an
 * unknown one is omitted.
 */
function tableInBrief({ name, type, columns, rowCount }: SqliteTable): string {
  const names = columns.slice(0, 8).map((column) => column.name);
  const rows = rowCount === undefined ? '' : `; ~${rowCount}行`;
  return `${name}[${type}](${names.join(',')}${columns.length > names.length ? ',…' : ''}${rows})`;
}

function formatMcpToolsProbeSummary(kind: KbConnectorKind, tools: readonly KbConnectorTool[]): string {
  const listed = tools.slice(0, 15).map(({ name, description }) => {
    const about = description?.slice(0, 80);
    return `- ${name}${about ? `：${about}` : ''}`;
  });
  if (listed.length === 0) listed.push('（未发现可用只读工具）');
  // Counts all tools, though no more than 15 are listed: with 20 it says 20 above 15 lines.
  return [`类型：${kind}`, `可用只读工具（${tools.length}）：`, ...listed].join('\n');
}

/**
 * 1023 gives 1023B, 1536 gives 1.5KB and 1048576 gives 1.0MB.
 */
function formatBytesCompact(bytes: number): string {
  if (bytes < 1024) return `${bytes}B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)}KB` : `${(bytes / 1024 ** 2).toFixed(1)}MB`;
}
