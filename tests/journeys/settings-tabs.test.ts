import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

let program: Program;
let page: Page;
let dialog: Locator;
beforeAll(async () => {
  program = Program.start({ vault: { '退潮以后/正文/第1章.md': '雪落了一夜。' } });
  page = await program.mainPage();
  await page.getByTitle('打开《退潮以后》').click();
  await page.locator('.cm-content').waitFor();
  await page.getByRole('button', { name: /设置/ }).first().click();
  dialog = page.getByRole('dialog', { name: '创作设置中心' });
});
afterAll(() => program?.stop());

const openTab = (name: string) => dialog.getByRole('tab', { name }).click();

test('a theme is there at once, and every tab can be read by everybody', async () => {
  await openTab('外观与通用');
  await dialog.getByRole('radio', { name: '暗夜岫檀铃' }).click();
  await expect.poll(() => page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
  await dialog.getByRole('radio', { name: '岫檀铃蓝' }).click();
  for (const [tab, text] of Object.entries({
    外观与通用: '软件主题色卡',
    'AI 引擎': '默认模型分配',
    模式与技能: '多层级大纲与爽点节奏',
    编辑器: '稿纸排版舒适度',
    关于与更新: '更新下载源策略',
  })) {
    await openTab(tab);
    await dialog.getByText(text).first().waitFor();
    // The tab's colours fade in.
    await expect.poll(() => seriousFaults(page), { timeout: 10_000 }).toEqual([]);
  }
});

test('the paper follows its settings, and a goal may be typed digit by digit', async () => {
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
  await goal.blur();
  await expect.poll(() => goal.inputValue()).toBe('6000');
});

test('a tool of the writer’s own is added, and refused under the name of a known one', async () => {
  await openTab('AI 引擎');
  await dialog.getByRole('button', { name: '添加工具' }).click();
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
