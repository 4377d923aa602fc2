import { isPlainObject } from '#shared/values';
import { SandboxError } from '../../errors';
import type { ToolExecutionContext } from './context';

/**
 * The arguments of a tool call as the model wrote them. Nothing about them is certain, so tools read them through
 * these functions.
 */
export type Args = Record<string, unknown>;

/** Runs one tool. What it returns becomes JSON for the model; what it throws is told to the model. */
export type Tool<Context = ToolExecutionContext> = (ctx: Context, args: Args, signal?: AbortSignal) => unknown;

/** The text form of a text, number or boolean; empty for anything else. */
export const textOf = (value: unknown): string =>
  ['string', 'number', 'boolean'].includes(typeof value) ? String(value).replace(HALF_CHARACTERS, '\ufffd') : '';

/** A model's text may be cut within a character. A file can't hold half of one. */
const HALF_CHARACTERS = /\p{Surrogate}/gu;

/** A text that will stand in a document. Some models write \n for each line break. In C:\new it is none. */
export function proseOf(value: unknown): string {
  const text = textOf(value);
  const isEscaped = !text.includes('\n') && /\\n(?![a-z])/.test(text);
  return isEscaped ? text.replace(/(\\r)?\\n/g, '\n') : text;
}

export const trimmed = (value: unknown): string => textOf(value).trim();

/** As `trimmed`, but an empty text counts as not given. */
export const givenText = (value: unknown): string | undefined => trimmed(value) || undefined;

/** Throws when the trimmed text is empty. */
export function required(value: unknown, refusal: string): string {
  const text = trimmed(value);
  if (!text) throw new Error(refusal);
  return text;
}

/** Only a text given as such; numbers and the like count as not given. */
export const stringOnly = (value: unknown): string | undefined =>
  typeof value === 'string' ? textOf(value) : undefined;

export const textList = (value: unknown): string[] | undefined =>
  Array.isArray(value) ? value.map(textOf) : undefined;

export const wholeNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? Math.trunc(value) : undefined;

export const clamped = (value: unknown, min: number, max: number, otherwise: number): number =>
  Math.min(Math.max(wholeNumber(value) ?? otherwise, min), max);

export const record = (value: unknown): Args | undefined => (isPlainObject(value) ? value : undefined);

/**
 * The text that will stand in a file. A call that was cut off lacks it, and must not empty the file; an explicit empty
 * text may.
 */
export function contentOf(args: Args, name: string): string {
  if (!['string', 'number', 'boolean'].includes(typeof args[name])) {
    throw new SandboxError('INVALID_CONTENT', `参数 ${name} 缺失或不是文本，文件没有改动`);
  }
  return proseOf(args[name]);
}
