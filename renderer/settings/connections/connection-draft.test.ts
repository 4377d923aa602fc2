import { expect, test } from 'vitest';
import type { ListedApiConnection } from '#shared/records/models';
import {
  draftOf,
  isEndpointChanged,
  offeredModels,
  savePayload,
  withFetchedModels,
  withModel,
  withProtocol,
  withTypedModel,
} from './connection-draft';

const stored = {
  id: 'c1',
  name: '甲',
  protocol: 'openai',
  baseUrl: 'https://a.example/v1',
  enabledModels: ['m1', 'm2'],
  defaultModel: 'm1',
  hasApiKey: true,
} as ListedApiConnection;

test('a local service has a known address, unless one was typed', () => {
  expect(withProtocol(draftOf(), 'ollama').baseUrl).toBe('http://127.0.0.1:11434/v1');
  expect(withProtocol(draftOf(stored), 'ollama').baseUrl).toBe(stored.baseUrl);
});

test('there is a default as long as a model is on', () => {
  const second = withModel(draftOf(stored), 'm1', false);
  expect(second.defaultModel).toBe('m2');
  const none = withModel(second, 'm2', false);
  expect(none.defaultModel).toBe('');
  expect(withModel(none, 'm3', true)).toMatchObject({ enabledModels: ['m3'], defaultModel: 'm3' });
  expect(withTypedModel(none, ' x ')).toMatchObject({ enabledModels: ['x'], defaultModel: 'x' });
});

test('a fetched list turns on its first model that writes, and only when none is on', () => {
  expect(withFetchedModels(draftOf(), ['a', 'b'])).toMatchObject({ enabledModels: ['a'], defaultModel: 'a' });
  for (const models of [
    ['BAAI/bge-m3', 'black-forest-labs/FLUX.1-dev', 'Qwen/Qwen3-8B'],
    ['babbage-002', 'chatgpt-image-latest', 'gpt-5'],
    ['models/aqa', 'models/gemini-2.5-flash'],
    ['text-embedding-nomic', 'nousresearch/hermes-4-70b'],
  ]) {
    expect(withFetchedModels(draftOf(), models).enabledModels).toEqual(models.slice(-1));
  }
  expect(withFetchedModels(draftOf(), ['bge-m3']).defaultModel).toBe('bge-m3');
  const fetched = withFetchedModels(withModel(draftOf(stored), 'm1', false), ['a', 'b']);
  expect(offeredModels(fetched)).toEqual(['m2', 'a', 'b']);
  expect(offeredModels(fetched, ' B')).toEqual(['b']);
});

test('the default model is saved first, and an empty field keeps the key', () => {
  const draft = { ...draftOf(stored), name: ' 乙 ', defaultModel: 'm2', apiKey: ' ' };
  expect(savePayload(draft, 'c1')).toEqual({
    id: 'c1',
    name: '乙',
    protocol: 'openai',
    baseUrl: stored.baseUrl,
    enabledModels: ['m2', 'm1'],
    defaultModel: 'm2',
    apiKeyOptional: false,
  });
});

test.each(['\uFEFFBearer sk-1 ', 'Authorization: Bearer "sk- 1"'])(
  'the key %j and an address are taken as they are copied from examples or typed in Chinese',
  (apiKey) => {
    const draft = { ...draftOf(), baseUrl: ' https：//a.example/v1\u200B', apiKey };
    expect(savePayload(draft)).toMatchObject({ baseUrl: 'https://a.example/v1', apiKey: 'sk-1' });
  },
);

test.each([
  [' https://a.example/v1// ', false],
  ['https://a.example', false],
  ['https://a.example/v1/chat/completions', false],
  ['https://b.example/v1', true],
  ['https://a.example:81/v1', true],
])('%s needs a new key: %s', (baseUrl, isChanged) => {
  expect(isEndpointChanged({ ...draftOf(stored), baseUrl }, stored)).toBe(isChanged);
});
