/*
 * Sends requests through a scripted host and checks both the answers of the handlers and what ends
 * up in the stored settings. Each test gets a new ground with its own temporary folder, on which
 * the agents are started before any request. The `configChanged` mock is shared by the tests, so
 * its calls are cleared each time.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ScriptedWindow } from '../../host/scripted';
import { scriptedGround } from '../../tests/scripted-ground';
import { temporaryFolder } from '../../tests/temporary-folder';
import { startAgents } from '.';

let ground: ReturnType<typeof scriptedGround>;
const configChanged = vi.fn();
beforeEach(() => {
  ground = scriptedGround(temporaryFolder(), () => null);
  configChanged.mockReset();
  startAgents({ ...ground, configChanged });
});

const ask = (operation: string, sent?: unknown, window: ScriptedWindow = ground.main) =>
  ground.host.request(window, `settings:${operation}`, sent);

test('choosing an engine moves the assistant and keeps "auto" as the choice', async () => {
  await ask('setActiveHarness', 'codex');
  expect(ground.settings.load()).toMatchObject({
    activeHarnessId: 'codex',
    assistantTarget: { cliInstanceId: 'codex' },
  });
  expect(await ask('setActiveHarness', 'auto')).toMatchObject({ ok: true, data: { selectedHarness: 'auto' } });
  // The target is `codex` at this point and names no provider, so the provider comes from
  // `activeProviderId`.
  expect(ground.settings.load().assistantTarget).toMatchObject({ kind: 'builtin-engine', providerId: 'deepseek' });
  expect(configChanged).toHaveBeenCalledTimes(2);
});

test('only the main window gets the variables of the writer’s own tools, which may hold keys', async () => {
  const own = { id: 'own', name: '自己', command: 'own', protocol: 'acp-stdio', args: [], customModels: [] };
  await ask('saveCustomCli', { ...own, envVars: { KEY: '机密' } });
  expect(JSON.stringify(await ask('listClis'))).toContain('机密');
  // The lookahead refuses the secret anywhere in the answer, and the name must be there, so an
  // empty list would not pass.
  expect(JSON.stringify(await ask('listClis', false, ground.host.openWindow()))).toMatch(/^(?!.*机密).*"自己"/);
});
