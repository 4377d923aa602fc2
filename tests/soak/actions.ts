import { join } from 'node:path';
import { BOOK_CARD_COLORS } from '#shared/records/cards';
import { EXPORT_FORMATS } from '#shared/records/export';
import { answered } from '../answered';
import { BOOKS, CHAPTERS, type Writer } from './writer';

type Action = (writer: Writer) => Promise<unknown>;

/** The id of a book that was opened from the shelf. */
const book = { bookId: '.' };
/** As many cards, hints and threads a book may have before some are deleted again. */
const ENOUGH = 12;
const PHRASES = ['台风走后的第三个晚上，', '澄口镇还没有来电。', '“看一眼，也算借。”', '他把灯芯拨亮了一点，'];
const TABS = ['外观与通用', 'AI 引擎', '模式与技能', '编辑器', '知识库', '关于与更新'];
const PANELS = [
  'AI 创作助手',
  '灵感卡片盒与悬浮便签',
  '快捷双栏对照阅读与编辑',
  '参考书架与本地资料检索',
  '全书伏笔台账',
];

/** What a writer does, and how often: by the pointer and the keys, or by what a page asks the back end. */
export const ACTIONS: Record<string, [chance: number, Action]> = {
  'open a chapter': [12, (writer) => writer.openChapter(writer.one(CHAPTERS))],
  type: [20, type],
  'close a document': [3, (writer) => writer.closeTab()],
  'switch books': [3, (writer) => writer.openBook(writer.one(BOOKS))],
  'search the book': [3, search],
  'open by name': [3, openByName],
  'look through the settings': [2, lookThroughSettings],
  'open a panel': [5, openPanel],
  'look at the board': [2, lookAtBoard],
  'look at the graph': [1, lookAtGraph],
  'write without distraction': [2, ({ press }) => press('F11', 'F11')],
  'look at earlier versions': [2, lookAtVersions],
  'open a window': [1, openWindow],
  'ask the assistant': [4, askAssistant],
  'stop the assistant': [2, stopAssistant],
  'let a passage grow': [4, expand],
  'change the cards': [12, changeCards],
  'change the hints': [10, changeHints],
  'mount a folder': [2, mountFolder],
  'read a work': [2, readWork],
  'connect a folder': [1, connectFolder],
  'bring a skill': [2, bringSkill],
  export: [2, exportBook],
  'make a document': [3, makeDocument],
  'read figures': [8, readFigures],
};

async function type({ page, press, roll, one }: Writer) {
  const text = page.locator('.cm-content:visible').first();
  await text.click();
  // A chapter does not grow for ever.
  await press(roll(20) === 0 ? 'Control+a' : 'Control+End');
  for (let i = roll(6); i >= 0; i--) await page.keyboard.insertText(one(PHRASES));
  await press('Enter');
  if (roll(3) === 0) await press('Control+z');
  if (roll(3) === 0) await press('Control+s');
}

async function search({ page, press, one }: Writer) {
  await press('Control+Shift+f');
  const field = page.getByLabel('搜索本书章节、大纲、人物与设定');
  await field.fill(one(['灯', '澄口镇', '台风']));
  await page.getByRole('tree').waitFor({ state: 'detached' });
  await field.fill('');
  await page.getByRole('treeitem').first().waitFor();
}

async function openByName({ page, press, one }: Writer) {
  await press('Control+p');
  await page.locator('dialog.palette').waitFor();
  await page.keyboard.insertText(one(['温伯', '总纲', '归人']));
  await press('Enter');
  await page.locator('dialog.palette').waitFor({ state: 'detached' });
  // Nobody is so quick as to turn to something else before the caret is in the text.
  await page.locator('.cm-content:focus').waitFor();
}

async function lookThroughSettings({ page, one, button }: Writer) {
  await page
    .getByTitle('打开模型与助手设置中心')
    .or(page.getByRole('button', { name: /设置/ }))
    .first()
    .click();
  const dialog = page.getByRole('dialog', { name: '创作设置中心' });
  for (let i = 0; i < 3; i++) await dialog.getByRole('tab', { name: one(TABS) }).click();
  await button('关闭创作设置中心').click();
  await dialog.waitFor({ state: 'detached' });
}

