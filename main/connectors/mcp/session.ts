import type { KbConnectorTool } from '#shared/records/connectors';
import { cutText } from '#shared/text/cut';
import { isPlainObject, trimmedText } from '#shared/values';
import { formatMcpCallResult, redactKnownSecret, wrapKbExternalData } from '../outside-text';
import { isAllowedExternalKbTool } from './read-only-tools';

/**
 * Sends a request of an open session and resolves to the `result` of its answer; undefined without one. The way that
 * messages take, over a program's streams or over HTTP, is the only difference between servers.
 */
export type McpRequest = (method: string, params: object) => Promise<unknown>;

export const INITIALIZE_PARAMS = {
  protocolVersion: '2024-11-05',
  capabilities: {},
  clientInfo: { name: 'lindormel-kb-client', version: '0.4.0' },
};

export const INITIALIZED = { jsonrpc: '2.0', method: 'notifications/initialized' };

export type McpMessage = Record<string, unknown>;

/** Requests and notices of the server have a method. They are never an answer, whatever their id. */
export const isAnswer = (message: unknown): message is McpMessage => isPlainObject(message) && !('method' in message);

const MAX_DESCRIPTION_CHARS = 240;

/** The tools that only read. */
export async function listAllowedTools(request: McpRequest, authToken?: string | null): Promise<KbConnectorTool[]> {
  const tools = await requestTools(request);
  return tools.filter(isAllowedExternalKbTool).map((tool) => {
    const name = redactKnownSecret(tool.name, authToken);
    const description = trimmedText(redactKnownSecret(trimmedText(tool.description), authToken));
    return { name, ...(description && { description: cutText(description, MAX_DESCRIPTION_CHARS) }) };
  });
}

/**
 * Calls a tool and returns its answer, fenced as data. A tool that may write is refused even when the model knows its
 * name.
 */
export async function callTool(
  request: McpRequest,
  { toolName, toolArgs, ...from }: ToolCall & { source: string; service: string; authToken?: string | null },
): Promise<string> {
  const tool = (await requestTools(request)).find((known) => isPlainObject(known) && known.name === toolName);
  if (!tool) throw new Error(`${from.service}中不存在工具: ${toolName}`);
  if (!isAllowedExternalKbTool(tool)) throw new Error(`安全策略已拦截非只读工具调用: ${toolName}`);
  const result = await request('tools/call', { name: toolName, arguments: toolArgs }).catch((error: Error) => {
    throw new Error(explained(error.message, tool));
  });
  if (result === undefined) throw new Error('外部 MCP 工具调用失败');
  const answer = formatMcpCallResult(result);
  const text = isPlainObject(result) && result.isError === true ? explained(answer, tool) : answer;
  return wrapKbExternalData(`${from.source}:${toolName}`, redactKnownSecret(text, from.authToken));
}

/** Adds what the tool takes when it refuses its arguments: a model can only guess them, and many servers don't name them. */
function explained(refusal: string, { inputSchema }: McpMessage): string {
  const { properties, required } = isPlainObject(inputSchema) ? inputSchema : {};
  if (!isPlainObject(properties) || !/invalid|required|missing|argument|param/i.test(refusal)) return refusal;
  const names = Object.keys(properties).map((name) =>
    Array.isArray(required) && required.includes(name) ? `${name}（必填）` : name,
  );
  return refusal + cutText(`\n此工具的参数：${names.join('、') || '无'}`, MAX_DESCRIPTION_CHARS);
}

export interface ToolCall {
  toolName: string;
  toolArgs: Record<string, unknown>;
}

async function requestTools(request: McpRequest): Promise<unknown[]> {
  const result = await request('tools/list', {});
  return isPlainObject(result) && Array.isArray(result.tools) ? result.tools : [];
}
