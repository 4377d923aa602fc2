import { BOOK_CONFIG_DIR } from '#shared/book-folder';
import { frozen } from '#shared/values';
import { isSameText, parseBookConfig, readBookConfigLate, replaceBookConfig } from './book-config';
import type { LateText, WriteSnapshot } from './book-files';

/**
 * A configuration file that each book has and that is always read and written whole, like its cards. What was read or
 * written last is kept: for a change of one card, thousands needn't be parsed. It is frozen, so that nobody who gets
 * it can change it for the others.
 */
export class BookRecord<T extends object> {
  /** The file's path from the book. */
  readonly relPath: string;
  #latest: { record: T; text: LateText } | null = null;

  constructor(
    private readonly filename: string,
    private readonly validate: (stored: unknown) => T,
  ) {
    this.relPath = `${BOOK_CONFIG_DIR}/${filename}`;
  }

  /** Undefined when the book has no such file. */
  read(bookRoot: string): T | undefined {
    const text = readBookConfigLate(bookRoot, this.filename);
    if (!text) return undefined;
    if (!this.#latest || !isSameText(this.#latest.text, text)) {
      const stored = parseBookConfig(text(), this.filename);
      this.#latest = { record: frozen(this.validate(stored)), text };
    }
    return this.#latest.record;
  }

  /** The record must be what `validate` has returned. */
  write(bookRoot: string, record: T): WriteSnapshot {
    const { snapshot, text } = replaceBookConfig(bookRoot, this.filename, this.relPath, frozen(record));
    this.#latest = { record, text };
    return snapshot;
  }
}
