import { setTimeout as wait } from 'node:timers/promises';
import { answered } from '../answered';
import type { Program } from '../journeys/harness';
import { StubModelServer } from '../stub-model-server';
import { ChapterText } from './chapter-text';
import type { Dice, Sideshow } from './sideshow';
import { Writer } from './writer';

const PASSAGE = Array.from({ length: 500 }, () => '刀光一闪，雨被劈成两半。');

/**
 * Somebody who types while a model writes a passage into the same chapter. The passage is the chapter's only when it is
 * kept, which never happens here.
 */
export class GrowingPassage implements Sideshow {
  #text: ChapterText;

  private constructor(
    private readonly model: StubModelServer,
    private readonly book: string,
    private readonly chapter: string,
    text: string,
  ) {
    this.#text = new ChapterText(text);
  }

  /** The chapter's text must begin with a prompt. */
  static async open(program: Program, book: string, chapter: string): Promise<GrowingPassage> {
    const model = await StubModelServer.start();
    // Some servers stop answering in the middle.
    model.fallback = () => ({ text: PASSAGE, delay: 40, hold: new Promise(() => {}) });
    const show = new GrowingPassage(model, book, chapter, program.read(`${book}/正文/${chapter}.md`));
    const answer = await (await program.mainPage()).evaluate(
      (connection) => novelApi!.settings.saveApiConnection({ ...connection, applyTo: 'expansion' }),
      model.connection,
    );
    answered(answer);
    return show;
  }

  async run(program: Program, roll: Dice): Promise<void> {
    const page = await program.mainPage();
    const { writer } = await Writer.open(program, this.book);
    await writer.goTo(this.chapter);
    await page.keyboard.press('Control+Home');
    for (let i = 0; i < 3; i++) await page.keyboard.press('ArrowRight');
    await page.keyboard.press('Alt+e');
    await page.getByText(PASSAGE[0]!).first().waitFor();
    await page.keyboard.press('Control+End');
    for (;;) {
      const isShown = this.#text.typing('雨');
      await writer.type('雨');
      isShown();
      await wait(roll(200));
    }
  }

  async check(program: Program, crashedAt: number): Promise<string[]> {
    const found = program.read(`${this.book}/正文/${this.chapter}.md`);
    const loss = this.#text.lossOf(found, crashedAt);
    this.#text = new ChapterText(found);
    if (!loss) return [`${this.chapter} holds what nobody wrote`];
    return loss.overdue ? [`${this.chapter} lost ${loss.overdue} characters older than five seconds`] : [];
  }

  close = () => this.model.close();
}
