import { describe, expect, test } from 'vitest';
import type { CliInstance } from '#shared/records/agents';
import type { ListedApiConnection } from '#shared/records/models';
import type { AppSettings, ChannelTarget } from '#shared/records/settings';
import { CUSTOM_MODEL_SENTINEL, channelChoice, UNCONFIGURED_CHANNEL_VALUE } from './channel-choice';
import { getChannelSafetyBadge } from './channel-safety';

const connection = (id: string, ...enabledModels: string[]) =>
  ({ id, name: id.toUpperCase(), enabledModels, defaultModel: enabledModels[0] ?? '' }) as ListedApiConnection;
const cli = (id: string, models: string[], fields: Partial<CliInstance> = {}) =>
  ({
    id,
    name: id,
    available: true,
    probe: { status: 'ready', models: models.map((model) => ({ id: model, name: model })) },
    ...fields,
  }) as CliInstance;

const choose = (
  expansionTarget: ChannelTarget | undefined,
  apiConnections: ListedApiConnection[] = [],
  clis: CliInstance[] = [],
  expansionModelByChannel = {},
) =>
  channelChoice('expansion', {
    settings: { expansionTarget, expansionModelByChannel } as AppSettings,
    apiConnections,
    clis,
  });
const labels = (options: readonly { label: string }[]) => options.map(({ label }) => label);

describe('a connection', () => {
  test('is missing', () => {
    const choice = choose(undefined);
    expect(choice).toMatchObject({ channel: UNCONFIGURED_CHANNEL_VALUE, isUnconfigured: true, effort: 'default' });
    expect(labels(choice.channels[0]!.options)).toEqual(['未配置 API 接口']);
    expect(labels(choice.models)).toEqual(['请先添加 API 接口']);
    expect(choice.efforts).toEqual(['off', 'low', 'medium', 'high', 'xhigh']);
  });

  test('is not called missing before the list was read', () => {
    const { channels, models } = choose({ kind: 'builtin-engine', connectionId: 'a', modelId: 'm' });
    expect(labels([...channels[0]!.options, ...models])).toEqual(['暂未读到 API 接口', 'm']);
  });

  test('that is gone can be replaced', () => {
    const choice = choose({ kind: 'builtin-engine', providerId: 'kimi', modelId: 'k' }, [connection('a', 'm')]);
    expect(labels(choice.channels[0]!.options)).toEqual(['未选择渠道']);
    // The model dropdown says what is missing.
    expect(choice.models[0]!.value).toBe(choice.model);
    expect(choice.withChannel(UNCONFIGURED_CHANNEL_VALUE)).toBeNull();
    expect(choice.withChannel('api:a')).toEqual({ kind: 'builtin-engine', connectionId: 'a', modelId: 'm' });
  });

  test('gets back the model last used with it, without the effort', () => {
    const target = { kind: 'external-cli', cliInstanceId: 'codex', modelId: 'x', reasoningEffort: 'high' } as const;
    const remembered = { 'builtin-engine:a': 'm2' };
    expect(choose(target, [connection('a', 'm1', 'm2')], [], remembered).withChannel('api:a')).toEqual({
      kind: 'builtin-engine',
      connectionId: 'a',
      modelId: 'm2',
    });
  });

  test('has models whose names end like an effort', () => {
    const target = { kind: 'builtin-engine', connectionId: 'a', modelId: 'qwen-max' } as const;
    const choice = choose(target, [connection('a', 'qwen-max', 'qwen-plus')]);
    expect(labels(choice.models)).toEqual(['qwen-max', 'qwen-plus', '手动输入模型…']);
    expect(choice).toMatchObject({ model: 'qwen-max', effort: 'default' });
    expect(choice.withEffort('high')).toMatchObject({ modelId: 'qwen-max', reasoningEffort: 'high' });
  });

  test('without models keeps a chosen effort', () => {
    const choice = choose({ kind: 'builtin-engine', connectionId: 'a', modelId: '' }, [connection('a')]);
    expect(labels(choice.models)).toEqual(['请先添加模型', '手动输入模型…']);
    expect(choice.withEffort('low')).toMatchObject({ modelId: '', reasoningEffort: 'low' });
  });

  test.each([
    ['claude-sonnet-4', 'max', 'max'],
    ['deepseek-chat', 'max', undefined],
    ['vendor/o1', 'high', 'high'],
  ] as const)('keeps the effort only when the new model has it: %s', (model, reasoningEffort, kept) => {
    const target = { kind: 'builtin-engine', connectionId: 'a', modelId: 'gpt-5.1', reasoningEffort } as const;
    const next = choose(target, [connection('a', 'gpt-5.1')]).withModel(` ${model} `);
    expect([next?.modelId, next?.reasoningEffort]).toEqual([model, kept]);
  });
});

