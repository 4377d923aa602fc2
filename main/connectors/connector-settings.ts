import { existsSync, statSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import type { KbConnectorKind, KbConnectorSettings } from '#shared/records/connectors';
import { trimmedText, withoutUndefined } from '#shared/values';
import { attempt } from '../attempt';
import { realPath } from '../files';
import { nameOf, resolveLocalDataRoot } from '../sources';
import { validateExternalKbUrl } from './endpoint';
import type { KbConnectorRecord } from './records';

const MAX_FIELD_CHARS = 64;

type StoredSettings = KbConnectorSettings & Pick<KbConnectorRecord, 'rootType' | 'dirIdentity'>;

/** Checks what a kind of connector needs. What the input leaves out is taken from the existing connector. */
export function buildValidatedConnectorFields(
  kind: KbConnectorKind,
  input: KbConnectorSettings,
  existing: KbConnectorSettings = {},
): StoredSettings {
  const given = { ...existing, ...withoutUndefined(input) };
  if (kind === 'local-data') {
    const { realPath, rootType, dirIdentity } = resolveLocalDataRoot(given.rootPath);
    return { rootPath: realPath, rootType, ...(dirIdentity && { dirIdentity }) };
  }
  if (kind === 'mcp-stdio') {
    const command = trimmedText(given.command);
    if (!command || command.includes('\0')) throw new Error('请填写 MCP stdio 启动命令');
    const args = Array.isArray(given.args) ? given.args.map(String) : [];
    if (args.some((arg) => arg.includes('\0'))) throw new Error('MCP stdio 参数不能包含空字节');
    return withoutUndefined({ command, args, cwd: workingFolder(given.cwd) });
  }
  const endpoint = {
    endpointUrl: validateExternalKbUrl(given.endpointUrl).href,
    authHeaderName: validateAuthHeaderName(given.authHeaderName),
  };
  if (kind === 'mcp-http') return withoutUndefined(endpoint);
  const queryParamName = trimmedText(given.queryParamName) ?? 'query';
  if (queryParamName.includes('\0') || queryParamName.length > MAX_FIELD_CHARS) throw new Error('查询参数名无效');
  const bodyTemplateJson = trimmedText(given.bodyTemplateJson);
  if (bodyTemplateJson?.includes('\0')) throw new Error('请求体模板不能包含空字节');
  const method = given.method === 'POST' ? 'POST' : 'GET';
  return withoutUndefined({ ...endpoint, method, queryParamName, bodyTemplateJson });
}

function workingFolder(cwd: unknown): string | undefined {
  const typed = trimmedText(cwd);
  if (!typed) return undefined;
  if (typed.includes('\0')) throw new Error('工作目录路径无效');
  const path = resolve(typed);
  if (!existsSync(path) || !statSync(path).isDirectory()) throw new Error(`MCP stdio 工作目录不存在: ${path}`);
  return realPath(path);
}

function validateAuthHeaderName(value: unknown): string | undefined {
  const name = trimmedText(value);
  if (name && (/[\r\n\0:]/.test(name) || name.length > MAX_FIELD_CHARS)) throw new Error('鉴权请求头名称不合法');
  return name;
}

/** Returns the token without blanks around it; undefined when none was given. Headers cannot hold other characters. */
export function validateAuthToken(value: unknown): string | undefined {
  const token = trimmedText(value);
  if (token && !/^[\x20-\x7e\xa0-\xff]+$/.test(token)) throw new Error('Token 格式无效');
  return token;
}

/** What a connector is called until the writer names it. */
export function deriveDefaultConnectorName(kind: KbConnectorKind, settings: KbConnectorSettings): string {
  if (kind === 'local-data') return nameOf(basename(settings.rootPath ?? '')) ?? '本地知识库';
  if (kind === 'mcp-stdio') {
    const parts = [settings.command ?? '', ...(settings.args ?? [])].map((part) => basename(part));
    // The name of a launcher would be that of all servers that it starts, and nobody could tell them apart.
    const launcher = parts.findIndex((part) => /^(npx|uvx|bunx)(\.\w+)?$/i.test(part));
    const server = launcher >= 0 && parts.slice(launcher + 1).find((part) => !part.startsWith('-'));
    return nameOf(server || parts[0]) ?? 'MCP 知识库';
  }
  return nameOf(attempt(() => new URL(settings.endpointUrl ?? '').host)) ?? '外部服务知识库';
}
