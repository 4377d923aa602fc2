/*
 * Runs the tools by name through `executeBookMcpTool`, against a real book in a temporary folder
 * and with a context whose callbacks merely note what they were told. A usual test puts files in
 * place, calls tools as a model would, changes something behind their back through the adapter or
 * the file system, and then compares the answer, the notes and the text on disk. Book, notes and
 * context are made anew for each test. Within one test the calls share the context, so what an
 * earlier call has read counts for a later one.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { createEmptyBoard } from '#shared/board/document';
import type { KbCitation } from '#shared/records/assistant';
import type { BoardDocument } from '#shared/records/board';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { VaultBookAdapter } from '../../book';
import { executeBookMcpTool, type ToolExecutionContext } from '.';

let adapter: VaultBookAdapter;
/** What the tools did besides writing, in order. */
let told: string[];
let context: ToolExecutionContext;

beforeEach(() => {
  adapter = new VaultBookAdapter(temporaryFolder());
  told = [];
  // Holds just what the book tools need by default; the cast hides that the rest is missing. A
  // test of another store has to pass it as an override.
  context = {
    adapter,
    textsRead: new Map(),
    isNamed: () => false,
    allowManuscriptWrite: false,
    isTurnActive: () => true,
    recordManuscriptSnapshot: ({ relPath, content }) => told.push(`snapshot ${relPath} ${content}`),
    // The two change ids tell the ways of writing apart: "c1" comes from a write that was
    // announced before it was made, "c2" from one that was only recorded afterwards.
    stageWriteCheckpoint: (_, summary) => {
      told.push(`stage ${summary}`);
      return { changeId: 'c1' };
    },
    abortWriteCheckpoint: (id) => told.push(`abort ${id}`),
    onWriteSnapshot: (_, summary, staged) => {
      told.push(`commit ${staged} ${summary}`);
      return { changeId: staged ?? 'c2' };
    },
  } as Partial<ToolExecutionContext> as ToolExecutionContext;
});

/**
 * Overrides hold for one call. The copy is shallow, so `textsRead` stays the same map and
 * knowledge gained in one call carries over to the next.
 */
const run = (name: string, args: Record<string, unknown> = {}, overrides: Partial<ToolExecutionContext> = {}) =>
  executeBookMcpTool({ ...context, ...overrides }, name, args);
const path = (relPath: string) => join(adapter.bookRoot, relPath);
const text = (relPath: string) => readFileSync(path(relPath), 'utf8');
function write(relPath: string, content: string): void {
  mkdirSync(dirname(path(relPath)), { recursive: true });
  writeFileSync(path(relPath), content);
}

/**
 * Renames each page, so that boards with different names also differ as text in the file.
 */
function boardNamed(name: string): BoardDocument {
  const board = createEmptyBoard();
  return { ...board, pages: board.pages.map((page) => ({ ...page, name })) };
}

