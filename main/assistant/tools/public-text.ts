import { lookup } from 'node:dns/promises';
import type { Readable } from 'node:stream';
import { isDisallowedUpdateHostname, isStandInAddress } from '../../settings';
import { sendWebRequest } from '../../web-request';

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
  const resolve = async (host: string) => {
    const found = await lookup(host, { all: true });
    if (found.some(({ address }) => !isStandInAddress(address) && isRefusedHost(address))) throw refusal(host);
    return found;
  };
  let url = new URL(address);
  try {
    for (let redirects = 0; ; redirects++) {
      if (url.protocol !== protocol || isRefusedHost(url.hostname)) throw refusal(url.hostname);
      const answer = await sendWebRequest(url, { signal, resolve });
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

async function readText(answer: Readable, maxChars: number, tooLong: string): Promise<string> {
  let text = '';
  // An answer that is left early is closed, so the rest of it is never sent.
  for await (const piece of answer.setEncoding('utf8')) {
    text += piece;
    if (text.length > maxChars) throw new Error(tooLong);
  }
  return text;
}
