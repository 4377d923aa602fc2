import type { Page } from 'playwright-core';
import { answered } from '../answered';
import type { Program } from '../journeys/harness';
import type { StubModelServer } from '../stub-model-server';

export const BOOKS = ['退潮以后', '青峦记', '夜航'];
export const CHAPTERS = ['第1章 借灯', '第2章 澄口镇', '第3章 火也行', '第4章 归人'];

/** The person at the window. Every action begins and ends with a book on the screen and nothing over it. */
export class Writer {
  constructor(
    readonly program: Program,
    readonly page: Page,
    readonly model: StubModelServer,
  ) {}

  /** A number below n by chance. */
  roll: (n: number) => number = () => 0;

  readonly one = <T>(things: readonly T[]): T => things[this.roll(things.length)]!;
  readonly button = (name: string) => this.page.getByRole('button', { name, exact: true });
  readonly press = async (...keys: string[]) => {
    for (const key of keys) await this.page.keyboard.press(key);
  };

  async settleIn(): Promise<void> {
    this.page.setDefaultTimeout(15_000);
    await this.page.setViewportSize({ width: 1400, height: 880 });
    answered(
      await this.page.evaluate(
        (connection) => novelApi!.settings.saveApiConnection({ ...connection, applyTo: 'both' }),
        this.model.connection,
      ),
    );
    await this.openBook(BOOKS[0]!);
  }

  async openBook(title: string): Promise<void> {
    await this.button('书架').click();
    await this.page.getByTitle(`打开《${title}》`).click();
    await this.openChapter(CHAPTERS[0]!);
  }

  async openChapter(name: string): Promise<void> {
    await this.page.getByRole('treeitem', { name }).click();
    await this.page.locator('[role=tab][aria-selected=true]', { hasText: name }).waitFor();
    await this.page.locator('.cm-content:visible').first().waitFor();
  }

  /** Closes one tab, usually not that of the first chapter. Returns whether there was one. */
  async closeTab(tabs = /^关闭标签页 (?!第1章)/): Promise<boolean> {
    const closer = this.page.getByLabel(tabs).first();
    const label = await closer.getAttribute('aria-label', { timeout: 100 }).catch(() => null);
    if (label === null) return false;
    await closer.click();
    const save = this.button('保存并关闭');
    // A book that was just opened may still get the tabs of its last session.
    await this.program.until(`end of ${label}`, async () => {
      if (await save.isVisible()) await save.click();
      return (await this.page.getByLabel(label, { exact: true }).count()) === 0;
    });
    return true;
  }

  /** The same things are on the screen each time that the needs of the program are compared. */
  async rest(): Promise<void> {
    await this.openBook(BOOKS[0]!);
    // The first one too: as long as an editor is open, the browser keeps thousands of nodes to undo the typing in it.
    while (await this.closeTab(/^关闭标签页/));
    await this.openChapter(CHAPTERS[0]!);
    const assistant = this.page.getByLabel('右侧功能切换轨').getByTitle('AI 创作助手');
    if ((await assistant.getAttribute('aria-pressed')) === 'false') await assistant.click();
    await this.press('Control+s');
  }

  /** Closes what a failed action may have left open. */
  async recover(): Promise<void> {
    await this.press('Escape', 'Escape', 'Escape');
    await this.page
      .getByLabel('搜索本书章节、大纲、人物与设定')
      .fill('', { timeout: 1000 })
      .catch(() => {});
    await this.openBook(BOOKS[0]!).catch(() => {});
  }
}