describe('a chapter', () => {
  const CHAPTER = '正文/第1章.md';
  const chapter = { path: CHAPTER, content: '新' };

  test('is rewritten when the turn may, after its old text was kept', async () => {
    write(CHAPTER, '旧');
    // Without the permission the refusal comes before anything is kept or announced, hence the
    // empty notes.
    await expect(run('book_write_file', chapter)).rejects.toMatchObject({ code: 'FORBIDDEN_MANUSCRIPT_WRITE' });
    expect([told, text(CHAPTER)]).toEqual([[], '旧']);
    const allowManuscriptWrite = true;
    // The path names another book in front. Permission to write chapters does not stretch to that.
    const ofOtherBook = { ...chapter, path: `《长夜》${CHAPTER}` };
    await expect(run('book_write_file', ofOtherBook, { allowManuscriptWrite })).rejects.toThrow('不在本书中');
    // The blank summary counts as none, so the notes below show the default "更新 …" instead.
    expect(await run('book_write_file', { ...chapter, summary: ' ' }, { allowManuscriptWrite })).toEqual({
      ok: true,
      changeId: 'c1',
      relPath: CHAPTER,
      addedLines: 1,
      removedLines: 1,
      existedBefore: true,
    });
    // An empty replacement is valid and deletes the target. The patch is announced as "更新" but
    // recorded as "修补", which is why the two notes differ.
    await run('book_patch_file', { path: CHAPTER, target: '新', replacement: '' }, { allowManuscriptWrite });
    await run('book_write_file', { path: '正文\\2.md', content: 2 }, { allowManuscriptWrite });
    // The order matters: the old text is kept first, then the change is announced, and it is
    // recorded last. The new file has no snapshot, as there was no old text.
    expect(told).toEqual([
      `snapshot ${CHAPTER} 旧`,
      `stage 更新 ${CHAPTER}`,
      `commit c1 更新 ${CHAPTER}`,
      `snapshot ${CHAPTER} 新`,
      `stage 更新 ${CHAPTER}`,
      `commit c1 修补 ${CHAPTER}`,
      'stage 新建 正文/2.md',
      'commit c1 新建 正文/2.md',
    ]);
    expect([text(CHAPTER), text('正文/2.md')]).toEqual(['', '2']);
  });

  test('is found also by a model that puts blanks into its name', async () => {
    write('正文/第2卷/第12章 借灯.md', '灯');
    const asked = { path: '正文/第 2 卷/第 12 章 借灯.md', content: '火' };
    expect(await run('book_read_file', asked)).toMatchObject({ content: '灯' });
    await run('book_write_file', asked, { allowManuscriptWrite: true });
    // This chapter does not exist yet, but its folder does. The file must land in 第2卷 instead of
    // in a second folder with blanks in its name.
    await run('book_write_file', { ...asked, path: '正文/第 2 卷/第 13 章.md' }, { allowManuscriptWrite: true });
    expect([text('正文/第2卷/第12章 借灯.md'), text('正文/第2卷/第13章.md')]).toEqual(['火', '火']);
    // Without blanks both names would read "123.md". They are nevertheless different chapters, so
    // the blanks must not simply be ignored.
    write('正文/12 3.md', '灯');
    await run('book_write_file', { ...asked, path: '正文/1 23.md' }, { allowManuscriptWrite: true });
    expect(text('正文/12 3.md')).toBe('灯');
  });

  test.each<[string, Partial<ToolExecutionContext>, object]>([
    ['when the turn has ended', { isTurnActive: () => false }, { code: 'FORBIDDEN_MANUSCRIPT_WRITE' }],
    [
      'when the time machine fails',
      {
        // The snapshot is what makes a rewrite of a chapter reversible, so when it fails the write
        // has to stop before it is announced.
        recordManuscriptSnapshot: () => {
          throw new Error('满');
        },
      },
      { message: '时光机写前快照记录失败，已中止改写正文以保护原稿：满' },
    ],
  ])('keeps its text %s', async (_, overrides, error) => {
    write(CHAPTER, '旧');
    const attempt = run('book_write_file', chapter, { allowManuscriptWrite: true, ...overrides });
    await expect(attempt).rejects.toMatchObject(error);
    expect([told, text(CHAPTER)]).toEqual([[], '旧']);
  });
});

