import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { answered } from '../answered';
import type { Program } from '../journeys/harness';
import type { Dice, Sideshow } from './sideshow';

const NOTES = 200;
const FILLER = '写风先写铃铛，写雪先写炉火。\n\n'.repeat(100);

/** A mounted folder whose notes another program changes, so that they are being indexed. */
export class MountedNotes implements Sideshow {
  #edition = 0;

  private constructor(private readonly folder: string) {}

  /** The program must answer its first dialog with this folder. */
  static async mount(program: Program, folder: string): Promise<MountedNotes> {
    const notes = new MountedNotes(folder);
    mkdirSync(folder, { recursive: true });
    const page = await program.mainPage();
    answered(await page.evaluate(() => novelApi!.kb.pickAndAddMount({ enabledByDefault: true })));
    return notes;
  }

  async run(program: Program, roll: Dice): Promise<void> {
    const page = await program.mainPage();
    for (;;) {
      this.#edition++;
      for (let note = 0; note < NOTES; note++) {
        writeFileSync(join(this.folder, `笔记 ${note}.md`), `${word(this.#edition)}\n\n${FILLER}`);
      }
      await page.evaluate(() => novelApi!.kb.syncAll());
      await wait(roll(1000));
    }
  }

  async check(program: Program): Promise<string[]> {
    // With a full disk nobody writes notes, which may be so from the first round on.
    if (this.#edition === 0) return [];
    const page = await program.mainPage();
    const { totalDocs } = answered(await page.evaluate(() => novelApi!.kb.syncAll()));
    const finds = async (edition: number) =>
      answered(await page.evaluate((query) => novelApi!.kb.search({ query }), word(edition))).hits.length > 0;
    return [
      ...(totalDocs === NOTES ? [] : [`${totalDocs} of ${NOTES} notes are in the index`]),
      ...((await finds(this.#edition)) ? [] : ['the notes are not found by what they hold']),
      ...((await finds(this.#edition - 1)) ? ['notes are found by what they held before'] : []),
    ];
  }
}

const word = (edition: number) => `edition${String(edition).padStart(5, '0')}`;
