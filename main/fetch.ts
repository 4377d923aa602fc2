import { lookup } from 'node:dns/promises';
import type { Readable } from 'node:stream';
import { sendWebRequest } from './web-request';

/** These have no body, not even an empty one. */
const EMPTY = [204, 205, 304];
/** No answer of a model is that long, and one without end would fill the memory. */
const MAX_ANSWER_BYTES = 64 * 2 ** 20;

/**
 * Does what `fetch` does, but without its limits: that one gives up when nothing has come for five minutes, which a model
 * on the writer's own computer may take to read a long question. And once Node 20 has collected garbage, some answers no
 * longer end with their signal, so that nobody could stop a model that stalls. No redirect is followed, because the key
 * in a request must not go to another server.
 */
export const fetchWithoutRedirect: typeof fetch = async (address, init = {}) => {
  const { method, headers, body, signal } = init;
  signal?.throwIfAborted();
  const answer = await sendWebRequest(new URL(String(address)), {
    method: method === 'POST' ? method : 'GET',
    headers: Object.fromEntries(new Headers(headers)),
    body: body as string | undefined,
    signal: signal ?? new AbortController().signal,
    resolve: (host) => lookup(host, { all: true }),
  }).catch((error: Error) => {
    signal?.throwIfAborted();
    // Node names the lines of a library for this, also to a writer.
    const isPlain = /wrong version number|packet length too long/.test(error.message);
    const cause = isPlain ? new Error('这个端口不支持 https，本地服务请改用 http') : error;
    throw new TypeError('fetch failed', { cause });
  });
  const { statusCode: status = 0, statusMessage: statusText } = answer;
  if (status >= 300 && status < 400 && answer.headers.location) {
    answer.destroy();
    throw new TypeError('fetch failed', { cause: new Error('unexpected redirect') });
  }
  const told = Object.entries(answer.headersDistinct).flatMap(([name, values = []]) =>
    values.map((value): [string, string] => [name, value]),
  );
  const content = EMPTY.includes(status) ? null : bodyOf(answer);
  return new Response(content, { status, statusText, headers: told });
};

/**
 * Fails, and ends the transfer, as soon as the answer is too long. `Readable.toWeb` is no help here: when its reader
 * leaves early, what still arrives is thrown as an error that nobody can catch.
 */
function bodyOf(answer: Readable): ReadableStream<Uint8Array> {
  const pieces: AsyncIterator<Buffer> = answer[Symbol.asyncIterator]();
  let room = MAX_ANSWER_BYTES;
  return new ReadableStream({
    async pull(reader) {
      const { done, value } = await pieces.next();
      if (done) return reader.close();
      room -= value.length;
      if (room >= 0) return reader.enqueue(value);
      answer.destroy();
      throw new Error('服务返回的内容过长，已停止接收');
    },
    cancel: () => void answer.destroy(),
  });
}
