import { expect, test } from 'vitest';
import {
  assertSafeCliModelId,
  mergeModelOptions,
  normalizeCliModels,
  resolveEffectiveCliModelAndEffort,
} from './cli-models';
import { inferSupportedEfforts, normalizeEffortToken } from './reasoning-efforts';
import type { CliModelOption } from './records/agents';
import type { ReasoningEffortLevel } from './records/settings';

const listed = (...ids: string[]): CliModelOption[] => ids.map((id) => ({ id, name: id }));

test('one model for each effort becomes one model with efforts', () => {
  expect(normalizeCliModels('agy', listed('gpt-5-high', 'my-model', 'gpt-5-low', 'GPT-5-low'))).toEqual([
    {
      id: 'gpt-5',
      name: 'gpt-5',
      supportedEfforts: ['low', 'high'],
      variantIdByEffort: { high: 'gpt-5-high', low: 'gpt-5-low' },
    },
    { id: 'my-model', name: 'my-model' },
  ]);
});

test('a model without an effort names the others, and listed efforts hold over guessed ones', () => {
  const raw: CliModelOption[] = [
    { id: 'opus_high', name: 'Opus (HIGH)', description: '', isDefault: true },
    { id: 'Opus', name: 'Opus 4', description: '大', supportedEfforts: ['max', 'default', 'low'] },
    { id: 'claude-sonnet-4', name: '', supportedEfforts: [] },
    { id: ' ', name: 'blank' },
  ];
  expect(normalizeCliModels('claude', raw)).toEqual([
    {
      id: 'Opus',
      name: 'Opus 4',
      description: '大',
      isDefault: true,
      supportedEfforts: ['low', 'high', 'max'],
      variantIdByEffort: { high: 'opus_high' },
    },
    { id: 'claude-sonnet-4', name: 'claude-sonnet-4', supportedEfforts: [] },
  ]);
});

test.each([
  ['Opus（low）', 'Opus', ['low']],
  ['Opus (turbo)', 'Opus (turbo)', undefined],
])('the effort of a name: %s', (name, base, supportedEfforts) => {
  const [model] = normalizeCliModels('x', [{ id: 'a1', name }]);
  expect([model?.name, model?.supportedEfforts]).toEqual([base, supportedEfforts]);
});

test.each<[cli: string, model: string, efforts: string]>([
  ['codex', '', 'low medium high'],
  ['claude', '__cli_default__', ''],
  ['claude', 'anything', 'low medium high'],
  ['x', 'vendor/O3', 'low medium high'],
  ['x', 'foo1', ''],
  ['x', 'deepseek-r1:7b', 'off low medium high'],
  ['gemini', 'gemini-2.5-pro', 'off low medium high'],
  ['x', 'xhigh', ''],
])('a guess for %s %s', (cli, model, efforts) => {
  expect(inferSupportedEfforts(cli, model).join(' ')).toBe(efforts);
});

test('words for efforts', () => {
  expect([' Extra-High', 'none', 'normal', 'default', 'toString'].map(normalizeEffortToken)).toEqual([
    'xhigh',
    'off',
    'medium',
    undefined,
    undefined,
  ]);
});

const variants = listed('gpt-5-low', 'gpt-5-medium', 'gpt-5-high');
test.each<[CliModelOption[], string, ReasoningEffortLevel | undefined, string, string?]>([
  [variants, 'gpt-5', 'high', 'gpt-5-high'],
  [variants, 'gpt-5', undefined, 'gpt-5-medium'],
  [variants, 'gpt-5', 'xhigh', 'gpt-5-medium', 'xhigh'],
  [variants, 'gpt-5-high', 'default', 'gpt-5-high'],
  [variants, 'gpt-5-high', 'low', 'gpt-5-low'],
  [listed('m-ultra', 'm-max'), 'm', undefined, 'm-ultra'],
  [[...variants, ...listed('gpt-5')], 'gpt-5', 'xhigh', 'gpt-5', 'xhigh'],
  [variants, ' ', 'max', '__cli_default__', 'max'],
  [variants, 'typed-by-hand', 'low', 'typed-by-hand', 'low'],
])('what is sent, case %#', (raw, model, effort, effectiveModelId, effectiveEffort) => {
  expect(resolveEffectiveCliModelAndEffort('agy', raw, model, effort)).toEqual(
    effectiveEffort ? { effectiveModelId, effectiveEffort } : { effectiveModelId },
  );
});

test('an id that could be read as something else is refused', () => {
  expect(assertSafeCliModelId(' vendor/m:1 ')).toBe('vendor/m:1');
  expect(assertSafeCliModelId(' ')).toBe('');
  for (const id of ['-rf', 'a b', 'a\u0000b', 'x'.repeat(161)]) {
    expect(() => assertSafeCliModelId(id)).toThrow(`模型名称包含不安全字符或格式无效：${id.slice(0, 64)}`);
  }
});

test('models added by name come last, and once', () => {
  expect(mergeModelOptions(listed('a'), ['a', ' b ', 'b', ''])).toEqual([
    ...listed('a'),
    { id: 'b', name: 'b', source: 'custom' },
  ]);
});
