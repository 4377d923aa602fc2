import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { installAgent, type Scenario } from '../agents/install';
import { lastingFolder } from '../temporary-folder';
import { heardFrom } from './accessibility';
import { Program, type ProgramOptions } from './harness';

const tools = lastingFolder();
let program: Program;
const start = (given: ProgramOptions) => {
  const env = { PATH: `${tools}:${process.env.PATH}`, OPENAI_API_KEY: 'a', CLAUDE_CODE_OAUTH_TOKEN: 'b' };
  program = Program.start({ ...given, env });
  return program;
};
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
  start({ vault: { '长夜/正文/第1章.md': '夜深了。((写雨))' } });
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

test('a program that ends while it asks a tool leaves nothing of it behind', async () => {
  const agent = installAgent(tools, 'gemini', { initialize: [{ leaveChild: 'ignore' }, { hang: true }] });
  program = Program.start({ env: { PATH: `${tools}:${process.env.PATH}`, XDG_RUNTIME_DIR: tools } });
  const page = await program.mainPage();
  page.evaluate(() => novelApi!.settings.probeCli('gemini')).catch(() => {});
  await program.until('the tool and its child', () => agent.calls().filter(({ pid }) => pid).length === 2);
  program.process.kill('SIGTERM');
  await program.exitCode();
  await agent.hasEnded();
  expect(readdirSync(tools).filter((name) => name.startsWith('qv-'))).toEqual([]);
});

const assistantUses = (cliInstanceId: string) => ({
  settings: { assistantTarget: { kind: 'external-cli', cliInstanceId, modelId: '__cli_default__' } },
});

test('an agent reads the book through the tools that it is given, and the writer decides about its own', async () => {
  installAgent(tools, 'gemini', {}, 'protocol-agent.mjs');
  const documents: [string, string][] = [
    ['正文/第1章.md', '夜深了。'],
    ['设定/人物.md', '沈砚是个剑客。'],
  ];
  const page = await start(assistantUses('gemini')).openBook('长夜', documents);
  const answers = await page.evaluate(
    async (bookRoot) => {
      const { assistant, onAssistantEvent } = novelApi!;
      onAssistantEvent((event) => {
        if (event.type !== 'permission') return;
        for (const { id } of event.permissions) void assistant.respondPermission({ bookRoot, id, optionId: 'yes' });
      });
      const texts: unknown[] = [];
      for (const text of ['read(设定/人物.md)', 'thanks']) {
        const sent = await assistant.send({ bookRoot, text });
        texts.push(sent.ok ? sent.data.activeThread.messages.at(-1)?.text : sent.error);
      }
      return texts;
    },
    join(program.documents, '长夜'),
  );
  expect(answers).toEqual([expect.stringMatching(/^selected yes: .*沈砚是个剑客。/), 'selected yes: thanks']);
});

test('an agent that asks for permission is noticed while another panel is shown', async () => {
  installAgent(tools, 'gemini', {}, 'protocol-agent.mjs');
  const page = await start(assistantUses('gemini')).openBook('长夜', [['正文/第1章.md', '夜深了。']]);
  const heard = await heardFrom(page);
  await page.getByRole('textbox', { name: '消息' }).fill('thanks');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '卡片', exact: true }).click();
  const sign = page.getByRole('img', { name: '有权限请求待确认' });
  await expect.poll(() => heard.jsonValue()).toEqual(['有权限请求待确认']);
  await sign.click();
  await page.getByRole('button', { name: '允许一次' }).click();
  await page.getByText('selected yes: ').first().waitFor();
  expect(await sign.count()).toBe(0);
});

test('a long answer of an agent reaches the page in few pieces, while the writer types', async () => {
  const pieces = Array.from({ length: 20_000 }, (_, at) => String(at).padStart(5, '0'));
  const line = (text: string) => JSON.stringify({ type: 'content_block_delta', delta: { type: 'text_delta', text } });
  const run = pieces.flatMap((text, at) => [{ print: `${line(text)}\n` }, ...(at % 100 ? [] : [{ wait: 10 }])]);
  const agent = installAgent(tools, 'claude', { run });
  const page = await start(assistantUses('claude')).openBook('长夜', [['正文/第1章.md', '夜深了。']]);
  await page.getByText('第1章').first().click();
  await page.locator('.cm-content').click();
  const answer = page.evaluate(async () => {
    let events = 0;
    novelApi!.onAssistantEvent(({ type }) => (events += type === 'delta' ? 1 : 0));
    const sent = await novelApi!.assistant.send({ text: '写长一点' });
    return { events, text: sent.ok ? sent.data.activeThread.messages.at(-1)?.text : sent.error };
  });
  await page.keyboard.type('雨落在屋檐上。'.repeat(5), { delay: 40 });
  const { events, text } = await answer;
  expect(text).toBe(pieces.join(''));
  expect(events).toBeLessThan(200);
  expect(await page.locator('.cm-content').innerText()).toContain('雨落在屋檐上。'.repeat(5));
  await agent.hasEnded();
});
