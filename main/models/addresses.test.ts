import { expect, test } from 'vitest';
import { isSameEndpoint, isValidEndpointBaseUrl, normalizeEngineBaseUrl } from './addresses';

test.each([
  ['https://api.example.com/v1', true],
  ['  https://api.example.com  ', true],
  ['http://192.168.1.20:8080', true],
  ['http://10.1.2.3', true],
  ['http://172.31.0.1/v1', true],
  ['http://127.0.0.1:11434', true],
  ['http://LocalHost:1234', true],
  ['http://[::1]:1234', true],
  ['http://nas.local', true],
  ['http://10.0.0.1.evil.com', false],
  ['http://172.32.0.1', false],
  ['http://8.8.8.8', false],
  ['http://local', false],
  ['ftp://127.0.0.1', false],
  ['https://api.example.com/?key=1', false],
  ['https://api.example.com/#a', false],
  ['https://me:secret@api.example.com', false],
  ['api.example.com', false],
  ['', false],
  [`https://example.com/${'a'.repeat(2029)}`, false],
])('%s may be an endpoint: %s', (address, isValid) => expect(isValidEndpointBaseUrl(address)).toBe(isValid));

const GOOGLE = 'https://generativelanguage.googleapis.com';

test.each([
  ['https://a.example/v1/chat/completions/', 'openai', 'https://a.example/v1'],
  ['https://a.example/', 'gemini', 'https://a.example/v1'],
  ['https://a.example/api/paas/v4', 'openai', 'https://a.example/api/paas/v4'],
  ['https://a.example/api/v3/responses', 'openai', 'https://a.example/api/v3'],
  [GOOGLE, 'gemini', `${GOOGLE}/v1beta/openai`],
  [`${GOOGLE}/v1beta/models`, 'gemini', `${GOOGLE}/v1beta/openai`],
  [`${GOOGLE}/v1beta/openai/`, 'gemini', `${GOOGLE}/v1beta/openai`],
  ['https:\\\\a.example\\v1', 'openai', 'https:\\\\a.example\\v1'],
  ['https://a.example/v1/messages', 'anthropic', 'https://a.example'],
  ['https://a.example/proxy/messages', 'anthropic', 'https://a.example/proxy'],
  ['https://a.example/v1/', 'anthropic', 'https://a.example'],
] as const)('%s for %s is %s', (address, protocol, normalized) => {
  expect(normalizeEngineBaseUrl(address, protocol)).toBe(normalized);
});

test('two forms of one address are one endpoint, two protocols are not', () => {
  const saved = { protocol: 'openai', baseUrl: 'https://a.example/v1' } as const;
  expect(isSameEndpoint(saved, { ...saved, baseUrl: 'https://a.example/v1/chat/completions' })).toBe(true);
  expect(isSameEndpoint(saved, { ...saved, protocol: 'anthropic' })).toBe(false);
  expect(isSameEndpoint(saved, { ...saved, baseUrl: 'https://b.example/v1' })).toBe(false);
  expect(isSameEndpoint({ ...saved, baseUrl: 'nothing' }, { ...saved, baseUrl: 'nothing' })).toBe(false);
});
