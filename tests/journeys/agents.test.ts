import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { installAgent, type Scenario } from '../agents/install';
import { Program } from './harness';

const tools = mkdtempSync(join(tmpdir(), 'quilvane-tools-'));
let program: Program;
afterEach(async () => {
  await program.stop();
  rmSync(tools, { recursive: true, force: true });
});

const answers = (value: object): Scenario => ({ '--version': [{ print: '1.0' }], run: [{ line: value }] });
const content = { type: 'text', text: '大雨倾盆。' };
const acp: Scenario = { 'session/prompt': [{ update: { sessionUpdate: 'agent_message_chunk', content } }] };

/** The preset tools by the names of their programs, and one of the writer's own. */
const SCENARIOS: Record<string, [id: string, scenario: Scenario]> = {
  agy: ['agy', acp],
  codex: ['codex', answers({ type: 'agent_message', text: content.text })],
  claude: ['claude', answers({ type: 'result', result: content.text })],
  gemini: ['gemini', acp],
  opencode: ['opencode-system', acp],
  codebuddy: ['codebuddy', acp],
  qodercli: ['qoder', acp],
  writer: ['mine', answers({ delta: content.text })],
};

test('every agent tool is found, probed and writes a passage, and leaves nothing behind', async () => {
  const installed = Object.entries(SCENARIOS).map(([name, [, scenario]]) => installAgent(tools, name, scenario));
  const env = { PATH: `${tools}:${process.env.PATH}`, OPENAI_API_KEY: 'a', CLAUDE_CODE_OAUTH_TOKEN: 'b' };
  program = Program.start({ env, vault: { '长夜/正文/第1章.md': '夜深了。((写雨))' } });
  const ids = Object.values(SCENARIOS).map(([id]) => id);
  const outcomes = await (await program.mainPage()).evaluate(async (ids) => {
    const { settings, expansion } = novelApi!;
    const mine = { id: 'mine', name: 'Mine', command: 'writer', args: [], customModels: [] };
    const saved = await settings.saveCustomCli({ ...mine, protocol: 'headless-cli' });
    const outcomes: unknown[] = [saved.ok && saved.data.clis.map(({ id }) => id)];
    for (const id of ids) {
      const probed = await settings.probeCli(id);
      const target = { kind: 'external-cli', cliInstanceId: id, modelId: '__cli_default__' } as const;
      await settings.setChannelTarget({ slot: 'expansion', target });
      const request = { requestId: id, chapterText: '夜深了。((写雨))', from: 4, to: 10 };
      const written = await expansion.generate(request);
      outcomes.push([id, probed.ok && probed.data.status, written.ok ? written.data.text : written.error]);
    }
    return outcomes;
  }, ids);
  expect(outcomes).toEqual([
    ['agy', 'codex', 'claude', 'gemini', 'opencode-system', 'codebuddy', 'qoder', 'mine'],
    ...ids.map((id) => [id, 'ready', content.text]),
  ]);
  for (const tool of installed) await tool.hasEnded();
  expect(readdirSync(join(program.userData, 'expansion-scratch'))).toEqual([]);
});
