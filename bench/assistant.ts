import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BookRuntimeState } from '#shared/records/assistant';
import { CliRegistry, HarnessRegistry } from '../main/agents';
import { loadConnectorTools, startAssistant } from '../main/assistant';
import { startConnectors } from '../main/connectors';
import { startKnowledge } from '../main/knowledge';
import { startModels } from '../main/models';
import { startSkills } from '../main/skills';
import { startTimeMachine } from '../main/workspace';
import { scriptedGround } from '../tests/scripted-ground';
import { StubModelServer } from '../tests/stub-model-server';
import { type Bench, limit, pause } from './measure';

const NOTES = 2000;
const SKILLS = 10;
const CARDS = 1000;

/** What one turn of the assistant costs before the model has it, and how it holds up others afterwards. */
const bench: Bench = async (folder) => {
  const write = (relPath: string, text: string) => {
    mkdirSync(join(folder, relPath, '..'), { recursive: true });
    writeFileSync(join(folder, relPath), text);
  };
  for (let n = 0; n < NOTES; n++)
    write(`书/设定/第${n}式.md`, `---\naliases: [剑招${n}]\n---\n${'剑出如风。'.repeat(160)}`);
  for (let n = 0; n < SKILLS; n++) {
    write(
      `data/skills/skill-${n}/SKILL.md`,
      `---\nname: 技能${n}\ndescription: 写好第${n}种场面\n---\n${'细写。'.repeat(500)}`,
    );
  }
  const at = new Date().toISOString();
  const cards = Array.from({ length: CARDS }, (_, n) => ({
    id: `card-${n}`,
    title: `卡片${n}`,
    content: '潮水退去以后，礁石上只剩下一盏灯。'.repeat(10),
    color: 'yellow',
    tags: ['海'],
    origin: { kind: 'manual' },
    createdAt: at,
    updatedAt: at,
  }));
  write('书/.quilvane/cards.json', JSON.stringify({ version: 1, updatedAt: at, cards }));

  const ground = scriptedGround(join(folder, 'data'), () => folder);
  const model = await StubModelServer.start();
  const { vault, connections } = startModels(ground);
  const { knowledge, referenceShelf, stop: stopKnowledge } = startKnowledge(ground);
  const assistant = startAssistant(
    ground,
    {
      vault,
      connections,
      clis: new CliRegistry({ settingsStore: ground.settings }),
      harnesses: new HarnessRegistry(ground.userData),
      skills: startSkills(ground).skills,
      timeMachine: startTimeMachine(ground).timeMachine,
      referenceShelf,
      knowledge,
      connectors: startConnectors(ground, { vault, connections, loadTools: loadConnectorTools }).connectors,
    },
    () => folder,
  );
  await connections.saveConnection({ ...model.connection, applyTo: 'assistant' });
  const ask = async (operation: string, payload: object = {}) => {
    const answer = await ground.host.request(ground.main, `assistant:${operation}`, { bookId: '书', ...payload });
    const { ok, data, error } = answer as { ok: boolean; data: BookRuntimeState; error?: string };
    if (!ok || data.lastError) throw new Error(error ?? data.lastError?.message);
  };
  // The panel is open, and something was asked already.
  await ask('getState');
  await ask('send', { text: '在吗' });

  const start = performance.now();
  await ask('send', { text: '写剑招7' });
  const ms = model.chats.at(-1)!.at - start;
  const reply = await pause('a reply of 100,000 characters streams', () => {
    // The stand-in for the model runs in this process too, so it must not send everything at once.
    model.script.push({ text: Array.from({ length: 500 }, () => '潮水退去以后，'.repeat(29)), delay: 1 });
    return ask('send', { text: '写长一点' });
  });
  const changeCard = (n: number) => {
    model.script.push({ toolCalls: [{ name: 'card_update', args: { id: `card-${n}`, content: `新${n}` } }] });
    return ask('send', { text: '改卡片' });
  };
  // By then the record of changes is as long as it may become.
  for (let n = 0; n < 12; n++) await changeCard(n);
  await ask('newThread');
  const update = await pause(`one of ${CARDS.toLocaleString('en')} cards is changed`, () => changeCard(100));
  await assistant.stop?.();
  await stopKnowledge?.();
  await model.close();
  return [
    { what: `from a message to the request at the model, beside 2,000 notes and ${SKILLS} skills`, ms, ...limit(150) },
    reply,
    update,
  ];
};

export default bench;
