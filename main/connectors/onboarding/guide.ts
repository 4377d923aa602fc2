/*
 * Builds a usage guide in Markdown from a connector record and the findings of a probe. The header
 * is the same for each connector, and the part below it depends on the connector's kind: databases
 * and files for local data, tools for MCP, request details for an HTTP interface. Each part tries
 * to end in a call that a model can copy, with real ids and names filled in. The finished text
 * goes through clampGuideChars, which guides written by a model share.
 */
import { shorten } from '#shared/text/cut';
import { sanitizeKbPromptField } from '#shared/text/prompt-field';
import type { ConnectorDirEntry } from '../local/files';
import type { SqliteInspection, SqliteTable } from '../local/sqlite';
import type { KbConnectorRecord } from '../records';

/** A guide that is made from what a probe has found, without a model. */

const MAX_KB_PROFILE_CHARS = 1200;

export interface KbProbeArtifacts {
  probeSummary: string;
  /** Of a local folder. */
  dirEntries: ConnectorDirEntry[];
  sqliteSchemas: SqliteInspection[];
}

/**
 * Line endings are unified and the ends trimmed before the cut, so neither uses up any of the 1200
 * characters.
 */
export const clampGuideChars = (text: string) => shorten(text.replace(/\r\n?/g, '\n').trim(), MAX_KB_PROFILE_CHARS);

export const shownName = ({ name }: KbConnectorRecord) => sanitizeKbPromptField(name, 60);

export function buildDeterministicProfile(
  connector: KbConnectorRecord,
  artifacts: KbProbeArtifacts,
  fallbackReason?: string,
): string {
  const { id, kind } = connector;
  // These are functions so that only the part for the connector's own kind is built.
  const byKind = {
    'local-data': () => localDataLines(connector, artifacts),
    'mcp-stdio': () => toolLines(connector),
    'mcp-http': () => toolLines(connector),
    'http-api': () => [
      '## HTTP 检索接口',
      `- 请求方式：\`${connector.method ?? 'GET'}\` | 参数键：\`${connector.queryParamName || 'query'}\``,
      `- 调用范式：\`kb_external_query(connectorId="${id}", query="检索关键词")\``,
    ],
  };
  const lines = [
    `# 《知识库调用指南》· ${shownName(connector)}`,
    `> 生成方式：确定性结构探查自动生成${fallbackReason ? `（${fallbackReason}）` : ''}`,
    `- connectorId: \`${id}\` | 类型: \`${kind}\``,
    ...byKind[kind](),
  ];
  return clampGuideChars(lines.join('\n'));
}

function localDataLines({ id, rootType }: KbConnectorRecord, { dirEntries, sqliteSchemas }: KbProbeArtifacts) {
  const lines = [`- 挂载形态: \`${rootType ?? 'directory'}\``];
  if (sqliteSchemas.length > 0) lines.push('## SQLite 结构与直查范式');
  // Three databases with six tables each are shown, to leave room for the example calls within the
  // length limit.
  for (const { relPath, tables } of sqliteSchemas.slice(0, 3)) {
    lines.push(`- 库 \`${relPath}\`（共 ${tables.length} 张表/视图）：`);
    for (const { name, type, rowCount, columns } of tables.slice(0, 6)) {
      // A view has no count, and neither has a table that couldn't be counted. A count of 0 is
      // still shown.
      const rows = rowCount === undefined ? '' : ` (${rowCount}行)`;
      const shown = columns.map((column) => (column.type ? `${column.name}:${column.type}` : column.name)).join(', ');
      lines.push(`  · \`${name}\` [${type}]${rows}：${shown}`);
    }
    // This looks through the whole list, so the suggested table may be one that the six lines
    // above leave out.
    const suggested = suggestedQuery(tables);
    if (!suggested) continue;
    const { title, sql } = suggested;
    lines.push(`  · ${title}：\`kb_sqlite_query(connectorId="${id}", relPath="${relPath}", sql="${sql}")\``);
  }
  const files = dirEntries.filter(({ kind, isSqlite }) => kind === 'file' && !isSqlite);
  // A folder with nothing but databases and subfolders gets no section on text files.
  if (files.length === 0) return lines;
  const folders = dirEntries.filter(({ kind }) => kind === 'dir');
  const paths = (entries: ConnectorDirEntry[]) => entries.slice(0, 8).map(({ relPath }) => relPath);
  lines.push('## 文本与数据文件');
  if (folders.length > 0) lines.push(`- 主要子目录：${paths(folders).join('、')}`);
  const find = `\`kb_grep_files(connectorId="${id}", query="关键词")\``;
  const read = `\`kb_read_file_slice(connectorId="${id}", relPath="...")\``;
  lines.push(`- 文件样本：${paths(files).join('、')}`, `- 调用范式：先 ${find} 定位，再用 ${read} 分段精读。`);
  return lines;
}

function suggestedQuery(tables: readonly SqliteTable[]): { title: string; sql: string } | null {
  const indexed = tables.find(({ type }) => type === 'fts5')?.name;
  if (indexed) {
    // The query is placed inside `sql="..."`, so its own quotes are escaped. For an index `notes`
    // the guide reads `FROM \"notes\" WHERE \"notes\" MATCH`; FTS5 searches all columns when the
    // table's name stands before MATCH.
    const sql = `SELECT * FROM \\"${indexed}\\" WHERE \\"${indexed}\\" MATCH '关键词' LIMIT 10`;
    // To most such indexes a whole Chinese sentence is one word.
    return { title: '推荐 FTS5 查询（查不到中文时改用 LIKE）', sql };
  }
  // Without an index, a real table is preferred to a view; the first entry is taken when there are
  // only views.
  const table = tables.find(({ type }) => type === 'table') ?? tables[0];
  if (!table) return null;
  // SQLite allows columns without a type, so the name is tested too: `VARCHAR(80)` matches by its
  // type, an untyped `title` by its name.
  const isText = ({ name, type }: SqliteTable['columns'][number]) =>
    /text|char|title|name|content|body|summary/i.test(type) || /title|name|content|body|summary/i.test(name);
  const column = (table.columns.find(isText) ?? table.columns[0])?.name ?? '*';
  const sql = `SELECT * FROM \\"${table.name}\\" WHERE \\"${column}\\" LIKE '%关键词%' LIMIT 10`;
  return { title: '推荐查询', sql };
}

function toolLines({ id, discoveredTools = [] }: KbConnectorRecord): string[] {
  const title = '## 可用只读 MCP 工具';
  const [first] = discoveredTools;
  if (!first) return [title, '- 未发现可用的只读检索工具，请确认外部 MCP 服务工具清单。'];
  const tools = discoveredTools.slice(0, 8).map(({ name, description }) => {
    const about = sanitizeKbPromptField(description, 80);
    return `- \`${name}\`${about && `：${about}`}`;
  });
  // The search word is given both as `query` and inside `arguments`. The first tool serves as the
  // example.
  const call = `kb_external_query(connectorId="${id}", toolName="${first.name}", query="检索词", arguments={"query":"检索词"})`;
  return [title, ...tools, `- 调用范式：\`${call}\``];
}