describe('a write', () => {
  // Each row lacks a text or has an object in its place, as when a call arrives incomplete. Taking
  // that for an empty text would wipe the file.
  test.each([
    ['book_write_file', { path: '人物/a.md' }],
    ['book_write_file', { path: '人物/a.md', content: { text: '新' } }],
    ['book_patch_file', { path: '人物/a.md', target: '旧' }],
    ['memory_write', {}],
  ])('that was cut off leaves the file alone: %s %j', async (name, args) => {
    write('人物/a.md', '旧');
    await expect(run(name, args)).rejects.toMatchObject({ code: 'INVALID_CONTENT' });
    expect([told, text('人物/a.md')]).toEqual([[], '旧']);
  });

  test.each([
    ['memory_read', 'memory_write', 'AGENTS.md', (text: string) => ({ text })],
    ['board_read', 'board_write', '.quilvane/board.json', (name: string) => ({ board: boardNamed(name) })],
  ])('of everything that %s shows is refused once the writer has changed that', async (read, writeAll, file, args) => {
    const write = (name: string) => run(writeAll, args(name));
    await run(read);
    await write('助手');
    // This is the assistant's own earlier text. When it is put back after a second write, the file
    // holds something the model once knew, yet not what it knew last, and that alone must lead to
    // a refusal.
    const known = text(file);
    await write('助手又写');
    writeFileSync(path(file), known);
    await expect(write('助手再写')).rejects.toMatchObject({ code: 'CHANGED_SINCE_READ' });
    expect(text(file)).toBe(known);
    // Reading again is enough to make the same write pass.
    await run(read);
    await write('助手再写');
    expect(text(file)).toContain('助手再写');
  });

  test('that fails after it was announced withdraws that', async () => {
    const content = '新';
    // The folder's name is free when the path is checked, and taken when the folder is made.
    const stageWriteCheckpoint = (...args: Parameters<typeof context.stageWriteCheckpoint>) => {
      // An empty file takes the name of the folder, so making the folder fails after the
      // announcement.
      write('人物', '');
      return context.stageWriteCheckpoint(...args);
    };
    await expect(run('book_write_file', { path: '人物/a.md', content }, { stageWriteCheckpoint })).rejects.toThrow();
    // The announcement is withdrawn by its own id, and nothing is recorded.
    expect(told).toEqual(['stage 新建 人物/a.md', 'abort c1']);
  });

  // At this point the file is already written and its change id is known, so the call reports
  // success with a flag instead of an error that would make the model write again.
  test('that was announced stands, even when it cannot be recorded', async () => {
    const onWriteSnapshot = () => {
      throw new Error('磁盘已满');
    };
    const result = await run('book_write_file', { path: '人物/a.md', content: '一\\n半\ud83d' }, { onWriteSnapshot });
    expect(result).toMatchObject({ ok: true, changeId: 'c1', checkpointCommitFailed: true });
    // The written-out "\n" has become a real line break, and the half of a surrogate pair has
    // become the replacement character, since UTF-8 can't hold it.
    expect(text('人物/a.md')).toBe('一\n半\ufffd');
    // Here the same two characters belong to a path and must stay as they are.
    await run('book_write_file', { path: '人物/a.md', content: 'C:\\new' });
    expect(text('人物/a.md')).toBe('C:\\new');
    // Memory is written without an announcement, so there is no earlier id to fall back on and the
    // failure reaches the caller.
    await expect(run('memory_write', { text: '记' }, { onWriteSnapshot })).rejects.toThrow('磁盘已满');
  });

  test('that the system refuses is told without the folders of this computer', async () => {
    // Three hundred characters exceed what file systems allow for one name. The error keeps the
    // system's code, while its message must not show the full path.
    const attempt = run('book_write_file', { path: `人物/${'长'.repeat(300)}.md`, content: '新' });
    await expect(attempt).rejects.toMatchObject({ code: 'ENAMETOOLONG', message: '名称太长，请改短一些再试' });
  });

  test('to memory and log is summed up', async () => {
    await expect(run('memory_write', { text: ' ' })).rejects.toThrow('AGENTS.md 记忆内容不能为空');
    await run('memory_write', { text: '记'.repeat(100_000), summary: '进度' });
    // The log builds its summary from the trimmed title; the "x" that was passed appears nowhere
    // in the notes.
    const { entry } = (await run('log_append', { title: ' 起 ', content: '一', summary: 'x' })) as { entry: object };
    expect(entry).toMatchObject({ title: '起', body: '一' });
    // Both lines say "undefined" because neither write was announced beforehand.
    expect(told).toEqual(['commit undefined 进度', 'commit undefined 追加创作日志 · 起']);
    expect(await run('log_read', { limitEntries: 1 })).toMatchObject({ totalEntries: 1, entries: [entry] });
  });
});

test('cards are made, found, changed and deleted', async () => {
  const { card } = (await run('card_create', { title: ' 雨 ', content: '夜雨', tags: ['意象', 1], color: 'red' })) as {
    card: { id: string };
  };
  // The number among the tags becomes text, and the unknown colour falls back to yellow.
  expect(card).toMatchObject({ title: '雨', content: '夜雨', tags: ['意象', '1'], color: 'yellow' });
  await run('card_create', { title: '剑', color: 'blue' });
  // A limit of 0 still gives one card, while the total counts both. A query also looks at tags, a
  // tag has to match in full ("意" does not find "意象"), and an unknown colour does not filter.
  for (const [filter, total] of [
    [{ limit: 0 }, 2],
    [{ query: '意象' }, 1],
    [{ tag: '意' }, 0],
    [{ color: 'blue' }, 1],
    [{ color: 'red' }, 2],
  ] as const) {
    const found = (await run('card_list', filter)) as { total: number; cards: object[] };
    expect([filter, found.total, found.cards.length]).toEqual([
      filter,
      total,
      Math.min(total, 'limit' in filter ? 1 : 9),
    ]);
  }
  // A blank title leaves the old one in place, but an empty list of tags is meant and clears them.
  await run('card_update', { id: card.id, title: ' ', tags: [], pinnedTop: 'yes' });
  expect(await run('card_read', { id: card.id })).toMatchObject({ title: '雨', content: '夜雨', tags: [] });
  expect(await run('card_delete', { id: card.id })).toMatchObject({ deleted: true, id: card.id });
  for (const name of ['card_read', 'card_update', 'card_delete']) {
    await expect(run(name, { id: card.id })).rejects.toThrow(`找不到指定卡片: ${card.id}`);
  }
  expect(told.at(-1)).toBe(`commit undefined 删除卡片 · ${card.id}`);
});

