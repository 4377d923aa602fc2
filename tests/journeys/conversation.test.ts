/*
 * A writer's conversation with the assistant is played here in one program with one stub model,
 * both started once and kept for all tests. The tests must therefore run in order: the chapter,
 * the threads, the chosen model and the focus left by one are the ground for the next, and several
 * tidy up for that reason. Replies are queued in `model.script`, sent for with `ask`, awaited
 * among the `.reply` elements, and compared with the requests in `model.chats` or with the chapter
 * on disk. `held` keeps an answer unfinished while the writer does something else.
 */
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { StubModelServer } from '../stub-model-server';
import { heardFrom, seriousFaults } from './accessibility';
import { Program } from './harness';

const CHAPTER = '退潮以后/正文/第12章 借灯.md';
/**
 * Later checks depend on the end of this text: what is typed with Control+End comes after the
 * closing quotation mark and the line break.
 */
const TEXT = '“我不点灯，”她终于说，“我只上去看一眼。”\n';

let model: StubModelServer;
let program: Program;
let page: Page;

/**
 * `exact` matters because one name may be contained in another, and a looser match would find
 * several buttons.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = () => page.getByRole('textbox', { name: '消息' });
const replies = () => page.locator('.reply');
const shot = async (name: string) => {
  // Pictures are taken only when `SHOTS` names a folder. They are not compared with anything.
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
};

/** A promise and what resolves it. */
function held(): [Promise<void>, () => void] {
  // The promise runs its callback at once, so `release` is already the real resolver when the pair
  // is returned. The empty function only satisfies the compiler.
  let release = () => {};
  return [new Promise<void>((resolve) => (release = resolve)), () => release()];
}

async function ask(text: string): Promise<void> {
  await field().click();
  // The whole text arrives as one input without key presses, so no menu or shortcut reacts to
  // single letters on the way.
  await page.keyboard.insertText(text);
  await page.keyboard.press('Enter');
}

beforeAll(async () => {
  model = await StubModelServer.start();
  program = Program.start({ vault: { [CHAPTER]: TEXT, '退潮以后/人物/温伯.md': '守灯塔的老人。\n' } });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.evaluate(async (connection) => {
    // The third name is there for its length: a later test checks that the open list of models
    // still ends inside the window.
    const enabledModels = ['stub-large', 'stub-small', 'stub-with-a-name-that-is-longer-than-the-panel'];
    const models = { defaultModel: 'stub-large', enabledModels };
    await novelApi!.settings.saveApiConnection({ ...connection, ...models, applyTo: 'both' });
  }, model.connection);
  await page.getByText('退潮以后').first().click();
  await page.locator('.cm-content').waitFor();
});
afterAll(async () => {
  // The `?.` lets this run when the start has failed before a variable was set, so the first error
  // is not hidden by a second one.
  await program?.stop();
  await model?.close();
});

test('the next question is typed while an answer streams, and stays when it ends', async () => {
  await shot('empty');
  // A draft is typed first so that undo has something to return to: the suggested question
  // replaces it, and Control+Z must bring back `潮水`.
  await field().pressSequentially('潮水');
  await page.getByRole('button', { name: /^检查我最近写完的设定/ }).click();
  expect(await field().inputValue()).toMatch(/^检查我最近写完的设定/);
  // Whoever has chosen a question goes on with it, or with the former one.
  await page.keyboard.press('Control+z');
  expect(await field().inputValue()).toBe('潮水');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  expect(await field().inputValue()).toBe('');
  // Listening starts before the question is sent. The answer comes in two pieces but must be
  // announced once, whole and without its Markdown asterisks.
  const heard = await heardFrom(page);
  const [rest, release] = held();
  model.script.push({ thinking: '他为什么不上塔？', text: ['他不是不肯，', '是**上不去**。'], hold: rest });
  await ask('温伯为什么不上塔？');
  await replies().getByText('是上不去。').waitFor();
  expect(await field().inputValue()).toBe('');
  // Typed without a click, so the focus must still be in the field after sending. The Enter that
  // follows must not send while the first answer is streaming: the text stays and there is one
  // reply.
  await page.keyboard.type('那阿葵呢？');
  await page.keyboard.press('Enter');
  await shot('live');
  release();
  await button('复制回复').waitFor();
  await shot('answered');
  expect(await field().inputValue()).toBe('那阿葵呢？');
  expect(await replies().count()).toBe(1);
  expect(await heard.jsonValue()).toEqual(['他不是不肯，是上不去。']);
  // What is copied is pasted where the writer was.
  await button('复制回复').click();
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('消息');
  expect(await seriousFaults(page)).toEqual([]);
});