async function openPanel({ page, one }: Writer) {
  await page.getByLabel('右侧功能切换轨').getByTitle(one(PANELS)).click();
}

async function lookAtBoard({ page, press }: Writer) {
  await press('Alt+b');
  await page.locator('.react-flow__pane').waitFor();
  await press('Alt+b');
  await page.locator('.react-flow__pane').waitFor({ state: 'detached' });
}

async function lookAtGraph({ page }: Writer) {
  await page.getByTitle('打开人物与设定关系图谱').click();
  await page.locator('.graph-stage').waitFor();
  await page.getByLabel(/^关闭标签页 .*图谱/).click();
}

async function lookAtVersions(writer: Writer) {
  await writer.openChapter(writer.one(CHAPTERS));
  await writer.button('历史快照').and(writer.page.locator(':visible')).click();
  const drawer = writer.page.getByRole('complementary', { name: '本章历史快照' });
  await drawer.waitFor();
  await writer.press('Escape');
  await drawer.waitFor({ state: 'detached' });
}

async function openWindow({ program, page, roll, one }: Writer) {
  if (roll(2) === 0) {
    const relPath = `正文/${one(CHAPTERS)}.md`;
    answered(await page.evaluate((relPath) => novelApi!.window.openPopout({ relPath }), relPath));
  } else {
    answered(await page.evaluate((book) => novelApi!.window.openBoardPopout(book), book));
  }
  const popout = await program.popout('popout');
  await popout.locator('.cm-content, .react-flow__pane').first().waitFor();
  await popout.evaluate(() => void novelApi!.window.close());
  await program.until('closed window', () => popout.isClosed());
}

async function askAssistant({ page, model, one }: Writer) {
  model.requests.length = 0;
  model.script.push({ toolCalls: [{ name: 'book_read_file', args: { path: '人物/温伯.md' } }] });
  model.script.push({ thinking: '他是谁？', text: ['他是**守灯塔**的老人，', one(PHRASES)] });
  const state = answered(
    await page.evaluate((book) => novelApi!.assistant.send({ ...book, text: '温伯是谁？' }), book),
  );
  if (state.lastError) throw new Error(state.lastError.message);
  if (state.activeThread.messages.length < ENOUGH) return;
  answered(await page.evaluate((book) => novelApi!.assistant.newThread(book), book));
  const threadId = state.activeThreadId;
  answered(await page.evaluate((request) => novelApi!.assistant.deleteThread(request), { ...book, threadId }));
}

async function stopAssistant({ program, page, model }: Writer) {
  model.requests.length = 0;
  model.script.push({ text: '塔里有一百零七级台阶，', hold: new Promise(() => {}) });
  const ended = page.evaluate((book) => novelApi!.assistant.send({ ...book, text: '数一数台阶' }), book);
  await program.until('question to the model', () => model.chats.length > 0);
  answered(await page.evaluate((book) => novelApi!.assistant.stop(book), book));
  answered(await ended);
}

async function expand({ page, model, roll, one }: Writer) {
  const chapterText = '雨下了一夜。((写雨夜))\n天亮了。\n';
  const request = { ...book, requestId: `soak-${roll(1e9)}`, chapterText, from: 6, to: 13, prompt: '写雨夜' };
  model.script.push({ text: ['刀光一闪，', one(PHRASES)] });
  answered(await page.evaluate((request) => novelApi!.expansion.generate(request), request));
}

