import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { ScriptedHost } from '../../host/scripted';
import { temporaryFolder } from '../../tests/temporary-folder';
import { AppSettingsStore } from '../settings';
import { ApiConnectionManager } from './connections';
import { ProviderManager } from './providers';
import { SecretVault } from './vault';

let settings: AppSettingsStore;
let vault: SecretVault;
let connections: ApiConnectionManager;
let providers: ProviderManager;

beforeEach(async () => {
  const folder = temporaryFolder();
  settings = new AppSettingsStore(join(folder, 'settings.json'));
  vault = new SecretVault({ vaultPath: join(folder, 'secrets.vault'), secretStore: new ScriptedHost().secrets });
  await vault.unlock({ toChange: true });
  connections = new ApiConnectionManager(vault, settings);
  providers = new ProviderManager(vault, settings, connections);
});

const mine = {
  id: 'mine',
  name: '我的',
  protocol: 'openai',
  baseUrl: 'https://a.example/v1',
  defaultModel: 'm',
} as const;
const MOVED = '修改接口地址或协议后，请重新填写 API 密钥（或先清除旧密钥）。';

test('the profiles of earlier versions become connections, once', async () => {
  settings.update({ providerConfigs: { gemini: { model: 'gemini-x' } }, activeProviderId: 'kimi' });
  settings.setChannelTarget('expansion', { kind: 'builtin-engine', providerId: 'kimi', modelId: 'k2' });
  vault.set('provider:kimi:apiKey', ' sk-kimi-123456 ');
  expect(await connections.listConnections()).toEqual([
    {
      id: 'kimi',
      name: 'Kimi / 月之暗面',
      protocol: 'openai',
      baseUrl: 'https://api.moonshot.cn/v1',
      enabledModels: ['moonshot-v1-32k'],
      defaultModel: 'moonshot-v1-32k',
      apiKeyOptional: false,
      hasApiKey: true,
      maskedApiKey: 'sk-k***3456',
    },
    expect.objectContaining({
      id: 'gemini',
      protocol: 'gemini',
      enabledModels: ['gemini-x'],
      defaultModel: 'gemini-x',
    }),
  ]);
  expect(vault.get('api-conn:kimi:apiKey')).toBe('sk-kimi-123456');
  expect(settings.load().expansionTarget).toMatchObject({ connectionId: 'kimi', providerId: 'kimi', modelId: 'k2' });
  vault.set('provider:zhipu:apiKey', 'later');
  expect(await connections.listConnections()).toHaveLength(2);
});

test('a migration that failed leaves no old key behind, which a new address would get', async () => {
  vault.set('provider:kimi:apiKey', 'old');
  vi.spyOn(settings, 'update').mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  await expect(connections.listConnections()).rejects.toThrow('disk full');
  const moved = { baseUrl: 'https://b.example/v1', apiKey: 'new' };
  await providers.saveProfile({ providerId: 'kimi', ...moved });
  expect(await connections.resolveConnection({ connectionId: 'kimi' })).toMatchObject(moved);
});

test('a new user has no connections, and resolving says so', async () => {
  expect(await connections.listConnections()).toEqual([]);
  expect(settings.load().apiConnections).toEqual([]);
  expect(await connections.resolveConnection({})).toMatchObject({ id: 'deepseek', name: 'API 接口', hasApiKey: false });
});

test('saves what a person may have typed, and nothing invalid', async () => {
  const [saved] = await connections.saveConnection({
    name: ` ${'长'.repeat(70)} `,
    protocol: 'other' as 'openai',
    baseUrl: ' https://a.example/v1 ',
    enabledModels: ['a', ' a ', '', 'b'],
    defaultModel: 'c',
    apiKey: ' key ',
  });
  expect(saved).toMatchObject({
    id: expect.stringMatching(/^[\da-f-]{36}$/),
    name: '长'.repeat(64),
    protocol: 'openai',
    baseUrl: 'https://a.example/v1',
    enabledModels: ['c', 'a', 'b'],
    hasApiKey: true,
    maskedApiKey: '***',
  });
  await expect(connections.saveConnection({ ...mine, name: ' ' })).rejects.toThrow('请填写 API 接口名称。');
  await expect(connections.saveConnection({ ...mine, baseUrl: 'http://a.example' })).rejects.toThrow('接口地址无效');
  await expect(connections.saveConnection({ ...mine, id: '-x' })).rejects.toThrow('API 接口标识格式无效。');
  expect(await connections.listConnections()).toHaveLength(1);
});

