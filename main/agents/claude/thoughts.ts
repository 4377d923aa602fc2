import { AnswerText } from '../answer-text';
import type { ClaudeStreamLineInfo } from './stream-json';

/** The thoughts of one message of the model. Without an id they are told apart only by when they come. */
interface ThoughtSegment {
  id?: string;
  /** The text so far, from pieces and whole texts together. */
  reconciled: string;
  emitted: boolean;
}

const SEPARATOR = '\n\n';

/**
 * Puts together what the model thinks. The tool tells it twice, in pieces and then as a whole, and sometimes
 * without saying to which message it belongs. The caller gets each thought once, with a blank line between those of
 * different messages.
 */
export class ThoughtStream {
  readonly #stream: AnswerText;
  readonly #byId = new Map<string, ThoughtSegment>();
  #activeMessageId: string | undefined;
  /** The thought to which the next pieces belong. */
  #active: ThoughtSegment | null = null;
  /** A thought without an id that has ended. The tool may still tell it as a whole. */
  #waiting: ThoughtSegment | null = null;
  #lastEmitted: ThoughtSegment | null = null;

  constructor(onThought?: (text: string) => void) {
    this.#stream = new AnswerText(onThought);
  }

  get text(): string {
    return this.#stream.text;
  }

  add(line: ClaudeStreamLineInfo): void {
    const { messageId, snapshotThought, thoughtDelta } = line;
    if (messageId) this.#waiting = null;
    if (line.isMessageStart || line.isTurnBoundary) {
      this.#active = null;
      this.#waiting = null;
      this.#activeMessageId = messageId;
    } else if (line.isMessageStop) {
      if (this.#active && !this.#active.id) this.#waiting = this.#active;
      this.#active = null;
      this.#activeMessageId = undefined;
    }
    if (snapshotThought) {
      this.#reconcile(this.#segmentOfSnapshot(snapshotThought, messageId), snapshotThought);
    } else if (thoughtDelta) {
      this.#waiting = null;
      const segment = this.#segmentOfDelta();
      segment.reconciled += thoughtDelta;
      this.#emit(segment, thoughtDelta);
    }
  }

  #segmentOfSnapshot(snapshot: string, messageId: string | undefined): ThoughtSegment {
    if (messageId) return this.#byId.get(messageId) ?? this.#newSegment(messageId);
    const isSame = (segment: ThoughtSegment | null): segment is ThoughtSegment =>
      segment !== null &&
      !segment.id &&
      (snapshot.startsWith(segment.reconciled) || segment.reconciled.startsWith(snapshot));
    if (isSame(this.#active)) return this.#active;
    if (isSame(this.#waiting)) return this.#waiting;
    this.#waiting = null;
    return this.#newSegment();
  }

  #segmentOfDelta(): ThoughtSegment {
    const id = this.#activeMessageId;
    if (id) return this.#byId.get(id) ?? this.#newSegment(id);
    return this.#active && !this.#active.id ? this.#active : this.#newSegment();
  }

  #newSegment(id?: string): ThoughtSegment {
    const segment: ThoughtSegment = { id, reconciled: '', emitted: false };
    if (id) this.#byId.set(id, segment);
    this.#active = segment;
    return segment;
  }

  /** Emits what a whole text adds to what is known. An older state of it adds nothing. */
  #reconcile(segment: ThoughtSegment, snapshot: string): void {
    const known = segment.reconciled;
    if (snapshot.startsWith(known)) {
      segment.reconciled = snapshot;
      this.#emit(segment, snapshot.slice(known.length));
    } else if (!known.includes(snapshot)) {
      segment.reconciled = known + SEPARATOR + snapshot;
      this.#emitAfterSeparator(segment, snapshot);
    }
  }

  #emit(segment: ThoughtSegment, chunk: string): void {
    if (!chunk) return;
    if (!segment.emitted) {
      segment.emitted = true;
      this.#emitAfterSeparator(segment, chunk);
    } else if (this.#lastEmitted === segment) {
      this.#stream.add(chunk);
    } else if (chunk.trim()) {
      this.#emitAfterSeparator(segment, chunk.trimStart());
    }
  }

  #emitAfterSeparator(segment: ThoughtSegment, chunk: string): void {
    if (this.text) this.#stream.add(SEPARATOR);
    this.#stream.add(chunk);
    this.#lastEmitted = segment;
  }
}
