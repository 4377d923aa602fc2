import type { IncomingHttpHeaders } from 'node:http';
import { decodeChinese } from '../sources';
import { timeLimit } from '../time-limit';
import { sendWebRequest, UNKNOWN_ISSUER, type WebRequest } from '../web-request';
import { assertResolvedEndpointSafe, validateExternalKbUrl } from './endpoint';
import { hasScheme, redactKnownSecret } from './outside-text';
import type { KbConnectorRecord } from './records';

export const EXTERNAL_KB_TIMEOUT_MS = 15_000;
export const EXTERNAL_KB_MAX_RESPONSE_BYTES = 256 * 1024;

export interface Access {
  authToken?: string | null;
  signal?: AbortSignal;
}

export interface HttpAnswer {
  status: number;
  headers: IncomingHttpHeaders;
  /** Ends the transfer when it is left early. */
  body: AsyncIterable<Uint8Array>;
  /** Ends the transfer of a body that nobody reads. */
  discard(): void;
}

/** Sends a request to the connector's server, with its token. Redirects and other answers without success fail. */
type Send = (request: Pick<WebRequest, 'method' | 'headers' | 'body'>, url?: URL) => Promise<HttpAnswer>;

/** An answer whose status is no success. */
export class HttpStatusError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

/**
 * Talks with the server of a connector, within one time limit for all requests. Its address is judged anew before,
 * and no error that this rejects with contains the token. `refusal` begins the message for an answer without success.
 */
export async function withHttpServer<T>(
  connector: Pick<KbConnectorRecord, 'endpointUrl' | 'authHeaderName'>,
  { authToken, signal, refusal }: Access & { refusal: string },
  talk: (send: Send, endpoint: URL) => Promise<T>,
): Promise<T> {
  try {
    const endpoint = validateExternalKbUrl(connector.endpointUrl);
    const resolve = await assertResolvedEndpointSafe(endpoint);
    const auth = buildAuthHeader(connector, authToken);
    const limit = combineAbortSignal(signal);
    const send: Send = async ({ headers, ...request }, url = endpoint) => {
      const answer = await sendWebRequest(url, {
        ...request,
        headers: { ...headers, ...auth },
        signal: limit,
        resolve,
      }).catch((error) => {
        // Notes programs on this computer often have such a certificate, and a plain address beside it.
        const isUntrusted = UNKNOWN_ISSUER.test(Object(error).code);
        failWith(isUntrusted ? new Error('电脑不信任此服务的证书。本机的服务可以改用 http:// 地址') : error, limit);
      });
      const { statusCode: status = 0 } = answer;
      const discard = () => void answer.destroy();
      if (status >= 200 && status < 300) {
        return { status, headers: answer.headers, body: untilAborted(answer, limit), discard };
      }
      discard();
      if (status >= 400) throw new HttpStatusError(status, `${refusal}（HTTP ${status}）`);
      const lacksSlash = answer.headers.location?.split('?')[0]?.endsWith(`${url.pathname}/`);
      const advice = lacksSlash ? '请在地址末尾加上 /' : '出于安全原因不予跟随';
      throw new Error(`服务要求转到另一个地址（HTTP ${status}），${advice}`);
    };
    return await talk(send, endpoint);
  } catch (error) {
    throw withoutSecret(error, authToken);
  }
}

/** The header that carries the token, if there is one. */
function buildAuthHeader(
  { authHeaderName }: Pick<KbConnectorRecord, 'authHeaderName'>,
  authToken: string | null | undefined,
): Record<string, string> {
  const token = authToken?.trim();
  if (!token) return {};
  const name = authHeaderName?.trim() || 'Authorization';
  if (/[\r\n\0:]/.test(name)) throw new Error('自定义鉴权请求头名称格式不合法');
  return { [name]: name.toLowerCase() === 'authorization' && !hasScheme(token) ? `Bearer ${token}` : token };
}

function combineAbortSignal(signal?: AbortSignal): AbortSignal {
  const limit = timeLimit(EXTERNAL_KB_TIMEOUT_MS, `外部知识库响应超时（>${EXTERNAL_KB_TIMEOUT_MS / 1000}s）`);
  return signal ? AbortSignal.any([signal, limit]) : limit;
}

/** Reads a text; of one that is too long, only the beginning. */
export async function readBoundedResponseText(body: AsyncIterable<Uint8Array>): Promise<string> {
  const pieces: Uint8Array[] = [];
  let room = EXTERNAL_KB_MAX_RESPONSE_BYTES;
  for await (const piece of body) {
    pieces.push(piece.subarray(0, room));
    room -= piece.length;
    if (room < 0) break;
  }
  return decodeChinese(Buffer.concat(pieces));
}

/** Says why a request was ended, rather than that it was. */
function failWith(error: unknown, signal: AbortSignal): never {
  signal.throwIfAborted();
  throw error;
}

async function* untilAborted(body: AsyncIterable<Uint8Array>, signal: AbortSignal) {
  try {
    yield* body;
  } catch (error) {
    failWith(error, signal);
  }
}

/** Servers and libraries like to repeat what they were sent. */
function withoutSecret(error: unknown, secret: string | null | undefined): unknown {
  const shown = error instanceof Error && redactKnownSecret(error.message, secret);
  if (!shown || shown === error.message) return error;
  return error instanceof HttpStatusError ? new HttpStatusError(error.status, shown) : new Error(shown);
}
