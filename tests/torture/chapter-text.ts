/** What a crash may take: the text typed within this time before it. */
const MAY_BE_LOST_MS = 5000;

interface Moment {
  text: string;
  shownAt: number;
}

/** What stood in a chapter on the screen, moment by moment; it only ever grows. */
export class ChapterText {
  readonly #moments: Moment[];
  /** What another program put into the file while the chapter had unsaved text, and the last text before. */
  #replacement?: { text: string; before: Moment };

  constructor(text: string) {
    this.#moments = [{ text, shownAt: 0 }];
  }

  /** To be called before the text is typed; the answer when it has been. */
  typing(text: string): () => void {
    const moment = { text: this.#latest.text + text, shownAt: Number.POSITIVE_INFINITY };
    this.#moments.push(moment);
    return () => {
      moment.shownAt = Date.now();
    };
  }

  replacedBy(text: string): void {
    this.#replacement = { text, before: this.#latest };
  }

  /** Whether the file may hold this while the window is gone. */
  mayHold(text: string): boolean {
    return this.#replacement ? text === this.#replacement.text : this.#had(text);
  }

  /**
   * How many characters a crash took, and how many of them were older than it may take. Null when the
   * text that came back never was the chapter's.
   */
  lossOf(found: string, crashedAt: number): { lost: number; overdue: number } | null {
    const { text: foreign = '', before } = this.#replacement ?? {};
    if (!found.startsWith(foreign)) return null;
    let kept = found.slice(foreign.length);
    // Saved text is the other program's to replace; with it went what was not kept as a draft yet.
    if (before && kept === '') kept = before.text.slice(0, -1);
    if (!this.#had(kept)) return null;
    const missingSince = (time: number) =>
      Math.max(0, this.#moments.findLast(({ shownAt }) => shownAt <= time)!.text.length - kept.length);
    return { lost: missingSince(crashedAt), overdue: missingSince(crashedAt - MAY_BE_LOST_MS) };
  }

  get #latest(): Moment {
    return this.#moments.at(-1)!;
  }

  #had(text: string): boolean {
    return this.#moments.some((moment) => moment.text === text);
  }
}
