import { isPlainObject, isText } from '#shared/values';
import { attempt } from '../attempt';
import { LineCutter } from '../programs';
import { AnswerText } from './answer-text';

/**
 * Reads the output of a tool whose format nobody knows. When its first visible character is "{", it consists of JSON
 * lines, else the output is the answer itself.
 */
export class HeadlessOutput {
  /** What the tool says went wrong. */
  error: string | undefined;
  readonly #answer: AnswerText;
  readonly #lines = new LineCutter();
  #format: 'unknown' | 'json lines' | 'plain' = 'unknown';
  /** Blanks that came before the first visible character. */
  #blanks = '';
  #finalText = '';

  constructor(onDelta: (text: string) => void) {
    this.#answer = new AnswerText(onDelta);
  }

  add(chunk: string): void {
    if (this.#format === 'plain') {
      this.#answer.add(chunk);
    } else if (this.#format === 'json lines') {
      this.#lines.add(chunk).forEach(this.#readLine);
    } else if (chunk.trim()) {
      this.#format = chunk.trimStart().startsWith('{') ? 'json lines' : 'plain';
      this.add(this.#blanks + chunk);
    } else {
      this.#blanks += chunk;
    }
  }

  /** Returns the whole answer when the tool has ended. */
  end(): string {
    this.#lines.end().forEach(this.#readLine);
    if (this.#format === 'unknown') this.#answer.add(this.#blanks);
    if (!this.#answer.text) this.#answer.add(this.#finalText);
    return this.#answer.text.trim();
  }

  readonly #readLine = (line: string): void => {
    if (!line.startsWith('{')) {
      this.#answer.add(`${line}\n`);
      return;
    }
    const { error, delta, finalText } = extractJsonStreamDelta(line);
    this.error = error ?? this.error;
    this.#finalText = finalText ?? this.#finalText;
    if (delta) this.#answer.add(delta);
  };
}

function extractJsonStreamDelta(line: string): { error?: string; delta?: string; finalText?: string } {
  const event: unknown = attempt(() => JSON.parse(line));
  if (!isPlainObject(event)) return {};
  const { type, error, message, delta, text, content, result } = event;
  if (type === 'error' || error) {
    const said = [error, isPlainObject(error) && error.message, message].find(isText);
    return { error: said ?? '外部 CLI 返回错误' };
  }
  const piece = [delta, isPlainObject(delta) && delta.text, text, content].find(isText);
  if (piece !== undefined) return { delta: piece };
  return isText(result) ? { finalText: result } : {};
}
