import type { KbConnectorInput, KbConnectorKind, KbConnectorStatus } from '#shared/records/connectors';
import { splitCommandArgs, typedPath } from '../arg-tokens';

/** What is typed into the form for a folder or a database on this computer. */
export interface LocalDraft {
  name: string;
  rootPath: string;
  enabledByDefault: boolean;
}

export const NO_LOCAL_DATA: LocalDraft = { name: '', rootPath: '', enabledByDefault: false };

export const localInput = ({ enabledByDefault, ...fields }: LocalDraft): KbConnectorInput => ({
  kind: 'local-data',
  rootPath: typedPath(fields.rootPath),
  ...filled({ name: fields.name }),
  enabledByDefault,
});

/** What is typed into the form for a server. All kinds share it, so that another choice loses nothing. */
export interface ServiceDraft {
  kind: Exclude<KbConnectorKind, 'local-data'>;
  name: string;
  endpointUrl: string;
  authHeaderName: string;
  authToken: string;
  command: string;
  args: string;
  cwd: string;
  method: 'GET' | 'POST';
  queryParamName: string;
  bodyTemplateJson: string;
  enabledByDefault: boolean;
}

const OWN_FIELDS = {
  name: '',
  endpointUrl: '',
  authToken: '',
  command: '',
  args: '',
  cwd: '',
  enabledByDefault: false,
};

export const NO_SERVICE: ServiceDraft = {
  ...OWN_FIELDS,
  kind: 'mcp-http',
  authHeaderName: 'Authorization',
  method: 'POST',
  queryParamName: 'query',
  bodyTemplateJson: '{"query": "{{query}}"}',
};

/** For the next server: it may be asked like this one, but nothing of its own is left. */
export const nextService = (draft: ServiceDraft): ServiceDraft => ({ ...draft, ...OWN_FIELDS });

/** READMEs print a program and its arguments in one line. A path without quotes may hold blanks, and stays whole. */
const COMMAND_LINE = /^(["'][^"']+["']|[\w.-]+)([\s,]|$)/;

export function serviceInput(draft: ServiceDraft): KbConnectorInput {
  const { kind, name, method, enabledByDefault } = draft;
  const common = { kind, ...filled({ name }), enabledByDefault };
  if (kind === 'mcp-stdio') {
    const command = draft.command.trim();
    const [program = '', ...inLine] = COMMAND_LINE.test(command) ? splitCommandArgs(command) : [command];
    const args = [...inLine, ...splitCommandArgs(draft.args)];
    return { ...common, command: program, args, ...filled({ cwd: typedPath(draft.cwd) }) };
  }
  const { authHeaderName, authToken, queryParamName, bodyTemplateJson } = draft;
  const server = { ...common, endpointUrl: draft.endpointUrl.trim(), ...filled({ authHeaderName, authToken }) };
  if (kind === 'mcp-http') return server;
  return {
    ...server,
    method,
    queryParamName: queryParamName.trim() || 'query',
    ...(method === 'POST' && filled({ bodyTemplateJson })),
  };
}

/** The fields in which something was typed. */
const filled = <Field extends string>(fields: Record<Field, string>) =>
  Object.fromEntries(
    Object.entries<string>(fields).flatMap(([field, text]) => (text.trim() ? [[field, text.trim()]] : [])),
  ) as Partial<Record<Field, string>>;

export const kindLabel = ({ kind, rootType }: KbConnectorStatus): string =>
  kind === 'local-data'
    ? rootType === 'sqlite-file'
      ? 'SQLite'
      : '本地目录'
    : ({ 'mcp-stdio': 'MCP stdio', 'mcp-http': 'MCP HTTP', 'http-api': 'HTTP 接口' }[kind] ?? kind);

/** Where the connector leads; empty when that is not known. */
export function connectorSummaryTarget({ kind, rootPath, command, args, endpointUrl }: KbConnectorStatus): string {
  if (kind === 'local-data') return rootPath ?? '';
  if (kind === 'mcp-stdio') return [command, ...(args ?? [])].join(' ');
  return endpointUrl ?? '';
}