test('a key stays with the endpoint that it was saved for', async () => {
  await connections.saveConnection({ ...mine, apiKey: 'old' });
  await connections.saveConnection({ ...mine, baseUrl: 'https://a.example/v1/chat/completions/' });
  const moved = { ...mine, baseUrl: 'https://b.example/v1' };
  await expect(connections.saveConnection(moved)).rejects.toThrow(MOVED);
  await expect(connections.saveConnection({ ...mine, protocol: 'anthropic' })).rejects.toThrow(MOVED);

  vi.spyOn(vault, 'update').mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  await expect(connections.saveConnection({ ...moved, apiKey: 'new', applyTo: 'both' })).rejects.toThrow('disk full');
  expect(await connections.resolveConnection({ connectionId: 'mine' })).toMatchObject({
    baseUrl: expect.stringContaining('a.example'),
    apiKey: 'old',
  });
  expect(settings.load().assistantTarget).not.toMatchObject({ connectionId: 'mine' });

  await connections.saveConnection({ ...moved, clearApiKey: true });
  expect(await connections.resolveConnection({ connectionId: 'mine' })).toMatchObject({
    baseUrl: moved.baseUrl,
    apiKey: '',
  });
});

test('resolves the requested connection and model, or else the assistant’s', async () => {
  await connections.saveConnection(mine);
  await connections.saveConnection({ ...mine, id: 'ollama', protocol: 'ollama', applyTo: 'assistant' });
  expect(await connections.resolveConnection({ connectionId: 'mine', modelId: ' x ' })).toMatchObject({
    id: 'mine',
    model: 'x',
    providerId: 'openai',
  });
  expect(await connections.resolveConnection({})).toMatchObject({
    id: 'ollama',
    model: 'm',
    apiKeyOptional: true,
    providerId: 'ollama',
  });
  expect(await connections.resolveConnection({ connectionId: 'gone' })).toMatchObject({
    id: 'gone',
    name: 'API 接口',
    model: '',
  });
  settings.update({ assistantTarget: { kind: 'builtin-engine', connectionId: 'gone', modelId: 'm' } });
  expect(await connections.resolveConnection({})).toMatchObject({ id: 'mine' });
});

test('a connection that is saved while it is resolved gives its old address no new key', async () => {
  await connections.saveConnection({ ...mine, apiKey: 'old' });
  const [{ baseUrl, apiKey }] = await Promise.all([
    connections.resolveConnection({ connectionId: 'mine' }),
    connections.saveConnection({ ...mine, baseUrl: 'https://b.example/v1', apiKey: 'new' }),
  ]);
  expect([baseUrl, apiKey]).toEqual([mine.baseUrl, 'old']);
});

test('a connection without a model is asked for no other service’s, and its slots get the first that it gets', async () => {
  await connections.saveConnection({ ...mine, defaultModel: '', applyTo: 'both' });
  expect(settings.load().assistantTarget.modelId).toBe('');
  await connections.saveConnection(mine);
  expect(settings.load()).toMatchObject({ assistantTarget: { modelId: 'm' }, expansionTarget: { modelId: 'm' } });
});

test('a slot whose model was taken off its connection gets the default, a model typed for the slot stays', async () => {
  const target = { kind: 'builtin-engine', connectionId: 'mine' } as const;
  await connections.saveConnection({ ...mine, defaultModel: 'mistyped', applyTo: 'assistant' });
  settings.setChannelTarget('expansion', { ...target, modelId: 'typed' });
  await connections.saveConnection(mine);
  expect(settings.load()).toMatchObject({
    assistantTarget: { ...target, modelId: 'm' },
    expansionTarget: { ...target, modelId: 'typed' },
  });
});

test('a slot that comes back to a connection does not get a model that was taken off it meanwhile', async () => {
  await connections.saveConnection({ ...mine, defaultModel: 'retired', applyTo: 'both' });
  const tool = { kind: 'external-cli', cliInstanceId: 'codex', modelId: '' } as const;
  settings.setChannelTarget('assistant', tool);
  settings.setChannelTarget('expansion', tool);
  await connections.saveConnection(mine);
  const remembered = { 'builtin-engine:mine': 'm' };
  expect(settings.load()).toMatchObject({ assistantModelByChannel: remembered, expansionModelByChannel: remembered });
});

test('slots of a deleted connection move to the first one left, or to none', async () => {
  await connections.saveConnection(mine);
  await connections.saveConnection({ ...mine, id: 'kimi', apiKey: 'key', applyTo: 'both' });
  settings.update({ providerConfigs: { kimi: { model: 'k2' } } });
  vault.set('provider:kimi:apiKey', 'key');
  expect(await connections.deleteConnection('kimi')).toHaveLength(1);
  const toMine = { kind: 'builtin-engine', connectionId: 'mine', modelId: 'm' };
  expect(settings.load()).toMatchObject({ assistantTarget: toMine, expansionTarget: toMine, providerConfigs: {} });
  expect(vault.listKeys()).toEqual([]);

  expect(await connections.deleteConnection('mine')).toEqual([]);
  const toNone = { kind: 'builtin-engine', modelId: '' };
  expect(settings.load()).toMatchObject({ assistantTarget: toNone, expansionTarget: toNone });
});

