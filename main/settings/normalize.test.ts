import { describe, expect, test } from 'vitest';
import { createDefaultSettings, normalizeAppSettingsObject } from './normalize';

const read = (stored: object) => normalizeAppSettingsObject({ ...stored }, { fromDisk: true });
const connection = { id: 'own', name: '自建', protocol: 'openai', baseUrl: 'https://example.com/v1' };

test('writes again what it has read, key for key', () => {
  const settings = read({
    settingsSchemaVersion: 2,
    autoSaveEnabled: false,
    primaryVaultPath: ' /书库 ',
    providerConfigs: { kimi: { model: 'k2' }, nobody: { model: 'x' }, zhipu: {} },
    apiConnections: [connection],
    expansionPrefs: { prefix: ' 写 ' },
    kbBookScopeMigrated: true,
  });
  expect(settings).toMatchObject({
    autoSaveEnabled: false,
    primaryVaultPath: '/书库',
    providerConfigs: { kimi: { model: 'k2' } },
    expansionPrefs: { syntax: 'double', prefix: '写', quickMode: true },
    assistantModelByChannel: { 'builtin-engine:kimi': 'k2', 'builtin-engine:deepseek': 'deepseek-chat' },
  });
  const written = normalizeAppSettingsObject({ ...settings }, { fromDisk: false });
  expect(JSON.stringify(written)).toBe(JSON.stringify(settings));
});

test.each([
  { theme: 'Dark', recentWorkspaces: 'none', providerConfigs: [], assistantTarget: { kind: 'other' } },
  { activeHarnessId: 'opencode-bundled', activeProviderId: 'constructor', standaloneBookPaths: [' ', 3, '\0'] },
  { settingsSchemaVersion: 1.9, autoSaveEnabled: false, webSearchEnabled: 'no', customUpdateBaseUrl: 'http://a.b' },
])('falls back field by field: %j', (stored) => expect(read(stored)).toEqual(createDefaultSettings()));

test('keeps the ten latest distinct workspaces', () => {
  const at = (path: string) => ({ path, name: path, mode: 'vault', lastOpenedAt: '' });
  const stored = [
    at(' /0 '),
    at('/0'),
    { ...at('/x'), mode: 'folder' },
    ...Array.from({ length: 12 }, (_, i) => at(`/${i}`)),
  ];
  const paths = read({ recentWorkspaces: stored }).recentWorkspaces.map(({ path }) => path);
  expect(paths).toEqual(['/0', '/1', '/2', '/3', '/4', '/5', '/6', '/7', '/8', '/9']);
});

describe('channel targets', () => {
  const connections = [{ ...connection, defaultModel: 'm1' }];
  const builtin = { kind: 'builtin-engine' };
  test.each([
    [
      'a connection brings its model',
      { apiConnections: connections },
      { ...builtin, connectionId: 'own' },
      { modelId: 'm1' },
    ],
    [
      'an unknown connection brings neither model nor provider',
      { apiConnections: connections },
      { ...builtin, connectionId: 'gone' },
      { ...builtin, connectionId: 'gone', modelId: '' },
    ],
    [
      'a connection named as a provider is that provider',
      {},
      { ...builtin, connectionId: 'kimi' },
      { providerId: 'kimi', modelId: 'moonshot-v1-32k' },
    ],
    ['no connection left', { apiConnections: [] }, { ...builtin, modelId: ' ' }, { ...builtin, modelId: '' }],
    [
      'no connections yet',
      { activeProviderId: 'kimi', providerConfigs: { kimi: { model: 'k2' } } },
      { ...builtin, modelId: '' },
      { providerId: 'kimi', modelId: 'k2' },
    ],
    [
      'a tool without details',
      {},
      { kind: 'external-cli', reasoningEffort: 'default', options: { ' fast ': true, note: ' ' } },
      { kind: 'external-cli', cliInstanceId: 'agy', modelId: '__cli_default__', options: { fast: true } },
    ],
    [
      'settings from before there were targets',
      { activeHarnessId: 'codex' },
      undefined,
      { kind: 'external-cli', cliInstanceId: 'codex', modelId: '__cli_default__' },
    ],
  ])('%s', (_, stored, assistantTarget, expected) => {
    const target = read({ ...stored, assistantTarget }).assistantTarget;
    expect(target).toMatchObject(expected);
    if ('kind' in expected) expect(Object.keys(target)).toEqual(Object.keys(expected));
  });
});

describe('custom CLIs', () => {
  const cli = { id: ' My-Tool ', name: '工具', command: 'tool' };
  const clean = (...customClis: object[]) => read({ customClis }).customClis;

  test('keeps what can be started, the first of each id', () => {
    const others = [
      { ...cli, id: 'codex' },
      { ...cli, id: 'b', command: 'a\nb' },
      { ...cli, id: 'my-tool', name: '后来' },
    ];
    expect(clean(cli, ...others)).toEqual([
      { id: 'my-tool', name: '工具', command: 'tool', protocol: 'acp-stdio', args: [], customModels: [] },
    ]);
  });

  test('cleans arguments, variables and models', () => {
    const args = Array.from({ length: 45 }, (_, i) => (i === 2 ? ' ' : `${i}`));
    const envVars = { path: '/tmp', Ld_Preload: 'x', node_options: '-r x', ' TOKEN ': ' t ', 'A=B': 'x', N: 3 };
    const [kept] = clean({ ...cli, args, envVars, customModels: ['a', ' a ', 'b'], defaultModel: 'c' });
    expect(kept?.args).toHaveLength(39);
    expect(kept).toMatchObject({ envVars: { TOKEN: ' t ' }, customModels: ['c', 'a', 'b'] });
  });
});

test('makes connections whole', () => {
  const apiConnections = [
    { ...connection, enabledModels: ['a'], defaultModel: 'b', apiKeyOptional: false },
    { ...connection, id: 'local', protocol: 'ollama', enabledModels: ['q', 'q'] },
    { ...connection, name: '同名' },
    { ...connection, id: 'no address', baseUrl: ' ' },
  ];
  expect(read({ apiConnections }).apiConnections).toEqual([
    { ...connection, enabledModels: ['b', 'a'], defaultModel: 'b' },
    { ...connection, id: 'local', protocol: 'ollama', enabledModels: ['q'], defaultModel: 'q', apiKeyOptional: true },
  ]);
});

test('keeps four whole quick actions or none', () => {
  const action = (id: number) => ({ id: `${id}`, label: '改写', prompt: '改写它' });
  const kept = (selectionQuickActions: object[]) =>
    read({ expansionPrefs: { selectionQuickActions } }).expansionPrefs?.selectionQuickActions?.length;
  expect(kept([1, 2, 3, 4, 5, 6].map(action))).toBe(4);
  expect(kept([1, 2, 3].map(action))).toBeUndefined();
  expect(kept([action(1), { ...action(2), prompt: ' ' }, action(3), action(4), action(5)])).toBeUndefined();
});
