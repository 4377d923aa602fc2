import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { BoardDocument } from '#shared/records/board';
import type { CardCollection } from '#shared/records/cards';
import type { Program } from '../journeys/harness';
import { ChapterText, MAY_BE_LOST_MS } from './chapter-text';
import type { Dice, Sideshow } from './sideshow';

interface Card {
  madeAt: number;
  text: ChapterText;
  /** Where it was put, and when it lay there. */
  places: { x: number; since: number }[];
}

const WORDS = ['他把灯芯拨亮了一点。', '没有人说话。', '潮水退去以后，', '礁石上只剩下一盏灯。'];

/** Somebody who writes cards and moves them, on the board in a window of its own. */
export class BoardHand implements Sideshow {
  #cards: Card[] = [];

  constructor(private readonly book: string) {}

  async run(program: Program, roll: Dice): Promise<void> {
    const main = await program.mainPage();
    await main.evaluate(() => novelApi!.window.openBoardPopout({ bookId: '.' }));
    const page = await program.popout('popout-board');
    await page.setViewportSize({ width: 1200, height: 800 });
    await page.locator('.react-flow__pane').waitFor();
    for (let at = 0; at < 9; at++) {
      await this.#write(page, 40 + (at % 3) * 380, 60 + Math.floor(at / 3) * 230, roll);
      await this.#move(page, at, 20 + roll(80));
    }
  }

  async check(program: Program, crashedAt: number): Promise<string[]> {
    const read = <T>(name: string): T | undefined =>
      existsSync(this.#file(program, name)) ? JSON.parse(program.read(`${this.book}/.quilvane/${name}`)) : undefined;
    const stored = read<CardCollection>('cards.json')?.cards ?? [];
    const placements = read<BoardDocument>('board.json')?.pages.flatMap((page) => page.placements) ?? [];
    const cards = stored.toSorted((a, b) => a.createdAt.localeCompare(b.createdAt));
    const isOld = (time: number) => time <= crashedAt - MAY_BE_LOST_MS;

    const faults = this.#cards.flatMap(({ madeAt, text, places }, at) => {
      const card = cards[at];
      const placement = placements.find(({ cardId }) => cardId === card?.id);
      if (!card || !placement) return isOld(madeAt) ? [`card ${at} is gone from the board`] : [];
      const loss = text.lossOf(card.content, crashedAt);
      const settled = places.findLastIndex(({ since }) => isOld(since));
      const isInPlace = places.slice(settled).some(({ x }) => !(Math.abs(x - placement.position.x) >= 1));
      return [
        ...(loss ? [] : [`card ${at} holds what nobody wrote: ${card.content}`]),
        ...(loss?.overdue ? [`card ${at} lost ${loss.overdue} characters older than five seconds`] : []),
        ...(isInPlace ? [] : [`card ${at} is not where it was put`]),
      ];
    });
    for (const { cardId } of placements) {
      if (!cards.some(({ id }) => id === cardId)) faults.push('the board has a place for a card that does not exist');
    }
    // The next evening begins with an empty board.
    this.#cards = [];
    for (const name of ['cards.json', 'board.json']) rmSync(this.#file(program, name), { force: true });
    return faults;
  }

  async #write(page: Page, x: number, y: number, roll: Dice): Promise<void> {
    const pane = (await page.locator('.react-flow__pane').boundingBox())!;
    await page.mouse.dblclick(pane.x + x, pane.y + y);
    await page.getByLabel('卡片标题').and(page.locator(':focus')).waitFor();
    const card: Card = { madeAt: Date.now(), text: new ChapterText(''), places: [] };
    card.places.push({ x: await lies(page, this.#cards.push(card) - 1), since: 0 });
    await page.keyboard.press('Enter');
    for (let words = 1 + roll(40); words > 0; words--) {
      for (const char of WORDS[roll(WORDS.length)]!) {
        const isShown = card.text.typing(char);
        await page.keyboard.insertText(char);
        isShown();
        await page.waitForTimeout(roll(100));
      }
    }
    await page.keyboard.press('Control+Enter');
  }

  async #move(page: Page, at: number, right: number): Promise<void> {
    const box = (await page.locator('.react-flow__node-stickyCard').nth(at).boundingBox())!;
    // Until it is seen there, it may be anywhere.
    const place = { x: Number.NaN, since: Number.POSITIVE_INFINITY };
    await page.mouse.move(box.x + 16, box.y + 8);
    await page.mouse.down();
    await page.mouse.move(box.x + 18, box.y + 10);
    await page.mouse.move(box.x + 16 + right, box.y + 8, { steps: 6 });
    this.#cards[at]!.places.push(place);
    await page.mouse.up();
    place.x = await lies(page, at);
    place.since = Date.now();
  }

  #file = (program: Program, name: string) => join(program.vault, this.book, '.quilvane', name);
}

/** Where the card lies on the canvas, from the left. */
const lies = (page: Page, at: number) =>
  page
    .locator('.react-flow__node-stickyCard')
    .nth(at)
    .evaluate((node) => new DOMMatrix(getComputedStyle(node).transform).e);
