/*
 * Lets the registry write a configuration below a temporary folder, and reads back what it hands
 * out: the file on disk and the variables that carry the same content. OpenCode itself is not
 * started, so the tests fix what it is told and not how it behaves. They cover the rules for a
 * chat, a setting that depends on the version, the address of the model service, and the narrower
 * set-up for a single passage.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { HarnessRegistry } from './harnesses';

const CONNECTION = {
  providerId: 'deepseek',
  protocol: 'openai',
  baseUrl: 'https://api.example/v1',
  model: 'chat',
  hasApiKey: true,
  apiKey: 'the key',
} as const;

test('OpenCode gets a home of its own in which it may only read skills and use the tools of the book', () => {
  const userData = temporaryFolder();
  const { configPath, configDir, envVars } = new HarnessRegistry(userData).writeIsolatedOpencodeConfig({
    ...CONNECTION,
    mcpUrl: 'http://127.0.0.1:1/mcp',
    mcpToken: 'the token',
    readOnlySkillsDir: '/session/.agents/skills/',
  });
  expect(configDir).toBe(join(userData, 'opencode-sandbox/chat/config'));
  const text = readFileSync(configPath, 'utf8');
  const config = JSON.parse(text);
  // The last rule that fits holds.
  expect(Object.entries(config.permission)[0]).toEqual(['*', 'deny']);
  expect(Object.entries(config.permission.read)).toEqual([
    ['*', 'deny'],
    ['/session/.agents/skills/**', 'allow'],
    ['session/.agents/skills/**', 'allow'],
  ]);
  expect(config).toMatchObject({
    model: 'quilvane_deepseek/chat',
    provider: { quilvane_deepseek: { options: { apiKey: '{env:QUILVANE_PROVIDER_KEY}' } } },
    mcp: { quilvane: { headers: { Authorization: 'Bearer {env:QUILVANE_MCP_TOKEN}' } } },
  });
  expect(envVars).toMatchObject({
    HOME: join(configDir, '../home'),
    OPENCODE_CONFIG: configPath,
    QUILVANE_PROVIDER_KEY: 'the key',
    QUILVANE_MCP_TOKEN: 'the token',
  });
  expect(JSON.parse(envVars.OPENCODE_CONFIG_CONTENT ?? '')).toEqual(config);
  expect(text).not.toMatch(/the key|the token/);
  // Writing the file leaves no temporary file beside it.
  expect(readdirSync(configDir)).toEqual(['opencode.json']);
});

// The parts of a version are compared as numbers: as plain text, "1.3.0" would come after
// "1.14.25". A missing version counts as "0".
test.each([
  [undefined, false],
  ['1.3.0', false],
  ['1.14.21', false],
  ['1.14.25', true],
  ['1.19.5', true],
  ['2.0.0', true],
])('OpenCode %s is told to hand on long chapters: %s', (version, isTold) => {
  // The address of the book's server is needed here, as the setting is written only together with
  // that server.
  const asked = { ...CONNECTION, mcpUrl: 'http://127.0.0.1:1/mcp', version };
  const { envVars } = new HarnessRegistry(temporaryFolder()).writeIsolatedOpencodeConfig(asked);
  expect('tool_output' in JSON.parse(envVars.OPENCODE_CONFIG_CONTENT ?? '')).toBe(isTold);
});

test.each([
  ['http://127.0.0.1:1234', 'ollama', 'http://127.0.0.1:1234/v1'],
  ['https://a.example/v1/chat/completions', 'openai', 'https://a.example/v1'],
  ['https://a.example', 'anthropic', 'https://a.example/v1'],
] as const)('%s for %s is asked where the assistant asks it', (baseUrl, protocol, baseURL) => {
  const asked = { ...CONNECTION, baseUrl, protocol };
  const { envVars } = new HarnessRegistry(temporaryFolder()).writeIsolatedOpencodeConfig(asked);
  const { provider } = JSON.parse(envVars.OPENCODE_CONFIG_CONTENT ?? '');
  expect(provider.quilvane_deepseek.options).toMatchObject({ baseURL });
});

test('for a single passage OpenCode gets no tools at all, and no key when there is none', () => {
  const root = join(temporaryFolder(), 'sandbox');
  // The override replaces the folder of the application as the root, so nothing is created in
  // "/nowhere".
  const { configPath, envVars } = new HarnessRegistry('/nowhere').writeIsolatedOpencodeConfig({
    ...CONNECTION,
    providerId: undefined,
    protocol: 'gemini',
    hasApiKey: false,
    mcpUrl: 'http://127.0.0.1:1/mcp',
    mode: 'expansion',
    sandboxRootOverride: root,
  });
  expect(configPath).toBe(join(root, 'config/opencode.json'));
  const config = JSON.parse(readFileSync(configPath, 'utf8'));
  expect([config.permission, config.mcp]).toEqual([{ '*': 'deny' }, undefined]);
  expect(config.provider.quilvane_openai).toMatchObject({ npm: '@ai-sdk/openai-compatible' });
  // CONNECTION still brings a key along. That hasApiKey is false keeps it out of the options and
  // out of the variables.
  expect(config.provider.quilvane_openai.options).toEqual({ baseURL: CONNECTION.baseUrl });
  expect([envVars.QUILVANE_PROVIDER_KEY, envVars.QUILVANE_MCP_TOKEN]).toEqual([undefined, undefined]);
});
