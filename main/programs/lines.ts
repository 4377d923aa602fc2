/** Cuts text that arrives in pieces into lines, without blanks around them and without empty ones. */
export class LineCutter {
  /** The beginning of the next line. Kept in pieces, as joining them each time would take long for a long line. */
  #pieces: string[] = [];
  /** The length of what waits for its line feed, in bytes of UTF-8. */
  pendingBytes = 0;

  /** Adds a piece and returns the lines that it completes. */
  add(piece: string): string[] {
    const end = piece.lastIndexOf('\n') + 1;
    const complete = end > 0 ? this.#take() + piece.slice(0, end) : '';
    this.#pieces.push(piece.slice(end));
    this.pendingBytes += Buffer.byteLength(piece.slice(end));
    return trimmedLines(complete);
  }

  /** Ends the text and returns its last line, if it has one without a line feed. */
  end(): string[] {
    return trimmedLines(this.#take());
  }

  #take(): string {
    const text = this.#pieces.join('');
    this.#pieces = [];
    this.pendingBytes = 0;
    return text;
  }
}

const trimmedLines = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
