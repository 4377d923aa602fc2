/*
 * Runs the registry against small shell scripts in a temporary home, so that the search, the
 * versions and the logins come from real files. Each test begins with an empty home and a settings
 * store inside it. `install` adds programs there, and `registry` makes a new `CliRegistry` with a
 * made-up environment over that store. What is remembered between calls therefore belongs to one
 * registry, and several tests change files behind its back to see when it looks again.
 */
import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { CustomCliConfig } from '#shared/records/settings';
import { temporaryFolder } from '../../tests/temporary-folder';
import { AppSettingsStore } from '../settings';
import { HarnessRegistry } from './harnesses';
import { CliRegistry } from './registry';

let home: string;
let settingsStore: AppSettingsStore;

beforeEach(() => {
  home = temporaryFolder();
  settingsStore = new AppSettingsStore(join(home, 'settings.json'));
});

/** Puts a program into the folder of the search path. Its version is the only thing that it can tell. */
const install = (name: string, folder = 'bin') => {
  const path = join(home, folder, name);
  mkdirSync(join(home, folder), { recursive: true });
  writeFileSync(path, '#!/bin/sh\necho "2.1 beta"\n');
  chmodSync(path, 0o755);
  return path;
};
/**
 * Entries of `more` come last and can replace the home or the search path.
 */
const env = (more = {}) => ({ HOME: home, PATH: `${home}/bin:/usr/bin:/bin`, ...more });
const registry = (more = {}) => new CliRegistry({ settingsStore, env: env(more), platform: 'linux' });
const CUSTOM: CustomCliConfig = {
  id: 'mine',
  name: 'Mine',
  command: 'writer',
  protocol: 'headless-cli',
  args: [],
  customModels: ['small', 'large'],
};

test('lists the known tools first, found or not', () => {
  settingsStore.saveCustomCli(CUSTOM);
  const codex = install('codex');
  // The spaces around the path are part of the test: the message below shows it without them.
  const instances = registry({ QUILVANE_AGY_BIN: ` ${home}/gone ` }).listInstances();
  expect(instances.map(({ id, commandPath }) => [id, commandPath])).toEqual([
    ['agy', null],
    ['codex', codex],
    ...['claude', 'gemini', 'opencode-system', 'codebuddy', 'qoder', 'mine'].map((id) => [id, null]),
  ]);
  expect(instances[0]?.probe).toEqual({
    cliId: 'agy',
    status: 'not_installed',
    available: false,
    models: [],
    commandPath: null,
    message: `环境变量 QUILVANE_AGY_BIN 指定的路径无效或不可执行：${home}/gone`,
  });
  // The program is found, but the new home holds no login for it.
  expect(instances[1]?.probe).toMatchObject({
    status: 'auth_required',
    authHint: '请在终端运行 codex login 完成登录后重试',
  });
  // The empty object only demands a second model. Without a configured default the first of the
  // two is taken.
  expect(instances.at(-1)).toMatchObject({
    description: '自定义本机工具（Mine）',
    customConfig: CUSTOM,
    probe: { message: '未检测到 writer', defaultModelId: 'small', models: [{ id: 'small', source: 'custom' }, {}] },
  });
});

test('an override names the program alone, and other names are tried in their order', () => {
  const clis = registry();
  const path = () => clis.getInstance(' qoder ', true)?.commandPath;
  // `install` runs before `path()`, as arguments are evaluated in order, so the search already
  // finds the program.
  expect(install('qoder')).toBe(path());
  const second = install('qoderclicn');
  expect(path()).toBe(second);
  const first = install('qodercli');
  // Without `true` the earlier find is kept, although `qodercli` comes first in the order. The
  // next line forces a new search and gets it.
  expect(clis.getInstance('qoder')?.commandPath).toBe(second);
  expect(path()).toBe(first);
  // `qodercli` is still in the search path here, yet the program named by the variable wins.
  const overridden = registry({ QUILVANE_QODER_BIN: install('other', 'elsewhere') });
  expect(overridden.getInstance('qoder')?.commandPath).toBe(join(home, 'elsewhere/other'));
  const [harnesses, broken] = [{}, { QUILVANE_QODER_BIN: '/nowhere' }].map(
    (more) => new HarnessRegistry(home, env(more)),
  );
  expect(harnesses?.getActiveConfig('qoder').resolvedHarness).toBe('qoder');
  // An override that leads nowhere is not replaced by the programs in `bin`, so the built-in
  // engine takes over.
  expect(broken?.getActiveConfig('qoder').resolvedHarness).toBe('builtin-engine');
  expect(broken?.getActiveConfig('auto').resolvedHarness).toBe('builtin-engine');
  expect(clis.getInstance(' ')).toBeNull();
});

