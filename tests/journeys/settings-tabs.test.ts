import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { lastingFolder } from '../temporary-folder';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

let program: Program;
let page: Page;
let dialog: Locator;
beforeAll(async () => {
  const home = lastingFolder();
  const [notes, records] = ['近海手记', '海岸地方志'].map((name) => join(home, name)) as [string, string];
  for (const folder of [notes, records]) mkdirSync(folder);
  writeFileSync(join(notes, '潮汐.md'), '退潮以后，礁石上留着盐。');
  writeFileSync(join(records, '北礁.md'), '北礁，旧称乌脊。');
  const library = join(home, 'documents/书库');
  const dialogs = [join(library, '退潮以后'), library, notes, records].map((path) => ({ path }));
  program = Program.start({ home, dialogs, vault: { '退潮以后/正文/第1章.md': '雪落了一夜。' } });
  page = await program.mainPage();
  await page.getByTitle('打开《退潮以后》').click();
  await page.locator('.cm-content').waitFor();
  // The smallest window.
  await page.setViewportSize({ width: 960, height: 640 });
  await page.getByRole('button', { name: /设置/ }).first().click();
  dialog = page.getByRole('dialog', { name: '创作设置中心' });
});
afterAll(() => program?.stop());

const openTab = (name: string) => dialog.getByRole('tab', { name }).click();