test('a stopped answer keeps what was written, and the next one comes from another model that knows of it', async () => {
  // The previous test leaves its unsent question in the field.
  await field().fill('');
  // This promise never resolves, so the answer can end only by being stopped.
  model.script.push({ text: ['塔里有一百零七级台阶，'], hold: new Promise(() => {}) });
  await ask('数一数台阶');
  await replies().getByText('塔里有一百零七级台阶，').waitFor();
  await button('停止生成').click();
  await replies().getByText('[已中断').waitFor();
  // The request itself must be broken off, not merely hidden on the page.
  expect(model.chats.at(-1)!.aborted).toBe(true);
  // The button has gone, and the next keys belong to the message.
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('消息');
  await button('关闭助手错误提示').click();

  const models = page.getByRole('combobox', { name: '助手模型' });
  await models.click();
  const list = await page.getByRole('listbox', { name: '助手模型' }).boundingBox();
  expect(list!.x + list!.width).toBeLessThan(1400);
  await page.getByRole('option', { name: '手动输入模型…' }).click();
  const typed = page.getByLabel('输入模型 ID');
  // Typed through the keyboard and not into a located field, which shows that the manual entry
  // took the focus by itself. Escape then gives it up without choosing `stub-tiny`.
  await page.keyboard.type('stub-tiny');
  expect(await typed.inputValue()).toBe('stub-tiny');
  await typed.press('Escape');
  // The list has the focus again.
  await page.keyboard.press('Enter');
  const heard = await heardFrom(page);
  // One step down from `stub-large`, the current model, is `stub-small`. Listening began just
  // before, so the announcement holds that name alone.
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await expect.poll(() => heard.jsonValue()).toEqual(['stub-small']);
  await page.getByText(/^已切换至 .*stub-small.* · 发送消息将自动交接前序上下文$/).waitFor();
  await shot('handoff');
  model.script.push({ text: '接着数。' });
  await ask('接着数');
  await replies().getByText('接着数。').waitFor();
  await page.getByTitle('点击查看交接摘要').click();
  await shot('handed-over');
  expect(model.chats.at(-1)!.body).toMatchObject({ model: 'stub-small' });
  // The words come from the stopped answer of the other model, so an interrupted reply must be
  // part of what is handed over.
  expect(JSON.stringify(model.chats.at(-1)!.body)).toContain('一百零七级');
  expect(await page.getByText('待交接上下文').count()).toBe(0);
  expect(await seriousFaults(page)).toEqual([]);
});

