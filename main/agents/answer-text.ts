import { cutText } from '#shared/text/cut';

/** How much of an answer, and of the thoughts behind it, is kept. No real answer is that long. */
const MAX_ANSWER_CHARS = 512_000;

/** A text that is passed on piece by piece while it comes in. What is beyond the limit is dropped everywhere. */
export class AnswerText {
  text = '';
  readonly #passOn: ((piece: string) => void) | undefined;

  constructor(passOn?: (piece: string) => void) {
    this.#passOn = passOn;
  }

  add(piece: string): void {
    const kept = cutText(piece, Math.max(0, MAX_ANSWER_CHARS - this.text.length));
    if (!kept) return;
    this.text += kept;
    this.#passOn?.(kept);
  }

  /** Forgets the end of the text. */
  takeBack(end: string): void {
    this.text = this.text.slice(0, this.text.length - end.length);
  }
}
