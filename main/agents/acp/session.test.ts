/*
 * Checks how a chosen effort is matched to the values an agent lists, and what each tool is
 * started with. The first test is a table of effort, listed values and expected value. The second
 * compares launch arguments, environment and login hints, and briefly sets a variable in the
 * environment of the test process itself.
 */
import { expect, test } from 'vitest';
import type { ReasoningEffort } from '#shared/reasoning-efforts';
import { instanceOf } from '../../../tests/agents/turn';
import { buildAcpLaunchSpec, resolveAcpAuthHint } from './launch';
import { resolveAcpEffortConfigValue } from './session';

// Case is ignored, but the agent's own spelling comes back. For ultra both high and max would do,
// and high wins because it is listed first.
test.each<[ReasoningEffort, string[], string | undefined]>([
  ['high', [], 'high'],
  ['off', [], undefined],
  ['low', ['LOW', 'high'], 'LOW'],
  ['ultra', ['low', 'medium', 'high', 'max'], 'high'],
  ['max', ['low', 'xhigh', 'high'], 'xhigh'],
  ['xhigh', ['high', 'max'], 'high'],
  ['off', ['low', 'Disabled'], 'Disabled'],
  ['off', ['low'], undefined],
  ['medium', ['low', 'high'], undefined],
])('the effort %s is one of %j: %s', (effort, values, value) => {
  expect(resolveAcpEffortConfigValue({ values }, effort)).toBe(value);
});

test('each tool starts with its own arguments, environment and login', () => {
  const custom = { id: 'mine', name: 'Mine', command: 'mine', protocol: 'acp-stdio', customModels: [] } as const;
  const argsOf = (id: string) => buildAcpLaunchSpec(instanceOf(id, '/bin/x')).args;
  expect(argsOf('qoder')).toEqual(['--acp']);
  expect(argsOf('agy')).toEqual(['acp', '--sandbox', '--include-default-customizations=false']);
  const mine = instanceOf('mine', '/bin/mine', { ...custom, customModels: [], args: [], envVars: { MINE: 'yes' } });
  expect(buildAcpLaunchSpec(mine)).toMatchObject({ args: [], env: { MINE: 'yes' } });

  // OpenCode given variables of its own must lose this one, while another tool still inherits it.
  process.env.OPENCODE_CONFIG = "the writer's own";
  try {
    const opencode = instanceOf('opencode-system', '/bin/opencode');
    const { args, env } = buildAcpLaunchSpec(opencode, { OPENCODE_PURE: '1' });
    expect([args, env.OPENCODE_PURE, env.OPENCODE_CONFIG]).toEqual([['acp'], '1', undefined]);
    expect(buildAcpLaunchSpec(mine).env.OPENCODE_CONFIG).toBe("the writer's own");
  } finally {
    delete process.env.OPENCODE_CONFIG;
  }

  // The hint names the program by its file name, without folder or ".exe", though the instance is
  // the same.
  const hint = (path: string) => resolveAcpAuthHint(instanceOf('qoder', path), '');
  expect(hint('C:\\bin\\Qoder.exe')).toMatch(/^请在终端运行 qoder 登录/);
  expect(hint('/usr/bin/qodercli')).toMatch(/^请在终端运行 qodercli 登录/);
  expect(hint('/usr/bin/qoderclicn')).toBe('请在终端运行 qoderclicn 登录或配置 QODERCN_PERSONAL_ACCESS_TOKEN 后重试');
});