test('a key that could not be deleted, or has lost its connection, goes to no other address', async () => {
  await connections.saveConnection({ ...mine, apiKey: 'key' });
  vi.spyOn(vault, 'update').mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  await expect(connections.deleteConnection('mine')).rejects.toThrow('disk full');
  expect(await connections.resolveConnection({ connectionId: 'mine' })).toMatchObject({
    baseUrl: mine.baseUrl,
    apiKey: 'key',
  });

  settings.update({ apiConnections: [] });
  const elsewhere = { ...mine, baseUrl: 'https://b.example/v1' };
  await expect(connections.saveConnection(elsewhere)).rejects.toThrow(MOVED);
  vault.set('api-conn:zhipu:apiKey', 'key');
  await expect(providers.saveProfile({ providerId: 'zhipu', baseUrl: mine.baseUrl })).rejects.toThrow(MOVED);
  expect(await connections.saveConnection({ ...elsewhere, apiKey: 'new' })).toMatchObject([{ hasApiKey: true }]);
});

test('a connection that is saved while another is deleted stays', async () => {
  await connections.saveConnection(mine);
  await Promise.all([
    connections.deleteConnection('mine'),
    connections.saveConnection({ ...mine, id: 'new', apiKey: 'key' }),
  ]);
  expect(await connections.listConnections()).toMatchObject([{ id: 'new', hasApiKey: true }]);
});

const profile = async (id: string) => (await providers.listProfiles()).find((candidate) => candidate.id === id);

test('a saved profile keeps only what differs from the preset', async () => {
  const values = {
    providerId: 'deepseek',
    baseUrl: 'https://proxy.example/v1',
    model: 'x',
    apiKey: 'sk-12345678901',
  } as const;
  await providers.saveProfile({ ...values, setActive: true });
  expect(await profile('deepseek')).toMatchObject({ baseUrl: values.baseUrl, model: 'x', maskedApiKey: 'sk-1***8901' });
  const target = { kind: 'builtin-engine', providerId: 'deepseek', modelId: 'x' };
  expect(settings.load()).toMatchObject({
    activeProviderId: 'deepseek',
    assistantTarget: target,
    expansionTarget: target,
  });
  expect(await connections.resolveConnection({})).toMatchObject({ baseUrl: values.baseUrl, apiKey: values.apiKey });
  await providers.saveProfile({ providerId: 'deepseek', baseUrl: ' ', model: 'deepseek-chat', clearApiKey: true });
  expect(settings.load().providerConfigs).toEqual({});
  expect(await profile('deepseek')).toMatchObject({ baseUrl: 'https://api.deepseek.com/v1', hasApiKey: false });
});

test('a profile’s key goes to no other host, and to no other provider', async () => {
  await providers.saveProfile({ providerId: 'deepseek', apiKey: 'K' });
  await expect(providers.saveProfile({ providerId: 'deepseek', baseUrl: 'https://other.example/v1' })).rejects.toThrow(
    MOVED,
  );
  await expect(
    providers.saveProfile({ providerId: 'deepseek', baseUrl: 'http://other.example', apiKey: 'L' }),
  ).rejects.toThrow('接口地址无效');
  await expect(providers.saveProfile({ providerId: 'mistral' as 'kimi', apiKey: 'M' })).rejects.toThrow('mistral');
  vi.spyOn(settings, 'update').mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  await expect(providers.saveProfile({ providerId: 'deepseek', apiKey: 'N' })).rejects.toThrow('disk full');
  expect(vault.get('provider:deepseek:apiKey')).toBe('K');
  expect(await profile('deepseek')).toMatchObject({ baseUrl: 'https://api.deepseek.com/v1' });
});

test('a saved profile changes the connection with its id, but moves it only with a new key', async () => {
  const proxy = 'https://proxy.example/v1';
  await connections.saveConnection({ ...mine, id: 'deepseek', baseUrl: proxy, apiKey: 'proxy key' });
  await providers.saveProfile({ providerId: 'deepseek', model: 'x' });
  expect(await connections.resolveConnection({ connectionId: 'deepseek' })).toMatchObject({
    baseUrl: proxy,
    apiKey: 'proxy key',
    model: 'x',
  });
  expect(settings.load().apiConnections?.[0]?.enabledModels).toEqual(['x', 'm']);
  await expect(providers.saveProfile({ providerId: 'deepseek', baseUrl: '' })).rejects.toThrow(MOVED);
  // A new key is for the address of the profile, so the proxy must not get it.
  await providers.saveProfile({ providerId: 'deepseek', apiKey: 'new' });
  expect(await connections.resolveConnection({ connectionId: 'deepseek' })).toMatchObject({
    baseUrl: 'https://api.deepseek.com/v1',
    apiKey: 'new',
  });

  await providers.saveProfile({ providerId: 'ollama' });
  expect(settings.load().apiConnections?.[1]).toMatchObject({ id: 'ollama', protocol: 'ollama', apiKeyOptional: true });
});