async function changeCards({ page, roll, one }: Writer) {
  const { cards } = answered(await page.evaluate((book) => novelApi!.cards.list(book), book));
  if (cards.length >= ENOUGH) {
    // The board loses its places with them.
    const { id } = one(cards);
    answered(await page.evaluate((request) => novelApi!.cards.delete(request), { ...book, id }));
    return;
  }
  const input = {
    id: one([undefined, cards[0]?.id]),
    title: '潮汐表',
    content: one(PHRASES),
    color: one(BOOK_CARD_COLORS),
  };
  const { card } = answered(await page.evaluate((request) => novelApi!.cards.upsert(request), { ...book, input }));
  const position = { x: roll(2000), y: roll(2000) };
  const placement = { id: `place-${roll(ENOUGH)}`, cardId: card.id, position };
  const ops = [{ op: 'upsertPlacement' as const, placement }];
  answered(await page.evaluate((request) => novelApi!.board.patch(request), { ...book, ops }));
}

async function changeHints({ page, one }: Writer) {
  const { items } = answered(await page.evaluate((book) => novelApi!.foreshadow.list(book), book));
  const old = items.length >= ENOUGH && one(items);
  if (old) {
    answered(await page.evaluate((request) => novelApi!.foreshadow.delete(request), { ...book, id: old.id }));
    return;
  }
  const input = { relPath: `正文/${one(CHAPTERS)}.md`, anchorText: one(PHRASES), note: '后面要还' };
  const { item } = answered(await page.evaluate((request) => novelApi!.foreshadow.upsert(request), { ...book, input }));
  const change = { ...book, id: item.id, status: one(['open', 'resolved'] as const) };
  answered(await page.evaluate((request) => novelApi!.foreshadow.toggleStatus(request), change));
}

async function mountFolder({ program, page }: Writer) {
  const rootPath = join(program.home, '资料');
  const { mount } = answered(
    await page.evaluate((rootPath) => novelApi!.kb.pickAndAddMount({ rootPath, enabledByDefault: true }), rootPath),
  );
  const { hits } = answered(await page.evaluate(() => novelApi!.kb.search({ query: '礁石' })));
  if (hits.length === 0) throw new Error('nothing found in a folder that was just mounted');
  answered(await page.evaluate((mountId) => novelApi!.kb.removeMount({ mountId }), mount!.id));
}

async function readWork({ program, page }: Writer) {
  const file = join(program.home, '旧书.txt');
  const { workId } = answered(await page.evaluate((file) => novelApi!.reference.importFile(file), file));
  const { hits } = answered(await page.evaluate(() => novelApi!.reference.search({ query: '灯笼' })));
  if (hits.length === 0) throw new Error('nothing found in a work that was just imported');
  answered(await page.evaluate((workId) => novelApi!.reference.deleteWork(workId), workId));
}

async function connectFolder({ program, page }: Writer) {
  const input = { kind: 'local-data' as const, rootPath: join(program.home, '资料') };
  const { connector } = answered(await page.evaluate((input) => novelApi!.kbConnector.add(input), input));
  answered(await page.evaluate((id) => novelApi!.kbConnector.remove({ id }), connector.id));
}

async function bringSkill({ program, page }: Writer) {
  const folder = join(program.home, 'skill');
  const { imported } = answered(await page.evaluate((folder) => novelApi!.skills.importPath(folder), folder));
  answered(await page.evaluate((skillId) => novelApi!.skills.delete({ skillId }), imported.id));
}

async function exportBook({ page, one }: Writer) {
  const request = { ...book, bookTitle: '退潮以后', format: one(EXPORT_FORMATS) };
  const { canceled, chapterCount } = answered(await page.evaluate((request) => novelApi!.export.run(request), request));
  if (canceled || chapterCount < CHAPTERS.length) throw new Error(`exported ${chapterCount} chapters`);
}

async function makeDocument({ page, roll }: Writer) {
  const relPath = `设定/灯塔${roll(1e6)}.md`;
  const made = answered(await page.evaluate((relPath) => novelApi!.file.create({ relPath }), relPath));
  answered(await page.evaluate((relPath) => novelApi!.file.delete(relPath), made.relPath));
}

async function readFigures({ page }: Writer) {
  answered(await page.evaluate((book) => novelApi!.book.getWritingStats(book), book));
  answered(await page.evaluate((book) => novelApi!.graph.getEntityGraph(book), book));
  answered(await page.evaluate(() => novelApi!.workspace.search({ query: '灯' })));
}