test('an input method chooses its words in the question, and a file and a command are picked by keys', async () => {
  // Input method events are sent through the DevTools protocol, because the `keyboard` of
  // Playwright has no composition in steps.
  const session = await page.context().newCDPSession(page);
  await field().click();
  for (const text of ['w', 'wen', '温']) {
    await session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  }
  // The key that takes the word: the input method keeps it, and the page hears only of "Process".
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 });
  await session.send('Input.insertText', { text: '温' });
  expect(await field().inputValue()).toBe('温');
  // Compared further down, to prove that neither the Enter nor the Tab of the input method sent
  // anything.
  const asked = model.chats.length;

  await page.keyboard.type('伯见过@');
  await page.getByRole('listbox', { name: '引用本书文件' }).waitFor();
  await shot('mention');
  // On a Mac the page hears of every key that chooses a word. "m" is found in the names of all files.
  await session.send('Input.imeSetComposition', { text: 'm', selectionStart: 1, selectionEnd: 1 });
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Tab', windowsVirtualKeyCode: 229 });
  // Had that Tab picked a file, the text would already hold a path. Now `温` narrows the list, and
  // the real Tab below inserts `人物/温伯.md` with a blank after it.
  await session.send('Input.insertText', { text: '温' });
  await page.keyboard.press('Tab');
  await page.keyboard.type('吗');
  expect(await field().inputValue()).toBe('温伯见过@人物/温伯.md 吗');
  expect(model.chats).toHaveLength(asked);
  // Going to another panel and back must keep both the question and its link to the file: the next
  // request has to contain the file's text.
  for (const panel of ['参考书架与本地资料检索', 'AI 创作助手']) await page.getByTitle(panel, { exact: true }).click();
  await field().press('Enter');
  await expect.poll(() => JSON.stringify(model.chats.at(-1)!.body)).toContain('守灯塔的老人');
  await page.getByText('@人物/温伯.md', { exact: true }).waitFor();
  await button('发送消息').waitFor();

  await page.keyboard.type('/st');
  // Some input methods of macOS take a letter back and end there, without the `input` event of other ones.
  await session.send('Input.imeSetComposition', { text: 'm', selectionStart: 1, selectionEnd: 1 });
  await page.evaluate(() => {
    // Caught on the window in the capture phase, the next `input` event stops before any listener
    // of the page further in. `once` removes the trap after that single event.
    addEventListener('input', (event) => event.stopImmediatePropagation(), { once: true, capture: true });
  });
  await session.send('Input.imeSetComposition', { text: '', selectionStart: 0, selectionEnd: 0 });
  await page.getByRole('listbox', { name: '斜杠指令菜单' }).waitFor();
  await shot('slash');
  expect(await seriousFaults(page)).toEqual([]);
  // The first Enter takes the command from the menu, the second one sends it.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await page.getByText('系统状态').waitFor();
  expect(await field().inputValue()).toBe('');
});

test('an input method that begins the next question while the last one is being sent keeps its letters', async () => {
  const session = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  await ask('潮水几点退？');
  // Composition starts right after the Enter, before the question has appeared above. When it
  // does, the field is emptied of the sent text, and this must not take the new letters along.
  for (const text of ['n', 'na']) await compose(text);
  await page.locator('.ask').getByText('潮水几点退？').waitFor();
  await compose('nali');
  await session.send('Input.insertText', { text: '哪里' });
  await expect.poll(() => field().inputValue()).toBe('哪里');
  // The send button is back once the answer is over. Waiting for it keeps the next question from
  // falling into a running answer.
  await button('发送消息').waitFor();
  await field().fill('');

  // Another panel takes the place of the field, by a key.
  await ask('潮水几点涨？');
  await compose('n');
  await page.locator('.ask').getByText('潮水几点涨？').waitFor();
  for (const panel of ['卡片', '助手']) {
    // A click made by script moves no focus, so the field is still composing when its panel is
    // replaced.
    await button(panel).evaluate((opener: HTMLElement) => opener.click());
  }
  await expect.poll(() => field().inputValue()).toBe('n');
  await button('发送消息').waitFor();
  await field().fill('');
});

test('with the permission of the writer the assistant changes a chapter, and the change is taken back', async () => {
  // The permission tests begin in a new thread, where the chapter is read-only by default.
  await button('新建对话线程').click();
  await page.getByText('默认不直接修改正文。').waitFor();
  await button('正文只读').click();
  await shot('permit');
  expect(await seriousFaults(page)).toEqual([]);
  await button('确认开启编辑正文').click();
  await button('允许改正文').waitFor();
  // In pinyin the question has blanks, which would take the permission back.
  await field().and(page.locator(':focus')).waitFor();

  // The path is relative to the book, so it lacks the `退潮以后/` that `CHAPTER` has in the vault.
  const args = { path: '正文/第12章 借灯.md', target: '看一眼', replacement: '看一看' };
  model.script.push({ toolCalls: [{ name: 'book_patch_file', args }] }, { text: '改好了。' });
  await page.locator('.cm-content').click();
  await page.keyboard.press('Control+End');
  // Typed just before the question, so the patch meets a chapter that has changed in the editor.
  // The file must end up with both the typed sentence and the replacement.
  await page.keyboard.type('灯灭了。');
  await ask('改一个字');
  await replies().getByText('改好了。').waitFor();
  await shot('changed');
  expect(program.read(CHAPTER)).toContain('看一看。”\n灯灭了。');
  await page.getByTitle('在主编辑器中打开 正文/第12章 借灯.md').click();
  await page.locator('.cm-content:focus').waitFor();
  await button('撤回').click();
  // Only the replacement is taken back: `看一看` becomes `看一眼` again, while `灯灭了。` stays.
  await expect.poll(() => program.read(CHAPTER)).toContain('看一眼。”\n灯灭了。');
  await button('允许改正文').click();
  await button('正文只读').waitFor();
});

