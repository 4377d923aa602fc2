import { attempt } from '../../attempt';
import { textWithin } from '../../text-within';
import { fetchWithKey } from '../key-header';

/** The libraries parse errors and events whole. Nothing else runs meanwhile, and some megabytes can take a minute. */
const MAX_ERROR_BYTES = 512 * 1024;
/** A whole chapter, sent at once as the argument of a tool, takes less. */
const MAX_EVENT_BYTES = 2 * 2 ** 20;
/** It comes from a wrong address, and from networks that want people to log in first. */
const WEB_PAGE = '收到的是网页，不是回答。请检查接口地址；酒店等处的网络，请先在浏览器里登录';
const TOO_LONG = '服务返回的内容过长，已停止接收';

/** Some servers send what went wrong as a successful answer, which the libraries would take for an empty stream. */
export const fetchStream: typeof fetch = async (address, init) => {
  const answer = await fetchWithKey(address, init);
  if (!answer.ok || !answer.body) {
    const reason = await textWithin(MAX_ERROR_BYTES, answer.body, '').catch(() => '');
    return new Response(reason || null, answer);
  }
  // Only the text tells: some servers call their events JSON, and older ones of llama.cpp have a field "error" for errors.
  const [start, events] = answer.body.tee();
  const reader = start.getReader();
  const { value = [] } = await reader.read();
  void reader.cancel();
  if (/^\s*(error:\s*)?[{[<]/.test(Buffer.from(value).toString('latin1'))) {
    const text = await textWithin(MAX_ERROR_BYTES, events, TOO_LONG);
    const event = eventOfWhole(text);
    if (event) return new Response(event, answer);
    throw new Error(/^\s*</.test(text) ? WEB_PAGE : text);
  }
  return new Response(events.pipeThrough(soundEvents()), answer);
};

/** Some servers send their answer as a whole when there are tools. This makes it the only event of a stream. */
function eventOfWhole(text: string): string | undefined {
  const answer = Object(attempt(() => JSON.parse(text))) as {
    choices?: { message?: object; finish_reason?: string }[] | null;
  };
  const { message: delta, finish_reason } = answer.choices?.[0] ?? {};
  return delta && `data: ${JSON.stringify({ choices: [{ delta, finish_reason: finish_reason || 'stop' }] })}\n\n`;
}

/**
 * The reason that a server has given, or "stop". Some give none, or an empty one again behind it, and the library would
 * take the answer for cut off. It begins with the blank line that some leave out behind their last event.
 */
const endFor = (reason: string) =>
  Buffer.from(`\n\ndata: {"choices":[{"delta":{},"finish_reason":"${reason || 'stop'}"}]}\n\n`, 'latin1');

/**
 * Ends a stream that has a longer event, and gives a whole answer a reason to have ended. It ends where the server says
 * so: some never close the connection, or break it off.
 */
function soundEvents(): TransformStream<Uint8Array, Uint8Array> {
  let last = '\n';
  /** The event that has not ended yet. */
  let event = '\n';
  let reason = '';
  /** Anthropic's events have another field for it, and an end of their own. */
  let hasStopReason = false;
  return new TransformStream({
    transform(piece, out) {
      const added = Buffer.from(piece).toString('latin1');
      const text = last + added;
      const end = Math.max(text.lastIndexOf('\n\n'), text.lastIndexOf('\n\r\n'));
      event = end < 0 ? event + added : text.slice(end);
      if (event.length > MAX_EVENT_BYTES) throw new Error(TOO_LONG);
      for (const [, field, given] of text.matchAll(/"(finish|stop)_reason"\s*:\s*"(?!null")([^"\\]+)"/g)) {
        if (field === 'finish') reason = given!;
        else hasStopReason = true;
      }
      last = text.slice(-80);
      out.enqueue(piece);
      if (!/[\r\n]data:\s*\[DONE\]/.test(text)) return;
      if (reason || !hasStopReason) out.enqueue(endFor(reason));
      out.terminate();
    },
    flush(out) {
      const data = event.slice(event.lastIndexOf('\ndata:') + '\ndata:'.length);
      if (attempt(() => JSON.parse(data))) out.enqueue(Buffer.from('\n\n'));
    },
  });
}