describe('a tool', () => {
  const codex = cli('codex', ['gpt-5-high', 'gpt-5-low', 'tiny']);

  test('stored with the model of one effort shows model and effort, and is stored so after a choice', () => {
    const choice = choose({ kind: 'external-cli', cliInstanceId: 'codex', modelId: 'gpt-5-high' }, [], [codex]);
    expect(choice).toMatchObject({ channel: 'cli:codex', model: 'gpt-5', effort: 'high', efforts: ['low', 'high'] });
    expect(labels(choice.models)).toEqual(['默认 (CLI 当前模型)', 'gpt-5', 'tiny', '手动输入模型…']);
    expect(choice.withEffort('low')).toEqual({
      kind: 'external-cli',
      cliInstanceId: 'codex',
      modelId: 'gpt-5',
      reasoningEffort: 'low',
    });
    expect(choice.models.at(-1)!.value).toBe(CUSTOM_MODEL_SENTINEL);
  });

  test('that works with a connection has the models of that one', () => {
    const opencode = cli('opencode-system', ['qwen-max', 'qwen-plus']);
    const choice = choose({ kind: 'external-cli', cliInstanceId: 'opencode-system', modelId: '' }, [], [opencode]);
    expect(labels(choice.models)).toEqual(['默认 (CLI 当前模型)', 'qwen-max', 'qwen-plus', '手动输入模型…']);
  });

  test('names its own default model, whose efforts can be chosen', () => {
    const probe = { ...codex.probe, defaultModelId: 'gpt-5-low' };
    const target = { kind: 'external-cli', cliInstanceId: 'codex', modelId: '__cli_default__' } as const;
    const choice = choose(target, [], [{ ...codex, probe }]);
    expect(choice.models[0]!.label).toBe('默认 (gpt-5)');
    expect(choice.efforts).toEqual(['low', 'high']);
  });

  test('that is not there is listed only while it is in use', () => {
    const gone = cli('agy', [], { available: false });
    const login = cli('gemini', []);
    login.probe.status = 'auth_required';
    const used = choose({ kind: 'external-cli', cliInstanceId: 'agy', modelId: '' }, [], [gone, login]);
    expect(used.channels).toEqual([
      {
        label: '本机工具',
        options: [
          { value: 'cli:agy', label: 'agy', disabled: true },
          { value: 'cli:gemini', label: 'gemini（需登录）', disabled: false },
        ],
      },
    ]);
    expect(labels(choose(undefined, [], [gone]).channels)).toEqual(['']);
  });
});

const external = (cliInstanceId: string): ChannelTarget => ({ kind: 'external-cli', cliInstanceId, modelId: '' });
test.each([
  [external('codex'), undefined, '已为该工具启用正文只读保护'],
  [external('mine'), 'headless-cli', '当前使用自定义命令行工具'],
  [external('gemini'), 'acp-stdio', '已开启正文保护'],
  [{ kind: 'builtin-engine', modelId: '' } as const, undefined, '内置创作引擎'],
  [undefined, undefined, '内置创作引擎'],
] as const)('what the writer is told of the safety, case %#', (target, protocol, detail) => {
  expect(getChannelSafetyBadge(target, protocol).detail).toContain(detail);
});
