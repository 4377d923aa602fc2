import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { startKnowledge } from '../main/knowledge';
import { openLibrary } from '../main/knowledge/library';
import { scriptedGround } from '../tests/scripted-ground';
import { type Bench, limit, pause, time } from './measure';
import { novelFiles } from './novel';

const NOTES = 10_000;
const CHUNKS = 400_000;

const bench: Bench = async (folder) => {
  const data = join(folder, 'data');
  const paths = { kb: join(data, 'knowledge-base/kb-index.sqlite'), shelf: join(data, 'reference-shelf/shelf.sqlite') };
  const library = openLibrary(paths, { onSyncProgress() {}, onChanged() {}, onDamaged() {} });
  const mount = (name: string) =>
    library.folders.addMount({ rootPath: join(folder, name), enabledByDefault: true }, {});

  const novel = plainNovel();
  mkdirSync(join(folder, '小说'));
  writeFileSync(join(folder, '小说/小说.txt'), novel);
  let indexing = 0;
  const whileIndexing = await pause(
    'a novel of 2 million characters is indexed',
    async () => {
      const start = performance.now();
      await mount('小说');
      indexing = performance.now() - start;
    },
    1,
  );
  const segmented = await time(() => findWords(novel), 1);

  mkdirSync(join(folder, '笔记'));
  for (let note = 0; note < NOTES; note++) writeFileSync(join(folder, `笔记/${note}.md`), `第 ${note} 式，剑出如风。`);
  const { id } = await mount('笔记');
  const again = await time(() => library.folders.syncMount(id, null), 3);

  multiplyChunks(paths.kb);
  const search = async (query: string) => {
    const ask = () => library.knowledge.search(query, {});
    if ((await ask()).totalCount === 0) throw new Error(`nothing is found for ${query}`);
    return time(ask);
  };
  const rare = await search('第 77 式');
  const everyday = await search('顾长风推开门，看见那柄旧剑');
  await library.close();

  // The very first start also takes over the settings of older versions.
  await startKnowledge(scriptedGround(data, () => null)).stop?.();
  const ground = scriptedGround(data, () => null);
  const start = performance.now();
  const area = startKnowledge(ground);
  const started = performance.now() - start;
  await area.stop?.();

  return [
    {
      what: 'index a novel of 2 million characters',
      ms: indexing,
      floor: 'finding its words',
      floorMs: segmented,
      atMost: 5,
    },
    whileIndexing,
    { what: 'look for changes among 10,000 notes', ms: again, ...limit(2000) },
    { what: 'search 400,000 passages for rare words', ms: rare, ...limit(200) },
    { what: 'the same for words that are in most of them', ms: everyday, ...limit(600) },
    { what: 'start beside that index', ms: started, ...limit(5) },
  ];
};

function plainNovel(): string {
  const chapters = [...novelFiles()].filter(([path]) => path.startsWith('正文'));
  return chapters.map(([, text]) => text.replace('# ', '').replace(/\[\[|\]\]/g, '')).join('\n');
}

function findWords(text: string): number {
  const segmenter = new Intl.Segmenter('zh-CN', { granularity: 'word' });
  let words = 0;
  for (const line of text.split('\n')) for (const _ of segmenter.segment(line)) words++;
  return words;
}

/** Puts copies of the novel's passages into the index until it is as large as that of a hundred novels. */
function multiplyChunks(path: string): void {
  const db = new Database(path);
  db.pragma('synchronous = OFF');
  const [first, count] = db
    .prepare("SELECT min(id), count(*) FROM kb_chunks WHERE doc_kind = 'long_work'")
    .raw()
    .get() as [number, number];
  const insertChunks = db.prepare(
    `INSERT INTO kb_chunks SELECT id + @by, chunk_id || @by, doc_id, mount_id, doc_kind, chapter_title, start_ordinal,
       end_ordinal, text, search_text FROM kb_chunks WHERE id BETWEEN @first AND @last`,
  );
  const insertFts = db.prepare(
    `INSERT INTO kb_fts (rowid, chunk_id, doc_id, mount_id, doc_kind, title_tokens, body_tokens)
     SELECT rowid + @by, chunk_id || @by, doc_id, mount_id, doc_kind, title_tokens, body_tokens FROM kb_fts
     WHERE rowid BETWEEN @first AND @last`,
  );
  db.transaction(() => {
    for (let by = NOTES + count; by < CHUNKS; by += count) {
      const copy = { by, first, last: first + count - 1 };
      insertChunks.run(copy);
      insertFts.run(copy);
    }
  })();
  db.close();
}

export default bench;
