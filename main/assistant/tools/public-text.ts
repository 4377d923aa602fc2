import { type LookupAddress, lookup } from 'node:dns';
import { get as getPlain, type IncomingMessage } from 'node:http';
import { get as getSecure } from 'node:https';
import type { LookupFunction } from 'node:net';
import { isDisallowedUpdateHostname } from '../../settings';

const MAX_REDIRECTS = 5;

interface Limits {
  maxChars: number;
  /** The message for a longer answer. */
  tooLong: string;
  signal: AbortSignal;
}

/**
 * Fetches a text from the public web; its `text` is null when the status tells of no success. An address is judged by
 * its name and by what that resolves to, and the connection goes to the address that was judged. So neither a redirect
 * nor a name server can lead into this computer or its network.
 */
export async function getPublicText(
  address: string,
  { maxChars, tooLong, signal }: Limits,
  isRefusedHost = isDisallowedUpdateHostname,
): Promise<{ status: number; text: string | null }> {
  const { protocol } = new URL(address);
  let url = new URL(address);
  try {
    for (let redirects = 0; ; redirects++) {
      if (url.protocol !== protocol || isRefusedHost(url.hostname)) throw refusal(url.hostname);
      const answer = await open(url, signal, isRefusedHost);
      const { statusCode: status = 0, headers } = answer;
      const isRedirect = status >= 300 && status < 400 && headers.location && redirects < MAX_REDIRECTS;
      if (status >= 200 && status < 300) return { status, text: await readText(answer, maxChars, tooLong) };
      answer.destroy();
      if (!isRedirect) return { status, text: null };
      url = new URL(headers.location!, url);
    }
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  }
}

const refusal = (host: string) => new Error(`拒绝访问本机或内网地址: ${host}`);

function open(url: URL, signal: AbortSignal, isRefusedHost: (host: string) => boolean): Promise<IncomingMessage> {
  const judged: LookupFunction = (host, options, done) =>
    lookup(host, { ...options, all: true }, (error, found: LookupAddress[] = []) => {
      const [first] = found;
      if (error || !first || found.some(({ address }) => isRefusedHost(address))) done(error ?? refusal(host), '', 0);
      else if (options.all) done(null, found);
      else done(null, first.address, first.family);
    });
  const get = url.protocol === 'https:' ? getSecure : getPlain;
  return new Promise((resolve, reject) =>
    get(url, { signal, lookup: judged, agent: false }, resolve).on('error', reject),
  );
}

async function readText(answer: IncomingMessage, maxChars: number, tooLong: string): Promise<string> {
  let text = '';
  // An answer that is left early is closed, so the rest of it is never sent.
  for await (const piece of answer.setEncoding('utf8')) {
    text += piece;
    if (text.length > maxChars) throw new Error(tooLong);
  }
  return text;
}
