import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BookIndexChanges, BookIndexPosition } from '#shared/records/book-index';
import type { ExpansionMaterial } from '#shared/records/expansion';
import { CliRegistry, HarnessRegistry } from '../main/agents';
import { startBooks } from '../main/book';
import { startExpansion } from '../main/expansion';
import { startModels } from '../main/models';
import { scriptedGround } from '../tests/scripted-ground';
import { StubModelServer } from '../tests/stub-model-server';
import { type Bench, limit, pause } from './measure';
import { writeNovel } from './novel';

const NOTES = 3000;

/** The first passage after a start, for which the client of the model has to be loaded too. */
const bench: Bench = async (folder) => {
  const bookRoot = join(folder, '书');
  writeNovel(bookRoot);
  mkdirSync(join(bookRoot, '设定/剑谱'));
  for (let note = 0; note < NOTES; note++) {
    writeFileSync(
      join(bookRoot, `设定/剑谱/第${note}式.md`),
      `---\naliases: [剑招${note}]\n---\n${'剑出如风。'.repeat(160)}`,
    );
  }
  const ground = scriptedGround(join(folder, 'data'), () => folder);
  const server = await StubModelServer.start();
  const books = startBooks(ground);
  const { connections } = startModels(ground);
  startExpansion(ground, {
    connections,
    clis: new CliRegistry({ settingsStore: ground.settings }),
    harnesses: new HarnessRegistry(ground.userData),
  });
  const stub = { name: '模型', protocol: 'openai', baseUrl: server.baseUrl, apiKey: 'key', defaultModel: 'm' } as const;
  await connections.saveConnection({ ...stub, applyTo: 'expansion' });
  const ask = async (channel: string, sent: object) => {
    const answer = await ground.host.request(ground.main, channel, { bookId: '书', ...sent });
    const { ok, data, error } = answer as { ok: boolean; data: unknown; error?: string };
    if (!ok) throw new Error(error);
    return data;
  };
  // The book has been opened.
  let since: BookIndexPosition | null = null;
  do since = ((await ask('book:getIndex', { since })) as BookIndexChanges).position;
  while (since.isPartial);

  let ms = 0;
  const longestPause = await pause(
    'the first passage is asked for',
    async () => {
      const start = performance.now();
      const before = '夜深了。'.repeat(500);
      const ranked = (await ask('book:resolveExpansionMaterials', {
        prompt: '使出剑招7',
        before,
      })) as ExpansionMaterial[];
      const materials = ranked.filter(({ selected }) => selected);
      const chapterText = `${before}((使出剑招7))`;
      await ask('expansion:generate', {
        requestId: 'a',
        chapterText,
        from: before.length,
        to: chapterText.length,
        materials,
      });
      ms = server.chats[0]!.at - start;
    },
    1,
  );
  await books.stop?.();
  await server.close();
  return [{ what: 'from a prompt to the request at the model, beside 3,000 notes', ms, ...limit(150) }, longestPause];
};

export default bench;
