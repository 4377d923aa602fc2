/*
 * Sends a question to a connector in the way its kind requires and returns the answer with the
 * connector's id, name and kind. An HTTP API takes the parameters as they are, while an MCP server
 * needs a tool name and arguments. Local data is refused here.
 */
import type { KbConnectorKind, KbConnectorTool } from '#shared/records/connectors';
import { isPlainObject } from '#shared/values';
import { type HttpApiQuery, queryHttpApiConnector } from './http-api';
import type { Access } from './http-exchange';
import { listMcpHttpTools, queryMcpHttpTool } from './mcp/over-http';
import { listMcpStdioTools, queryMcpStdioTool } from './mcp/over-streams';
import type { KbConnectorRecord } from './records';

interface ExternalKbQueryResult {
  connectorId: string;
  connectorName: string;
  kind: KbConnectorKind;
  /**
   * Set only for MCP kinds.
   */
  toolName?: string;
  /** Fenced as data. */
  data: string;
}

/** Asks the server of a connector. Whether the connector may be asked is for the caller to know. */
export async function queryExternalKbConnector(
  connector: KbConnectorRecord,
  params: HttpApiQuery & { toolName?: string },
): Promise<ExternalKbQueryResult> {
  const { id: connectorId, name: connectorName, kind } = connector;
  if (kind === 'local-data') {
    throw new Error('local-data 连接器请使用 kb_explore_dir / kb_sqlite_query 等本地只读原语');
  }
  if (kind === 'http-api') {
    return { connectorId, connectorName, kind, data: await queryHttpApiConnector(connector, params) };
  }
  const toolName = params.toolName?.trim();
  // A name of blanks is empty after trimming and is refused as well.
  if (!toolName) throw new Error('调用外部 MCP 连接器时必须指定 toolName');
  // A plain `arguments` object wins, even an empty one. Otherwise the query "a" becomes `{ query:
  // 'a' }`, and an empty or absent query gives `{}`.
  const toolArgs = isPlainObject(params.arguments) ? params.arguments : params.query ? { query: params.query } : {};
  const ask = kind === 'mcp-stdio' ? queryMcpStdioTool : queryMcpHttpTool;
  const data = await ask(connector, { toolName, toolArgs }, params);
  return { connectorId, connectorName, kind, toolName, data };
}

/** The tools of an MCP server that only read; none for other kinds. */
export async function listExternalKbTools(connector: KbConnectorRecord, access: Access): Promise<KbConnectorTool[]> {
  // A program gets only the signal, so the token in `access` is not handed to it.
  if (connector.kind === 'mcp-stdio') return listMcpStdioTools(connector, access.signal);
  return connector.kind === 'mcp-http' ? listMcpHttpTools(connector, access) : [];
}
