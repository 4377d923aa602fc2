import { cutText } from '#shared/text/cut';

type Failure = 'auth' | 'billing' | 'rate-limit' | 'other';

/** What went wrong at a vendor, by the message of the error. */
export function classifyModelFailure(message: string): Failure {
  if (/\b40[13]\b|unauthorized|authentication|invalid.*api.?key/is.test(message)) return 'auth';
  if (/\b402\b|payment required|insufficient.?balance/is.test(message)) return 'billing';
  return /\b429\b|rate.?limit/is.test(message) ? 'rate-limit' : 'other';
}

const MAX_MESSAGE_CHARS = 240;

/** The sentence that the writer reads. `other` makes the one for all failures without a name. */
export function describeModelFailure(raw: string, name: string, other: (message: string) => string): string {
  const message = raw.trim() || '未知模型错误';
  return {
    auth: `${name} 鉴权失败（401/403），请检查 API Key 是否有效。`,
    billing: `${name} 账户余额不足（HTTP 402）。`,
    'rate-limit': `${name} 请求过于频繁或触发限流（HTTP 429），请稍后重试。`,
    other: other(cutText(message, MAX_MESSAGE_CHARS)),
  }[classifyModelFailure(message)];
}

/** The error of a turn, for what the client reported. Only an answer that was cut off has a code. */
export function formatEngineRunnerError(raw: string, name: string): Error {
  if (/ended without (finish_reason|a stop reason)/i.test(raw)) {
    const message = '模型流式响应在结束标记前意外截断（STREAM_TRUNCATED），已中止输出与工具执行';
    return Object.assign(new Error(message), { code: 'STREAM_TRUNCATED' });
  }
  return new Error(describeModelFailure(raw, name, (message) => `模型接口请求失败（${name}）：${message}`));
}