test('a theme is there at once, and every tab can be read by everybody', async () => {
  await openTab('外观与通用');
  await dialog.getByRole('radio', { name: '暗夜岫檀铃' }).click();
  await expect.poll(() => page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
  await page.keyboard.press('ArrowRight');
  await dialog.getByRole('radio', { name: '岫檀铃蓝', checked: true }).waitFor();
  for (const [tab, text] of Object.entries({
    外观与通用: '软件主题色卡',
    'AI 引擎': '默认模型分配',
    模式与技能: '多层级大纲与爽点节奏',
    编辑器: '稿纸排版舒适度',
    知识库: '尚未接入外部知识库',
    关于与更新: '更新下载源策略',
  })) {
    await openTab(tab);
    await dialog.getByText(text).first().waitFor();
    expect(await dialog.getByRole('tabpanel').evaluate((body) => body.scrollWidth - body.clientWidth)).toBe(0);
    // The tab's colours fade in.
    await expect.poll(() => seriousFaults(page), { timeout: 10_000 }).toEqual([]);
  }
});

test('a folder that is no library is refused, until the writer chooses another', async () => {
  await openTab('外观与通用');
  const refusal = dialog.getByText('所选目录为单部作品目录');
  const choose = dialog.getByRole('button', { name: '更换主书库目录' });
  await choose.click();
  await refusal.waitFor();
  await choose.click();
  await refusal.waitFor({ state: 'detached' });
});

test('the paper follows its settings, and a goal or a prefix may be typed letter by letter', async () => {
  await openTab('编辑器');
  const size = () => page.locator('.cm-content').evaluate((text) => getComputedStyle(text).fontSize);
  await dialog.getByRole('radio', { name: /宽松/ }).click();
  await expect.poll(size).toBe('18.5px');
  await dialog.getByRole('button', { name: '增大字号' }).click();
  await expect.poll(size).toBe('19px');
  await dialog.getByRole('button', { name: '恢复预设数值' }).click();
  await expect.poll(size).toBe('18.5px');

  const goal = dialog.getByLabel(/每日码字目标字数/);
  await goal.selectText();
  await page.keyboard.type('6000');
  await expect.poll(() => goal.inputValue()).toBe('6000');
  await goal.selectText();
  await page.keyboard.type('50');
  // The wheel leaves the field, and moves the page instead of the goal.
  await goal.hover();
  await page.mouse.wheel(0, 100);
  await expect.poll(() => goal.inputValue()).toBe('6000');

  const recognize = async (syntax: RegExp) => {
    await dialog.getByLabel('Alt+E 识别方式').click();
    await page.getByRole('option', { name: syntax }).click();
  };
  await recognize(/前缀括号/);
  const prefix = dialog.getByLabel('前缀触发词');
  for (const key of ['End', 'Backspace', 'Backspace']) await prefix.press(key);
  await page.keyboard.type('扩写');
  expect(await prefix.inputValue()).toBe('扩写');
  await recognize(/双括号/);

  const action = (place: number) => dialog.getByLabel(`快捷动作 ${place} 名称`);
  await action(1).fill('');
  await action(2).fill('查错');
  expect(await action(1).inputValue()).toBe('润色文笔');
});

test('a tool of the writer’s own is added, and refused under the name of a known one', async () => {
  await openTab('AI 引擎');
  await dialog.getByRole('button', { name: '添加工具' }).click();
  // The form's buttons lie over its lower end, but never over the field that one types in.
  const last = dialog.getByLabel('备注（选填）');
  await last.focus();
  const isInSight = (field: Element) => {
    const { left, bottom } = field.getBoundingClientRect();
    return document.elementFromPoint(left + 9, bottom - 9) === field;
  };
  await expect.poll(() => last.evaluate(isInSight)).toBe(true);
  const fill = (label: string, text: string) => dialog.getByLabel(label).fill(text);
  await fill('标识 ID', 'codex');
  await fill('显示名称', '灯下校对');
  await fill('可执行命令或路径', 'proofread');
  await dialog.getByRole('button', { name: '保存工具' }).click();
  await dialog.getByText('自定义 CLI 配置无效').waitFor();
  await fill('标识 ID', 'proof');
  await dialog.getByRole('button', { name: '保存工具' }).click();
  await dialog.getByRole('listitem').filter({ hasText: '灯下校对' }).getByText('未检测到').waitFor();
});

test('a creation mode of the writer’s own binds a skill, and a skill is switched off for one book', async () => {
  await openTab('模式与技能');
  await dialog.getByRole('button', { name: '新建自定义模式' }).click();
  await dialog.getByLabel('模式名称').fill('潮汐考据');
  await dialog.getByLabel('模式角色指引（注入系统上下文）').fill('先查本书设定。');
  await dialog.getByRole('checkbox', { name: /剧情推演/ }).check();
  await dialog.getByRole('button', { name: '保存配置' }).click();
  await dialog.getByText('已保存创作模式「潮汐考据」配置。').waitFor();
  const mode = dialog.getByRole('listitem').filter({ hasText: '潮汐考据' });
  await mode.getByText('剧情推演、卡文分诊与场景精修').waitFor();

  await dialog.getByRole('combobox', { name: '多层级大纲与爽点节奏 本书启用策略' }).click();
  await page.getByRole('option', { name: '本书禁用' }).click();
  const skill = dialog.getByRole('listitem').filter({ hasText: 'preset-story-outline' });
  await skill.getByText('已停用').waitFor();
});

test('a folder joins the reference shelf, for one book only', async () => {
  await openTab('知识库');
  await dialog.getByRole('button', { name: '拖入或点击挂载本地参考书或资料文件夹' }).click();
  await dialog.getByText('已挂载参考书架目录「近海手记」（共索引 1 份文档）。').waitFor();
  const folder = dialog.getByRole('listitem').filter({ hasText: '近海手记' });
  await folder.getByText('当前作品未启用').waitFor();
  await folder.getByRole('combobox', { name: '近海手记 本书启用策略' }).click();
  await page.getByRole('option', { name: '仅本书强制启用' }).click();
  await folder.getByText('当前作品生效').waitFor();
});

test('a connected folder gets a guide at once, and what the writer makes of it is kept', async () => {
  await dialog.getByRole('button', { name: '挂载目录 / SQLite' }).click();
  await dialog.getByRole('button', { name: '添加并识别适配' }).click();
  // It stands above the form, which has been scrolled to the top.
  const refusal = dialog.getByText('请先选择或拖入本地目录或 .sqlite / .db 文件。');
  const isInView = () =>
    refusal.evaluate(
      (note) => note.getBoundingClientRect().top > note.closest('[role=tabpanel]')!.getBoundingClientRect().top,
    );
  await expect.poll(isInView).toBe(true);
  await dialog.getByRole('button', { name: '选目录' }).click();
  await expect.poll(() => dialog.getByLabel('本地路径').inputValue()).toContain('海岸地方志');
  await dialog.getByRole('button', { name: '添加并识别适配' }).click();
  await dialog.getByText('已完成「海岸地方志」识库建档（结构探查生成）。').waitFor();
  const guide = dialog.getByLabel(/《知识库调用指南》（自动注入/);
  expect(await guide.inputValue()).toContain('海岸地方志');
  await guide.fill('查地名先搜旧称。');
  await dialog.getByRole('button', { name: '保存指南' }).click();
  await dialog.getByText('已保存「海岸地方志」《调用指南》。').waitFor();
  await openTab('编辑器');
  await openTab('知识库');
  await dialog.getByRole('button', { name: '调用指南' }).click();
  await expect.poll(() => guide.inputValue()).toBe('查地名先搜旧称。\n');
});

test('whatever names the settings opens the tab that it speaks of', async () => {
  const leadsTo = async (hint: Locator, tab: string) => {
    await hint.click();
    await dialog.getByRole('tab', { name: tab, selected: true }).waitFor();
    await dialog.getByRole('button', { name: '关闭创作设置中心' }).click();
  };
  await dialog.getByRole('button', { name: '关闭创作设置中心' }).click();
  await page.setViewportSize({ width: 1400, height: 880 });
  await leadsTo(page.getByTitle('打开模型与助手设置中心'), 'API 接口');
  await leadsTo(page.getByTitle('管理外部知识库直连与参考书架'), '知识库');
  await page.getByRole('button', { name: /自由协作/ }).click();
  await leadsTo(page.getByRole('button', { name: '管理模式与技能…' }), '模式与技能');

  await page.getByRole('textbox', { name: '消息' }).fill('第1章里雪下了多久？');
  await page.keyboard.press('Enter');
  await leadsTo(page.getByRole('button', { name: '去配置' }), 'API 接口');
  await page.getByRole('button', { name: '去配置' }).waitFor({ state: 'detached' });

  await page.locator('.cm-content').click();
  await page.keyboard.type('((写雪))');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Alt+Shift+E');
  await page.getByRole('button', { name: /附加知识库写作技巧/ }).click();
  await page.getByPlaceholder(/检索已启用知识库/).fill('没有这样的卡片');
  await leadsTo(page.getByRole('button', { name: '在设置中挂载本地知识库文件夹' }), '知识库');
});
