/*
 * Checks how typed drafts become connector input: which fields are sent, how a command line is
 * split, and what is left for the next server.
 */
import { expect, test } from 'vitest';
import {
  localInput,
  NO_LOCAL_DATA,
  NO_SERVICE,
  nextService,
  type ServiceDraft,
  serviceInput,
} from './connector-drafts';

/**
 * Filled in for all kinds at once, with stray blanks, so each case also shows what is left out.
 */
const typed: ServiceDraft = {
  ...NO_SERVICE,
  name: ' 馆藏 ',
  endpointUrl: ' https://library.example/search ',
  authToken: 'secret',
  command: 'node',
  args: "server.js '--root=旧 稿'",
  queryParamName: ' ',
};
/**
 * Trimmed; the header's name comes from NO_SERVICE.
 */
const server = {
  name: '馆藏',
  enabledByDefault: false,
  endpointUrl: 'https://library.example/search',
  authHeaderName: 'Authorization',
  authToken: 'secret',
};

// The blank queryParamName turns into "query", and GET drops the body template.
test.each<[Partial<ServiceDraft>, object]>([
  [{ kind: 'mcp-http' }, server],
  [
    { kind: 'mcp-stdio' },
    { name: '馆藏', enabledByDefault: false, command: 'node', args: ['server.js', '--root=旧 稿'] },
  ],
  [
    { kind: 'http-api', method: 'GET' },
    { ...server, method: 'GET', queryParamName: 'query' },
  ],
  [
    { kind: 'http-api' },
    { ...server, method: 'POST', queryParamName: 'query', bodyTemplateJson: '{"query": "{{query}}"}' },
  ],
])('a server %j is told only what its kind needs', (choice, input) =>
  expect(serviceInput({ ...typed, ...choice })).toEqual({ kind: choice.kind, ...input }),
);

// In the last row the path has no quotes, so COMMAND_LINE does not match after "C" and the path
// stays whole despite its blank.
test.each<[command: string, args: string, started: string[]]>([
  ['npx -y notes', '/旧 稿', ['npx', '-y', 'notes', '/旧', '稿']],
  ['"npx",', '["-y", "notes", "/旧 稿"],', ['npx', '-y', 'notes', '/旧 稿']],
  ['"C:\\a b\\node.exe" x.js', '"-y",   "D:\\稿"', ['C:\\a b\\node.exe', 'x.js', '-y', 'D:\\稿']],
  ['C:\\a b\\node.exe', '--names="a","b"', ['C:\\a b\\node.exe', '--names=a,b']],
])('the command %j with %j is understood as READMEs print it', (command, args, started) => {
  const input = serviceInput({ ...typed, kind: 'mcp-stdio', command, args });
  expect([input.command, ...input.args!]).toEqual(started);
});

test('a path that was copied on Windows loses its quotes', () => {
  expect(localInput({ ...NO_LOCAL_DATA, rootPath: '"D:\\旧 稿" ' }).rootPath).toBe('D:\\旧 稿');
});

test('the next server does not get the token of the last', () => {
  // The method and the parameter's name survive; name, address, token and command are emptied.
  expect(nextService({ ...typed, method: 'GET' })).toEqual({ ...NO_SERVICE, method: 'GET', queryParamName: ' ' });
});
