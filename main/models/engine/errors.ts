import { cutText } from '#shared/text/cut';
import { attempt } from '../../attempt';

const MAX_MESSAGE_CHARS = 240;
/** The rest of a message is not searched: a server may say so much that this would take minutes. */
const MAX_SEARCHED_CHARS = 4000;

/**
 * The status that most vendors give to such a refusal. Some say "wrong key" or "too many requests" when the money has
 * run out, and "bad request" when the key is wrong. The writer would then look for the wrong thing.
 */
export function usualStatus(status: number, refusal: string): number {
  if (ABOUT_MONEY.test(refusal)) return 402;
  return status === 400 && ABOUT_KEY.test(refusal) ? 401 : status;
}

const ABOUT_MONEY =
  /insufficient.?(balance|quota)|balance.{0,9}(insufficient|too low)|overdue|arrearage|FreeTierOnly|any credits|available credits|quota is not enough|余额不足|额度.{0,3}(用尽|用完|耗尽|不足|失败)|欠费/i;
const ABOUT_KEY = /API key not valid|Incorrect API key/i;

/** Vendors wrap what they say of an error in JSON, each in a form of its own. Beside a message, `error` is just a name. */
const withoutWrapping = (refusal: string) =>
  refusal.replace(
    /^([^{]*)\{.*?"\w*(?:message|msg|detail|error(?!.*"message"))"\s*:\s*("(?:[^"\\]|\\.)+").*/is,
    (whole, before, words) => attempt(() => before + JSON.parse(words)) ?? whole,
  );

/**
 * The reason for the status 403 when it is not the key: vendors refuse also models, countries, and people whose names
 * they haven't verified. Empty when it may be the key.
 */
export function reasonBesideKey(refusal: string): string {
  const reason = cutText(withoutWrapping(refusal.trim()), MAX_MESSAGE_CHARS);
  return /^<|key|token|forbidden|unauthori[sz]ed|密钥|令牌/i.test(reason) ? '' : reason;
}

/**
 * What the writer reads of an error that a vendor has sent. `other` makes the sentence for failures that are not
 * known.
 */
export function describeModelFailure(
  raw: string,
  name: string,
  other: (reason: string) => string,
): { kind: 'auth' | 'billing' | 'rate-limit' | 'other'; message: string } {
  const reason = cutText(raw.trim(), MAX_SEARCHED_CHARS) || '未知模型错误';
  const [, refusal = ''] = /^HTTP 403: (.*)/s.exec(reason) ?? [];
  if (!reasonBesideKey(refusal) && /\b40[13]\b|unauthorized|authentication|invalid.*api.?key/is.test(reason)) {
    return { kind: 'auth', message: `${name} 鉴权失败（401/403），请检查 API Key 是否有效。` };
  }
  if (/\b402\b|payment required|insufficient.?balance/is.test(reason)) {
    return { kind: 'billing', message: `${name} 账户余额不足（HTTP 402）。` };
  }
  if (/\b429\b|rate.?limit/is.test(reason)) {
    return { kind: 'rate-limit', message: `${name} 请求过于频繁或触发限流（HTTP 429），请稍后重试。` };
  }
  // Some repeat the whole question beside their words.
  const words = withoutWrapping(reason);
  const [, advice = ''] = ADVICE.find(([known]) => known.test(words)) ?? [];
  return { kind: 'other', message: other(cutText(words, MAX_MESSAGE_CHARS) + advice) };
}

/** Whether the client's message is about an answer that was cut off. */
export const isTruncated = (raw: string) => /ended without (finish_reason|a stop reason)/i.test(raw);

/**
 * Whether the next try may do better. A service that is busy often tells so only in its answer; one that refuses at once
 * has been asked again already.
 */
export const isPassing = (raw: string): boolean =>
  isTruncated(raw) ||
  /^(?!HTTP \d).*(overload|rate.?limit|busy|disconnected|try again|访问量过大|繁忙|稍后)/is.test(raw);

/** The error of a turn, for what the client reported. Only an answer that was cut off has a code. */
export function formatEngineRunnerError(raw: string, name: string): Error {
  if (isTruncated(raw)) {
    const message = '模型流式响应在结束标记前意外截断（STREAM_TRUNCATED），已中止输出与工具执行';
    return Object.assign(new Error(message), { code: 'STREAM_TRUNCATED' });
  }
  return new Error(describeModelFailure(raw, name, (reason) => `模型接口请求失败（${name}）：${reason}`).message);
}

/** What the writer can do about refusals that mostly come in English. */
const ADVICE: readonly [RegExp, string][] = [
  [
    /support.{0,9} tool|(tool|function).{0,20} not support|tools?.{0,9} requires/i,
    '。这个模型不会使用工具，读不了作品，请换一个支持工具调用的模型。',
  ],
  [
    // The last is what Ollama says when it has cut off all but the answers of tools.
    /context.{0,9} (length|size|window)|(prompt|input) is too long|input (token|length)|token limit|超长|max_seq_len|max message tokens|500: no user query/i,
    '。内容超出了模型的上下文长度，请新建会话，或换一个上下文更长的模型；自己电脑上的模型可以在它的设置里调大。',
  ],
  [
    /content exists risk|inappropriate content|high risk|sensitive information|content.{0,12}policy|usage polic/i,
    '。服务方的内容审查不接受其中的内容，请改写后再试，或换一个服务；之前的对话里有它时，请新建会话。',
  ],
  [/try pulling|no models loaded/i, '。请先下载并加载这个模型，或在设置里换一个已有的。'],
  [/more system memory|loading was stopped/i, '。电脑的内存不够，请换一个小一些的模型。'],
];
