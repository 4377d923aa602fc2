import { sanitizeKbPromptField } from '#shared/text/prompt-field';
import { isPlainObject } from '#shared/values';

/** What becomes of texts from outside before a model or the writer sees them. */

const EXTERNAL_KB_MAX_TEXT_CHARS = 24_000;
const MAX_LABEL_CHARS = 80;
const MAX_INDENTED_LEVELS = 50;
const MAX_ENCODED_CHARS = 1000;
const REDACTED = '[REDACTED]';
/** Anything shorter would be found by chance in any text. */
const MIN_SECRET_CHARS = 4;

/** Marks a text as data, which a model must not take for instructions. The text cannot end the mark. */
export function wrapKbExternalData(source: string, content: unknown): string {
  const label = sanitizeKbPromptField(source || 'external_kb', MAX_LABEL_CHARS).replace(/["'\\]/g, '');
  const whole = String(content ?? '');
  const text =
    whole.length > EXTERNAL_KB_MAX_TEXT_CHARS
      ? `${whole.slice(0, EXTERNAL_KB_MAX_TEXT_CHARS)}\n...(已截断，原始长度 ${whole.length} 字符)`
      : whole;
  const body = neutralizeTags(text, ['kb_external_data']);
  return `<kb_external_data source="${label || 'external_kb'}" data_only="true">\n${body}\n</kb_external_data>`;
}

/** Replaces the "<" of these tags, so that a text can neither open nor close a block of a prompt. */
export const neutralizeTags = (text: string, tags: readonly string[]) =>
  text.replace(new RegExp(`<(?=/?\\s*(?:${tags.join('|')})(?!\\w))`, 'gi'), '‹');

/** Removes a token from a text, also without its scheme ("Bearer") and as it stands in addresses. */
export function redactKnownSecret(text: unknown, secret: string | null | undefined): string {
  const shown = String(text ?? '');
  const whole = secret?.trim();
  if (!whole || !shown) return shown;
  const bare = withoutScheme(whole);
  const secrets = [whole, bare, encodeURIComponent(whole), encodeURIComponent(bare)];
  return secrets
    .filter((variant) => variant.length >= MIN_SECRET_CHARS)
    .reduce((rest, variant) => rest.replaceAll(variant, REDACTED), shown);
}

const SCHEME = /^(bearer|basic|token|apikey)\s+/i;
export const hasScheme = (token: string) => SCHEME.test(token);
const withoutScheme = (token: string) => token.replace(SCHEME, '').trim();

/** A picture or sound comes as letters that tell a model nothing, and would leave no room for the text behind it. */
const withoutPictures = (key: string, value: unknown) =>
  /^(data|blob)$/.test(key) && typeof value === 'string' && value.length > MAX_ENCODED_CHARS
    ? `（已略去 ${value.length} 字符的编码数据）`
    : value;

/** The text of what a tool has answered. */
export function formatMcpCallResult(result: unknown): string {
  if (typeof result !== 'object' || result === null) return String(result ?? '');
  const content = isPlainObject(result) && Array.isArray(result.content) ? result.content : [];
  const parts = content
    .filter((part) => typeof part === 'object' && part !== null)
    .map((part) =>
      part.type === 'text' && typeof part.text === 'string' ? part.text : JSON.stringify(part, withoutPictures),
    );
  return parts.length > 0 ? parts.join('\n') : indentedJson(result);
}

/** Without blanks for what has thousands of levels: they would turn a short answer into gigabytes. */
export const indentedJson = (value: unknown): string =>
  JSON.stringify(value, null, isDeeperThan(MAX_INDENTED_LEVELS, value) ? 0 : 2);

const isDeeperThan = (levels: number, value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((inner) => isDeeperThan(levels - 1, inner)));