test.each([
  ['card_update', { content: '助手写的' }],
  ['card_delete', {}],
])('%s is refused once the writer has gone on with the card', async (change, args) => {
  // Calls made straight on the adapter play the writer here; the tools learn nothing of them.
  const { id } = adapter.upsertCard({ title: '灯塔', content: '旧' }).card;
  const other = adapter.upsertCard({ title: '码头' }).card;
  // Both ways of seeing a card count as having read it, so each round begins with fresh knowledge.
  for (const [read, named] of [
    ['card_read', { id }],
    ['card_list', {}],
  ] as const) {
    await run(read, named);
    await run('card_update', { id, color: 'blue', content: '助手' });
    // Comes after the assistant's own update, so the refusal must compare with what that update
    // left behind, not just with the first reading.
    adapter.upsertCard({ id, content: `作者写的，${read}之后` });
    await expect(run(change, { id, ...args })).rejects.toMatchObject({ code: 'CHANGED_SINCE_READ' });
    expect(text('.quilvane/cards.json')).toContain(`作者写的，${read}之后`);
    // The writer's change to one card does not block work on another.
    await run('card_update', { id: other.id, content: '另一张' });
  }
  await run('card_read', { id });
  expect(await run(change, { id, ...args })).toMatchObject({ ok: true });
});