test('a tool that has moved is found at its new place', () => {
  const clis = registry();
  const first = install('claude');
  expect(clis.getInstance('claude')?.commandPath).toBe(first);
  rmSync(first);
  // This folder is not in `PATH`, so it has to be searched in addition. No refresh is forced: the
  // lost file alone must lead to a new search.
  const second = install('claude', '.local/bin');
  expect(clis.getInstance('claude')?.commandPath).toBe(second);
});

test('what a probe found is listed until the program moves or its settings change', async () => {
  const clis = registry();
  const path = install('writer');
  // The id is stored in another spelling than the one it is asked by, `mine`.
  clis.saveCustomCli({ ...CUSTOM, id: ' MINE ' });
  expect(clis.getInstance('mine')?.probe.version).toBeUndefined();
  expect(await clis.probeInstance('mine')).toMatchObject({ status: 'ready', version: '2.1 beta', commandPath: path });
  expect(clis.getInstance('mine')?.probe).toMatchObject({ version: '2.1 beta', message: '已就绪 · 2 个模型' });
  rmSync(path);
  install('writer', '.local/bin');
  // The result belonged to the program in `bin`, so its version must not be shown for the one
  // found now.
  expect(clis.getInstance('mine', true)?.probe.version).toBeUndefined();
  install('writer');
  // Back at the old path, the earlier result counts again without a new probe.
  expect(clis.getInstance('mine', true)?.probe.version).toBe('2.1 beta');
  clis.saveCustomCli({ ...CUSTOM, id: ' MINE ', defaultModel: 'large' });
  // Saving has dropped the probe: the message is no longer the one that a probe gives, though the
  // path is the same.
  expect(clis.getInstance('mine')?.probe).toMatchObject({ defaultModelId: 'large', message: '可用 · 2 个模型' });
  expect(clis.deleteCustomCli('mine').some(({ id }) => id === 'mine')).toBe(false);
  // An unknown id gives a result with an error and does not reject.
  expect(await clis.probeInstance('mine')).toMatchObject({ status: 'error', message: '未知 CLI 实例: mine' });
});

test('lists quickly, however much Claude Code remembers', () => {
  install('claude');
  const remembered = join(home, '.claude.json');
  // Twenty million characters make each reading of the file costly enough to show up in the time.
  writeFileSync(remembered, JSON.stringify({ projects: 'x'.repeat(20_000_000), oauthAccount: {} }));
  const clis = registry();
  const status = () => clis.getInstance('claude')?.probe.status;
  // Reads the file once before the clock starts, so that only the repeated listings are measured.
  expect(status()).toBe('ready');
  const start = process.cpuUsage();
  for (let time = 0; time < 1000; time += 1) clis.listInstances();
  // CPU time in microseconds, which other programs on the computer disturb less than elapsed time.
  // Divided by 1000 it is milliseconds: 1500 for 1000 listings allows 1.5 for each.
  const { user, system } = process.cpuUsage(start);
  // It takes a twentieth of that, and would take a minute if the file were read each time.
  expect((user + system) / 1000).toBeLessThan(1500);
  // The remembered status must not outlive a change of the file.
  writeFileSync(remembered, '{}');
  expect(status()).toBe('auth_required');
  writeFileSync(remembered, 'no JSON');
  mkdirSync(join(home, '.claude'));
  // The presence of this file is enough, even when it is empty and the other one cannot be parsed.
  writeFileSync(join(home, '.claude/.credentials.json'), '');
  expect(status()).toBe('ready');
});

test('asks a tool once for its version', async () => {
  install('opencode');
  const clis = registry();
  const [opencode, codex] = [clis.getInstance('opencode-system')!, clis.getInstance('codex')!];
  expect(await clis.versionOf(opencode)).toBe('2.1 beta');
  // With the program gone, the second answer can only come from what was remembered. `codex` was
  // never installed and has no version.
  rmSync(join(home, 'bin/opencode'));
  expect([await clis.versionOf(opencode), await clis.versionOf(codex)]).toEqual(['2.1 beta', undefined]);
});

test('OpenCode has the models of the connection that it will be given', () => {
  const connection = { protocol: 'openai', baseUrl: 'https://example.org', defaultModel: 'large' } as const;
  const apiConnections = [{ ...connection, id: 'one', name: 'One', enabledModels: ['small', 'large'] }];
  settingsStore.update({ apiConnections });
  const opencode = registry().getInstance('opencode-system');
  // The tool is not installed here, so the models come from the stored connection. Its default
  // wins over the first in the list.
  expect(opencode?.probe).toMatchObject({ models: [{ id: 'small' }, { id: 'large' }], defaultModelId: 'large' });
});