test('what is typed in a chapter outlives a change by the assistant and its taking back', async () => {
  await button('正文只读').click();
  await button('确认开启编辑正文').click();
  await button('允许改正文').waitFor();
  const change = (target: string, replacement: string) => ({
    toolCalls: [{ name: 'book_patch_file', args: { path: '正文/第12章 借灯.md', target, replacement } }],
  });
  const typeAtEnd = async (text: string) => {
    await page.locator('.cm-content').click();
    await page.keyboard.press('Control+End');
    await page.keyboard.type(text);
  };

  // The chapter goes from `看一眼` to `看一看`. Undoing is then refused, because the writer has typed
  // after the change and that text would be at risk.
  model.script.push(change('一眼', '一看'), { text: '第一处改好了。' });
  await ask('再改一个字');
  await replies().getByText('第一处改好了。').waitFor();
  await expect.poll(() => page.locator('.cm-content').innerText()).toContain('一看');
  await typeAtEnd('潮水退了。');
  await button('撤回').last().click();
  await page.getByText(/已中止撤回以保护后续手写内容/).waitFor();
  expect(program.read(CHAPTER)).toContain('一看。”\n灯灭了。潮水退了。');

  const [rest, release] = held();
  // The reply shows its text and is then held, with the tool call in the same reply. That leaves
  // time to type the first half of a sentence before the patch.
  model.script.push({ text: '我来改。', hold: rest, ...change('一看', '一瞧') }, { text: '第二处改好了。' });
  await ask('再改一处');
  await replies().getByText('我来改。').waitFor();
  await typeAtEnd('她还');
  release();
  // The pause of 100 ms between keys spreads the second half over the time in which the patch is
  // made.
  await page.keyboard.type('在看。', { delay: 100 });
  await replies().getByText('第二处改好了。').waitFor();
  await button('撤回').last().click();
  // This time the undo goes through: `一瞧` returns to `一看`, and both halves of `她还在看。` are kept.
  await expect.poll(() => program.read(CHAPTER)).toContain('一看。”\n灯灭了。潮水退了。她还在看。');
  await button('允许改正文').click();
  await button('正文只读').waitFor();
});

test('whoever gives the assistant another role goes on with the question, not with the chapter', async () => {
  await page.locator('.cm-content').click();
  await button('自由协作').click();
  // The role already in use is chosen again. Even without a change the focus has to go to the
  // question.
  await page.getByRole('option', { name: '自由协作' }).click();
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('消息');
  // The same after a look into the settings, or a press on the switch beside the role.
  await page.getByTitle('打开创作设置中心').click();
  await page.getByRole('tab', { name: 'API 接口' }).waitFor();
  await page.keyboard.press('Escape');
  await field().and(page.locator(':focus')).waitFor();
  // Two presses, off and on again, so the switch ends as it was found.
  for (const title of [/^已开启知识库优先/, /^已暂停知识库优先/]) await page.getByTitle(title).click();
  await field().and(page.locator(':focus')).waitFor();
  await page.getByRole('combobox', { name: '助手模型' }).click();
  await page.getByRole('option', { name: 'stub-large' }).click();
  await field().and(page.locator(':focus')).waitFor();
  await page.getByRole('combobox', { name: '助手模型' }).click();
  await page.getByRole('option', { name: '手动输入模型…' }).click();
  await button('应用模型').click();
  await field().and(page.locator(':focus')).waitFor();
  // So does who presses beside the buttons.
  await page.locator('.cm-content').click();
  // The point lies beside the buttons, on the bar itself. The editor was clicked first so that the
  // focus really has to move.
  await page.locator('.composer-with').click({ position: { x: 260, y: 10 } });
  await field().and(page.locator(':focus')).waitFor();
});

