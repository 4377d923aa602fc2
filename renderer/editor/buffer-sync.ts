import { ChangeSet, type Text, Transaction } from '@codemirror/state';
import type { EditorView, ViewUpdate } from '@codemirror/view';
import { computeMinimalStringDiff } from '#shared/text/minimal-diff';
import type { TextOnDemand } from '../state/workspace-store';
import { externalSyncAnnotation } from './external-sync';

/**
 * Keeps a view and the buffer behind it in step. The writer's edits go to the buffer, changes made
 * elsewhere come to the view as the smallest replacement, and neither hears its own voice back.
 * The view knows one line break only; the file's own is put back into what the buffer gets.
 */
export class BufferSync {
  /** What view and buffer last agreed on. */
  #agreed: TextOnDemand;
  #lineBreak = '\n';
  /** The text that came last from elsewhere. Who undoes everything gets exactly that again, mixed line breaks included. */
  #origin!: { doc: Text; content: string };
  /** A change from elsewhere that waits for an input method: it would break off the composition. */
  #waiting: ChangeSet | null = null;
  #isHanding = false;

  constructor(
    readonly view: EditorView,
    content: string,
    readonly hand: (text: TextOnDemand) => void,
  ) {
    this.#agreed = content;
    this.#startFrom(content, view.state.doc);
    // After the event the view still takes in what the input method has written last.
    view.contentDOM.addEventListener('compositionend', () => setTimeout(() => this.#showWaiting()));
  }

  /** To be told of each change by the writer's hand. */
  edited({ state: { doc }, changes }: ViewUpdate): void {
    this.#waiting &&= this.#waiting.map(changes);
    const text = this.#waiting ? this.#waiting.apply(doc) : doc;
    this.#agreed = text.eq(this.#origin.doc) ? this.#origin.content : new JoinedText(text, this.#lineBreak);
    this.#isHanding = true;
    this.hand(this.#agreed);
    this.#isHanding = false;
  }

  /** To be told whenever the buffer has changed, though maybe not its text. */
  follow(buffer: { content: string }): void {
    if (this.#isHanding || buffer.content === String(this.#agreed)) return;
    const { content } = buffer;
    const { doc } = this.view.state;
    const shown = this.#waiting ? this.#waiting.apply(doc) : doc;
    const change = computeMinimalStringDiff(shown.toString(), content.replace(/\r\n?/g, '\n'));
    const changes = ChangeSet.of(change ?? [], shown.length);
    this.#agreed = content;
    this.#startFrom(content, changes.apply(shown));
    this.#waiting = this.#waiting?.compose(changes) ?? changes;
    this.#showWaiting();
  }

  #startFrom(content: string, doc: Text): void {
    this.#origin = { doc, content };
    this.#lineBreak = commonLineBreak(content);
  }

  #showWaiting(): void {
    const changes = this.#waiting;
    if (!changes || this.view.compositionStarted) return;
    this.#waiting = null;
    if (changes.empty) return;
    this.view.dispatch({
      changes,
      annotations: [externalSyncAnnotation.of(true), Transaction.addToHistory.of(false)],
    });
  }
}

/** The text of a view, joined once and only if somebody reads it. */
class JoinedText implements TextOnDemand {
  #joined?: string;

  constructor(
    readonly doc: Text,
    readonly lineBreak: string,
  ) {}

  get length(): number {
    return this.doc.length + (this.doc.lines - 1) * (this.lineBreak.length - 1);
  }

  toString(): string {
    this.#joined ??= this.doc.sliceString(0, this.doc.length, this.lineBreak);
    return this.#joined;
  }
}

const LINE_BREAKS = { '\n': /(?<!\r)\n/g, '\r\n': /\r\n/g, '\r': /\r(?!\n)/g };

/** The one that most lines of a file end with. */
function commonLineBreak(text: string): string {
  if (!text.includes('\r')) return '\n';
  const counts = Object.entries(LINE_BREAKS).map(([lineBreak, all]) => ({
    lineBreak,
    count: text.match(all)?.length ?? 0,
  }));
  return counts.reduce((most, next) => (next.count > most.count ? next : most)).lineBreak;
}