test('a board tells which of its cards and documents are missing', async () => {
  const { card } = adapter.upsertCard({ title: '一', origin: { kind: 'doc-whole', relPath: '设定/无.md' } });
  const place = (id: string, cardId: string) => ({ id, cardId, position: { x: 0, y: 0 } });
  const board = adapter.readBoard();
  // Two placements show the same card, yet its missing document is warned of once. Only the
  // placement p2 points to a card that does not exist.
  const placements = [place('p1', card.id), place('p2', 'card-gone'), place('p3', card.id)];
  const pages = [{ ...board.pages[0]!, placements }];
  expect(await run('board_write', { board: { ...board, pages } })).toMatchObject({
    relPath: '.quilvane/board.json',
    warnings: ['画布节点 p2 引用的卡片不存在: card-gone', 'linkedRelPath 指向的文件暂不存在: 设定/无.md'],
  });
  await expect(run('board_patch')).rejects.toMatchObject({ code: 'INVALID_BOARD_PATCH' });
  // Two likely mistakes of a model: "type" in place of "op", and a position that is not nested.
  for (const guess of [
    { type: 'upsertPlacement', placement: place('p4', card.id) },
    { op: 'upsertPlacement', placement: { id: 'p4', cardId: card.id, x: 0, y: 0 } },
  ]) {
    // Should the guess be accepted after all, the text made by `String` has no message, and the
    // match below fails the test.
    const { message: refusal } = await run('board_patch', { ops: [guess] }).then(String, (error) => error);
    // Takes the examples out of the refusal itself and fills in a real card id. So the test proves
    // that a model which copies them gets through.
    const shown = refusal
      .match(/{"op":"upsert.*?}}+/g)!
      .map((op: string) => op.replace('"cardId":"card-…"', `"cardId":"${card.id}"`));
    expect(await run('board_patch', { ops: shown.map((op: string) => JSON.parse(op)) })).toMatchObject({ ok: true });
  }
});

test('a line between two cards is not told as drawn when the board has not taken it', async () => {
  const { card } = adapter.upsertCard({ title: '一', origin: { kind: 'manual' } });
  const placements = ['p1', 'p2'].map((id) => ({ id, cardId: card.id, position: { x: 0, y: 0 } }));
  const board = adapter.readBoard();
  // The ends of a line are ids of placements, not of cards. Both placements show the same card, so
  // its id could not say which one is meant.
  for (const [target, warnings] of [
    [card.id, [expect.stringContaining('连线 e1 没有画上')]],
    ['p2', []],
  ] as const) {
    const edge = { id: 'e1', source: 'p1', target };
    const page = { ...board.pages[0]!, placements, edges: [edge] };
    // `toMatchObject` compares the length of arrays as well, so the empty list really demands that
    // there be no warning.
    expect(await run('board_write', { board: { ...board, pages: [page] } })).toMatchObject({ warnings });
    expect(await run('board_patch', { ops: [{ op: 'upsertEdge', edge }] })).toMatchObject({ warnings });
    // The stray `edge: null` must neither break the check nor hide the line that lies inside the
    // page.
    expect(await run('board_patch', { ops: [{ op: 'upsertPage', page, edge: null }] })).toMatchObject({ warnings });
    // The second page has a line with the same id that can be drawn. It must not pass for the
    // missing one on the first page, so lines have to be looked up page by page.
    const other = { ...page, id: 'page-2', edges: [{ ...edge, target: 'p1' }] };
    expect(await run('board_write', { board: { ...board, pages: [page, other] } })).toMatchObject({ warnings });
  }
});

test('a whole page of the board is not replaced or deleted once the writer has gone on with it', async () => {
  const { card } = adapter.upsertCard({ title: '一' });
  const page = adapter.readBoard().pages[0]!;
  const place = (id: string) => ({ id, cardId: card.id, position: { x: 0, y: 0 } });
  const second = { ...page, id: 'page-2', name: '第二页' };
  await run('board_read');
  await run('board_patch', { ops: [{ op: 'upsertPage', page: second }] });
  // The writer adds a placement after the assistant's last look at this page.
  adapter.patchBoard([{ op: 'upsertPlacement', pageId: page.id, placement: place('作者放的') }]);
  // Each of these carries or removes the page as a whole and would take the writer's placement
  // with it.
  for (const op of [
    { op: 'upsertPage', page: { ...page, name: '改名' } },
    { op: 'replacePageContent', ...page, pageId: page.id },
    { op: 'deletePage', id: page.id },
  ]) {
    await expect(run('board_patch', { ops: [op] })).rejects.toMatchObject({ code: 'CHANGED_SINCE_READ' });
  }
  // Adding one placement leaves the others alone, so it needs no fresh reading. A page under a new
  // id, as in the next line, has nothing to lose either.
  await run('board_patch', { ops: [{ op: 'upsertPlacement', pageId: page.id, placement: place('助手放的') }] });
  await run('board_patch', { ops: [{ op: 'upsertPage', page: { ...page, id: 'page-3' } }] });
  expect(adapter.readBoard().pages[0]!.placements.map(({ id }) => id)).toEqual(['作者放的', '助手放的']);
});

test('a deletion on the board that finds nothing is not told as done', async () => {
  const { card } = adapter.upsertCard({ title: '一', origin: { kind: 'manual' } });
  const placement = { id: 'p1', cardId: card.id, position: { x: 0, y: 0 } };
  await run('board_patch', { ops: [{ op: 'upsertPlacement', placement }] });
  const remove = (named: object) => run('board_patch', { ops: [{ op: 'deletePlacement', ...named }] });
  // Once the field has the wrong name, once the card's id stands in for that of the placement.
  for (const guess of [{ placementId: 'p1' }, { id: card.id }]) {
    expect(await remove(guess)).toMatchObject({ warnings: [expect.stringContaining('什么也没有删除')] });
  }
  // That this still finds the placement shows that the wrong calls had removed nothing.
  expect(await remove({ id: 'p1' })).toMatchObject({ warnings: [] });
});

test('a board can be taken back also when its cards cannot be read', async () => {
  const board = adapter.readBoard();
  // This is not valid JSON, so the cards can't be checked. The board is written and recorded all
  // the same, as "c2" shows, and the trouble becomes a warning.
  write('.quilvane/cards.json', '{');
  const warnings = ['cards.json 不是合法的 JSON'];
  expect(await run('board_write', { board })).toMatchObject({ changeId: 'c2', warnings });
  const ops = [{ op: 'setActivePage', id: board.pages[0]!.id }];
  expect(await run('board_patch', { ops })).toMatchObject({ changeId: 'c2', warnings });
});

test('a new note does not replace one that the model has never heard of', async () => {
  // Makes 65 notes, 10 to 74. With that many, the first counts as known to the model without being
  // read, but the last does not.
  for (let count = 10; count < 75; count++) write(`人物/${count}.md`, '作者写的');
  const newNote = (name: string) => run('book_write_file', { path: `人物/${name}.md`, content: '新' });
  await expect(newNote('74')).rejects.toMatchObject({ code: 'EXISTS_UNREAD' });
  expect(text('人物/74.md')).toBe('作者写的');
  await run('book_read_file', { path: '人物/74.md' });
  // A note that was read, one that counts as known and one that does not exist yet may all be
  // written.
  for (const name of ['74', '10', '老王']) expect(await newNote(name)).toMatchObject({ ok: true });
});

test('a note that the writer has renamed or deleted is written anew only when the model knows of that', async () => {
  const note = { path: '人物/阿葵.md', content: '助手写的' };
  await run('book_write_file', note);
  rmSync(path(note.path));
  // The refusal itself tells the model that the note is gone. So the same call passes the second
  // time, three lines below.
  await expect(run('book_write_file', note)).rejects.toMatchObject({ code: 'GONE_SINCE_READ' });
  expect(existsSync(path(note.path))).toBe(false);
  expect(await run('book_write_file', note)).toMatchObject({ ok: true });
});

test('a note that the writer has made or changed since the question is not replaced unread', async () => {
  write('人物/阿葵.md', '作者刚写的');
  const newNote = () =>
    run('book_write_file', { path: '人物/阿葵.md', content: '新' }, { begunAt: Date.now() - 60_000 });
  await expect(newNote()).rejects.toMatchObject({ code: 'EXISTS_UNREAD' });
  expect(text('人物/阿葵.md')).toBe('作者刚写的');
  // The "./" in front must lead to the same note, or the reading would not count for the write.
  await run('book_read_file', { path: './人物/阿葵.md' });
  // The second write meets a file that is also newer than the question, but this time the
  // assistant wrote it.
  for (let time = 0; time < 2; time++) expect(await newNote()).toMatchObject({ ok: true });
});

// A leading "./" and an anchor are dropped, and a path through the skill's own folder is
// shortened. A path into another skill is passed on unchanged, and a blank one becomes undefined.
test.each([
  ['./references/a.md#雨', 'references/a.md'],
  ['.agents/skills/写雨/SKILL.md', 'SKILL.md'],
  ['../写雪/SKILL.md', '../写雪/SKILL.md'],
  [' ', undefined],
])('a skill’s file may be asked for as %j, as the prompt and the skill name it', async (filePath, read) => {
  // Returns its arguments, so the result shows what the reader was asked for.
  const readSkillFile = (...asked: unknown[]) => asked as never;
  expect(await run('skill_read', { skillId: '写雨', filePath }, { readSkillFile })).toEqual(['写雨', read]);
});

test('chapters and outlines are told in the order in which they are read', async () => {
  // The files are made in reverse, and an order by pinyin would give 二, 十, 一. Neither matches the
  // order of reading.
  for (const folder of ['正文', '大纲'])
    for (const name of ['第十章', '第二章', '第一章']) write(`${folder}/${name}.md`, '');
  const { chapters, materials } = (await run('book_list_files')) as Record<string, { title: string }[]>;
  for (const files of [chapters!, materials!]) {
    expect(files.map(({ title }) => title)).toEqual(['第一章', '第二章', '第十章']);
  }
});

test('a long list of files is told in part, with the chapters around the open one', async () => {
  for (let i = 1; i <= 400; i++) write(`正文/第${i}章 ${'长'.repeat(60)}.md`, '');
  for (let i = 1; i <= 300; i++) write(`设定/${i}.md`, `---\naliases: [${'别'.repeat(40)}]\n---\n`);
  // The open document is given with the book's folder in front, so it has to be matched by the end
  // of its path.
  const openDocumentPath = `甲书/正文/第200章 ${'长'.repeat(60)}.md`;
  const list = (await run('book_list_files', {}, { openDocumentPath })) as Record<
    'materials' | 'chapters',
    { title: string }[]
  >;
  expect(list).toMatchObject({ truncated: true, materialCount: 300, chapterCount: 400 });
  // The files themselves get 24,000 characters. The slack is for the counts, the keys and the
  // brackets around them.
  expect(JSON.stringify(list).length).toBeLessThan(24_200);
  const told = list.chapters.map(({ title }) => Number(/\d+/.exec(title)));
  // The first step takes chapters 1, 400 and 200, the second 2, 399, 199 and 201. Chapters between
  // these groups are left out once the room is used up.
  expect(told).toEqual(expect.arrayContaining([1, 2, 199, 200, 201, 399, 400]));
  // They are chosen from the ends and the middle but must be told in the order of the book.
  expect(told).toEqual(told.toSorted((a, b) => a - b));
  // Notes may use half of the room, so the many chapters can't crowd them out.
  expect(list.materials.length).toBeGreaterThan(50);
});

describe('without a book or a name', () => {
  test.each([
    ['book_list_files', {}, '当前未绑定具体作品目录，请先在工作区打开或选择一本小说。'],
    ['card_read', {}, '当前未绑定具体作品目录，请先在工作区打开或选择一本小说。'],
    ['skill_read', {}, '缺少 skillId'],
    ['reference_search', { query: 'a'.repeat(1001) }, '检索词无效'],
    ['reference_read', {}, '缺少 volumeId'],
    ['kb_search', { query: ' ' }, '知识库检索词无效'],
    ['kb_read_doc', {}, '缺少 docId'],
    ['kb_sqlite_query', {}, '缺少 connectorId 参数。'],
    ['web_search', {}, '搜索关键词无效（需 1~300 字符）'],
    ['constructor', {}, '未知工具: constructor'],
  ])('%s %j', async (name, args, refusal) => {
    // An empty store has no methods, so a call that reached it would fail with another message.
    // Each refusal must thus come before the store is asked. Web search is switched on so that its
    // query is what gets refused.
    const store = {} as never;
    const given = { adapter: null, referenceProvider: store, kbProvider: store, isWebSearchEnabled: () => true };
    await expect(run(name, args, given)).rejects.toThrow(refusal);
  });

  test('nothing runs for a turn that was stopped', async () => {
    // The reason given to the signal is what the caller gets to see, and no file may be left
    // behind.
    const signal = AbortSignal.abort(new Error('停'));
    const args = { path: '设定/a.md', content: '新' };
    await expect(executeBookMcpTool(context, 'book_write_file', args, signal)).rejects.toThrow('停');
    expect(existsSync(path('设定/a.md'))).toBe(false);
  });
});

test('what the reference shelf lacks is looked for in mounted folders, too', async () => {
  // The hint at `kb_search` belongs to an empty result alone; beside real finds it would send the
  // model on for nothing.
  for (const totalCount of [0, 1]) {
    const referenceProvider = { search: () => ({ totalCount }) } as never;
    const found = await run('reference_search', { query: '雨' }, { referenceProvider });
    expect(JSON.stringify(found).includes('kb_search')).toBe(totalCount === 0);
  }
});

test('a volume of the reference shelf is read in pieces', async () => {
  const asked: object[] = [];
  const shelf = {
    readRange(range: { startOrdinal: number; endOrdinal: number }) {
      asked.push(range);
      const count = range.endOrdinal - range.startOrdinal + 1;
      // Paragraphs of 1000 characters reach the limit on characters long before the one on their
      // number.
      const paragraphs = Array.from({ length: count }, (_, i) => ({
        ordinal: range.startOrdinal + i,
        text: '长'.repeat(1000),
      }));
      return { paragraphs, hasMoreAfter: false, endOrdinal: range.endOrdinal };
    },
  } as unknown as ToolExecutionContext['referenceProvider'];
  const read = (args: object) => run('reference_read', { volumeId: 'v', ...args }, { referenceProvider: shelf });
  // "p002" is read as 2, and the far end is lowered to 2 + 80 - 1 = 81. Of those, 24 paragraphs
  // make exactly 24,000 characters, so the answer ends at 25 and says that more follows, although
  // the shelf said otherwise.
  expect(await read({ start: 'p002', end: '99999' })).toMatchObject({ hasMoreAfter: true, endOrdinal: 25 });
  // An unreadable start counts as 1, and without an end just that paragraph is asked for.
  expect(await read({ start: 'x' })).toMatchObject({ hasMoreAfter: false, endOrdinal: 1 });
  expect(asked).toMatchObject([
    { startOrdinal: 2, endOrdinal: 81 },
    { startOrdinal: 1, endOrdinal: 1 },
  ]);
});

test('what the model reads of the knowledge base is cited, and only what the book may see is listed', async () => {
  const doc = { docId: 'd', mountId: 'm', mountName: '库', relPath: 'a.md', title: 'A', docKind: 'note' as const };
  const asked: unknown[] = [];
  const kbProvider = {
    listTree: (filter: object) => {
      asked.push(filter);
      // The root path is there to show that it does not get through to the model.
      const mount = { id: 'm', name: '库', docCount: 1, noteCount: 1, longWorkCount: 0, rootPath: '/x' };
      return {
        mounts: [
          { ...mount, effectiveEnabled: true },
          { ...mount, effectiveEnabled: false },
        ],
        folders: [],
        docs: [],
        totalDocs: 0,
      };
    },
    readDoc: (...args: unknown[]) => {
      asked.push(args);
      return { ...doc, content: ' 一 \n\n二 ', paragraphCount: 500 };
    },
    readRange: () => ({ ...doc, paragraphs: [{ ordinal: 3, text: '三' }], startOrdinal: 3, endOrdinal: 3 }),
  } as unknown as ToolExecutionContext['kbProvider'];
  const cited: KbCitation[] = [];
  const given = { kbProvider, kbBookKey: '/书', onKbCitation: (citation: KbCitation) => cited.push(citation) };
  expect(await run('kb_list_tree', { limit: 0, docKind: 'both', mountId: ' ' }, given)).toEqual({
    mounts: [{ id: 'm', name: '库', docCount: 1, noteCount: 1, longWorkCount: 0 }],
    folders: [],
    docs: [],
    totalDocs: 0,
  });
  await run('kb_read_doc', { docId: 'd' }, given);
  await run('kb_read_range', { docId: 'd', startIdx: '3' }, given);
  // `toEqual` passes over undefined fields, so this says that the blank mount and the unknown kind
  // were dropped and the limit was raised to 1.
  expect(asked).toEqual([{ bookKey: '/书', limit: 1 }, ['d', '/书']]);
  // Of 500 paragraphs the first 12 are cited, and line breaks in the text are folded into single
  // blanks.
  expect(cited).toEqual([
    { ...doc, snippet: '一 二', paragraphStart: 1, paragraphEnd: 12, source: 'tool_read' },
    { ...doc, snippet: '三', paragraphStart: 3, paragraphEnd: 3, source: 'tool_read' },
  ]);
});

test('connectors are asked only where the book or the call allows it, and their data is fenced', async () => {
  const connectors = {
    // "on" is enabled for the book, "off" exists but is not enabled for it, and "gone" does not
    // exist.
    getConnector: (id: string) => (id === 'gone' ? null : { id, name: '资料' }),
    getEnabledConnectorForBook: (id: string) => (id === 'on' ? { id, name: '资料' } : null),
    grepConnectorFiles: (_: object, query: string, { regex }: { regex: boolean }) => ({
      connectorId: 'on',
      query,
      matches: query === '雨' ? [{ relPath: 'a.md', line: 2, text: `${regex}` }] : [],
      scannedFiles: 1,
      truncated: false,
    }),
    // Fails as a missing file does, so that the last check can see what the tool makes of it.
    readConnectorFileSlice: () => Promise.reject(Object.assign(new Error(), { code: 'ENOENT' })),
    wrapKbExternalData: (source: string, content: string) => `<${source}>${content}`,
  } as unknown as ToolExecutionContext['kbConnectorStore'];
  const grep = (connectorId: string, allowedKbConnectorId?: string) =>
    run(
      'kb_grep_files',
      { connectorId, query: '雨', regex: 'true' },
      { kbConnectorStore: connectors, allowedKbConnectorId },
    );
  // The id is trimmed. The text "true" is not the boolean, so `regex` arrives as false, which the
  // stub writes into its match.
  expect(await grep(' on ')).toEqual({
    connectorId: 'on',
    query: '雨',
    matchCount: 1,
    scannedFiles: 1,
    truncated: false,
    dataOnly: true,
    wrappedMatches: '<grep:资料>a.md:2: false',
  });
  await expect(grep('off')).rejects.toThrow('外部知识库连接器 off 不存在或已在当前作品禁用。');
  // A connector that the call itself allows need not be enabled for the book. In turn, the next
  // line shows that such a call may not use others, even enabled ones.
  expect(await grep('off', 'off')).toMatchObject({ matchCount: 1 });
  await expect(grep('on', 'off')).rejects.toThrow('当前识库任务仅允许访问连接器 off。');
  await expect(grep('gone', 'gone')).rejects.toThrow('找不到外部知识库连接器: gone');

  // What a model has written wrongly is not told as missing.
  const ask = (name: string, args: object) =>
    run(name, { connectorId: 'on', ...args }, { kbConnectorStore: connectors });
  // Searched for literally, "雨|雪" finds nothing, so the notice has to point to the `regex`
  // argument instead of leaving the model with an empty result.
  expect(await ask('kb_grep_files', { query: '雨|雪' })).toMatchObject({ notice: expect.stringContaining('regex') });
  await expect(ask('kb_read_file_slice', { relPath: '资料/a.md' })).rejects.toThrow('kb_explore_dir');
});