test('a passage is also quoted from a window of its own', async () => {
  await page.getByTitle('弹出为独立副窗口').first().click();
  const popout = await program.popout('popout?file=');
  await popout.locator('.cm-line').first().click();
  await popout.keyboard.press('Alt+l');
  await popout.getByText('已投递 L1 选区到右侧助手').waitFor();
  // The button is in the main window, which shows that the passage crossed over from the other
  // one. Removing it also keeps the quotation out of later questions.
  await button('移除选区附件').click();
  await popout.close();
});

test('a passage that is dragged into the question stays in the chapter', async () => {
  const passage = page.locator('.cm-line').first();
  const text = await passage.innerText();
  await passage.click();
  // Selects the whole line. The press that follows must land inside this selection, or it would
  // begin a new one instead of a drag.
  for (const key of ['Home', 'Shift+End']) await page.keyboard.press(key);
  const [from, to] = [(await passage.boundingBox())!, (await field().boundingBox())!];
  await page.mouse.move(from.x + 60, from.y + 12);
  await page.mouse.down();
  // A jump would select up to there.
  await page.mouse.move(from.x + 66, from.y + 12);
  await page.mouse.move(to.x + 60, to.y + 12, { steps: 5 });
  await page.mouse.up();
  expect((await field().inputValue()).trim()).toBe(text);
  // The drop copies: a drag inside an editor usually moves the text, and the chapter would lose
  // its line.
  expect(await passage.innerText()).toBe(text);
  await field().fill('');
});

test('what a model writes is text, whatever it holds', async () => {
  const text =
    '<img src=x onerror="document.title=1"> [网页](https://a.test) ![图](https://a.test/b.png)\n\n| 日子 | 低潮 |\n| - | - |\n| 初三 | 03:26 |\n\n1. 一\n2. 二\n\n```\n代码\n```';
  model.script.push({ text, delay: 300 });
  await field().fill('画一张表');
  // Both presses fall on the same spot while the answer is delayed by 300 ms. The second must not
  // cost the writer the reply.
  await button('发送消息').dblclick({ delay: 100 });
  await replies().getByText('<img src=x').waitFor();
  await shot('markdown');
  const shown = replies().last();
  // Neither the HTML tag nor the Markdown image may become an element that loads something. Links
  // and tables are still rendered.
  expect(await shown.locator('img').count()).toBe(0);
  expect(await shown.locator('a').first().getAttribute('target')).toBe('_blank');
  expect(await shown.locator('td').allTextContents()).toEqual(['初三', '03:26']);
});

test('whoever reads further up is left there while an answer comes, and brought back by the next question', async () => {
  const [rest, release] = held();
  // Sixty paragraphs make the list longer than its panel, and the delay before the last line
  // leaves time to scroll up.
  model.script.push({ text: ['第一行\n\n'.repeat(60), '最后一行'], delay: 300, hold: rest });
  await ask('写长一点');
  await page.getByText('第一行').first().waitFor();
  const list = page.locator('.timeline');
  await list.hover();
  await page.mouse.wheel(0, -600);
  await button('回到最新').waitFor();
  const top = await list.evaluate((element) => element.scrollTop);
  await replies().getByText('最后一行').waitFor();
  // The new line must not move the reader, so the position is compared exactly with the one before
  // it arrived.
  expect(await list.evaluate((element) => element.scrollTop)).toBe(top);
  await shot('scrolled');
  // The pixels below the visible part. Zero is the very end, and the checks allow less than 2
  // because scroll positions can be fractions.
  const hidden = () => list.evaluate((each) => each.scrollHeight - each.scrollTop - each.clientHeight);
  await button('回到最新').click();
  await expect.poll(hidden).toBeLessThan(2);
  release();
  await button('发送消息').waitFor();

  await list.hover();
  await page.mouse.wheel(0, -600);
  await button('回到最新').waitFor();
  await ask('再短一点');
  await expect.poll(hidden).toBeLessThan(2);
  await button('发送消息').waitFor();
});

test('whoever reads the end still sees it beside a long question', async () => {
  await page.keyboard.press('F11');
  // F11 takes the assistant off the page. The second press builds it anew, so the list has to find
  // its end without earlier scrolling.
  await field().waitFor({ state: 'detached' });
  await page.keyboard.press('F11');
  const list = page.locator('.timeline');
  const hidden = () => list.evaluate((each) => Math.round(each.scrollHeight - each.scrollTop - each.clientHeight));
  const height = await list.evaluate((each) => each.clientHeight);
  await page.waitForTimeout(500);
  await field().fill('一行又一行\n'.repeat(20));
  // Waits until the growing field has really taken more than 100 pixels from the list. Checked
  // earlier, the end could be in view merely because nothing had moved yet.
  await expect.poll(() => list.evaluate((each) => each.clientHeight)).toBeLessThan(height - 100);
  await expect.poll(hidden).toBeLessThan(2);
  await field().fill('');
});

test('a double click deletes one conversation, and blanks that are typed then delete no other', async () => {
  const threads = page.getByRole('combobox', { name: '切换助手对话线程' });
  for (const question of ['留下的问题', '不要的问题']) {
    await button('新建对话线程').click();
    await page.getByText('默认不直接修改正文。').waitFor();
    await ask(question);
    await replies().getByText('OK').waitFor();
    await button('发送消息').waitFor();
  }
  // Each press lasts 200 ms, so the second click may come when the first thread is already gone.
  // It must not delete the one that takes its place.
  await button('删除当前对话线程').dblclick({ delay: 200 });
  await expect.poll(() => threads.innerText()).toContain('留下的问题');
  await page.waitForTimeout(300);
  // A blank presses a focused button. If the focus were still on the delete button, these two
  // would remove another thread instead of reaching the field.
  await page.keyboard.type('  ');
  expect(await field().inputValue()).toBe('  ');
  expect(await threads.innerText()).toContain('留下的问题');
  await button('删除当前对话线程').click();
  await expect.poll(() => threads.innerText()).not.toContain('留下的问题');
});

test('in a low window a long question keeps its buttons, also when nothing was asked yet', async () => {
  await page.setViewportSize({ width: 960, height: 640 });
  await button('新建对话线程').click();
  await page.getByText('默认不直接修改正文。').waitFor();
  await field().fill('写一段很长的问题，\n'.repeat(30));
  // The lower edge of the send button, measured against the window height of 640 set above.
  const bottom = () => button('发送消息').evaluate((element) => element.getBoundingClientRect().bottom);
  await expect.poll(bottom).toBeLessThan(640);
  await field().fill('');
  await page.setViewportSize({ width: 1400, height: 880 });
  // Removes the empty thread, so that the last test finds the long answer again.
  await button('删除当前对话线程').click();
});

const isInView = (locator: Locator) =>
  locator.evaluate((element) => {
    // Checks height only: the element must lie entirely between the upper and lower edges of the
    // list.
    const { top, bottom } = element.getBoundingClientRect();
    const view = element.closest('.timeline')!.getBoundingClientRect();
    return top >= view.top && bottom <= view.bottom;
  });

test('a summary that takes long is shown, and can be stopped', async () => {
  // The end of the long answer from the scrolling test, which must still be in the current thread.
  const last = replies().getByText('最后一行');
  model.script.push({ hold: new Promise(() => {}) });
  await ask('/compact');
  await page.keyboard.press('Enter');
  await page.getByText('正在压缩会话…').waitFor();
  await expect.poll(() => isInView(page.getByText('正在压缩会话…'))).toBe(true);
  await shot('compacting');
  await button('停止生成').click();
  await page.getByText('已停止会话压缩').waitFor();
  await button('发送消息').waitFor();
  await shot('not-compacted');
  // The notice has gone after the stop, and the list must not be left scrolled away from the last
  // answer.
  expect(await isInView(last)).toBe(true);
});
