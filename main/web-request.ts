import type { LookupAddress } from 'node:dns';
import { once } from 'node:events';
import { type IncomingMessage, request as requestPlain } from 'node:http';
import { request as requestSecure } from 'node:https';
import { pipeline, type Readable } from 'node:stream';
import { createSecureContext, type SecureContext } from 'node:tls';
import { constants, createUnzip } from 'node:zlib';
import type { Issuers } from './issuers.worker';
import { callWorker } from './remote';
import { unlessAborted } from './unless-aborted';

/** After so long a silence (ms) the other side is asked whether it is still there. */
const KEEP_ALIVE_MS = 30_000;
/**
 * How long (ms) each address of a host may take to accept the connection, when there are several. Node gives up after
 * 250, which a distant or busy server often needs.
 */
const PATIENCE = { autoSelectFamilyAttemptTimeout: 3000 };

export interface WebRequest {
  method?: 'GET' | 'POST';
  headers?: Record<string, string>;
  body?: string;
  signal: AbortSignal;
  /**
   * Where a host's name leads. The connection goes to one of these addresses and nowhere else, so whoever has judged
   * them has judged the connection. It is not called for a host that is written as an address.
   */
  resolve(host: string): Promise<LookupAddress[]>;
}

/** The content of an answer, and what came before it. */
type WebAnswer = Readable & Pick<IncomingMessage, 'statusCode' | 'statusMessage' | 'headers' | 'headersDistinct'>;

/** What Node says of a certificate whose issuer it doesn't know. */
export const UNKNOWN_ISSUER = /ISSUER_CERT|SELF_SIGNED_CERT|LEAF_SIGNATURE/;

/** Sends one request, and resolves when the answer begins. No redirect is followed. */
export async function sendWebRequest(url: URL, request: WebRequest): Promise<WebAnswer> {
  try {
    return await sendOnce(url, request);
  } catch (error) {
    // Virus guards put a certificate of their own in front of every service, and only the system knows its issuer.
    const isUnknown = UNKNOWN_ISSUER.test(Object(error).code);
    const secureContext = isUnknown && (await unlessAborted(contextOfSystem(), request.signal));
    if (!secureContext) throw error;
    return sendOnce(url, { ...request, secureContext });
  }
}

const { readIssuers } = callWorker<Issuers>('issuers', { idleMs: 1000 });
let systemContext: Promise<SecureContext | undefined> | undefined;

/**
 * Trusts also the issuers that only the system knows. Undefined when they can't be read; after a failure the next request
 * tries again.
 */
const contextOfSystem = () =>
  (systemContext ??= readIssuers()
    .then((ca) => ca && createSecureContext({ ca }))
    .catch(() => (systemContext = undefined)));

function sendOnce(
  url: URL,
  { resolve, body, ...options }: WebRequest & { secureContext?: SecureContext },
): Promise<WebAnswer> {
  const send = url.protocol === 'https:' ? requestSecure : requestPlain;
  return new Promise((answered, reject) => {
    const request = send(url, {
      ...options,
      // Services behind a shield against robots may turn away whoever gives no name.
      headers: { 'user-agent': 'Quilvane', ...options.headers },
      agent: false,
      ...PATIENCE,
      lookup: (host, { all }, done) => {
        resolve(host).then(
          (found) => (all ? done(null, found) : done(null, found[0]!.address, found[0]!.family)),
          (error) => done(error, '', 0),
        );
      },
    });
    // A connection that was lost without a word, as in a computer that slept, ends after some seconds more.
    request.on('socket', (socket) => socket.setKeepAlive(true, KEEP_ALIVE_MS));
    // When no address of the host answers, the error that holds all of them has no message of its own.
    request.on('error', (error) => reject(error instanceof AggregateError ? error.errors[0] : error));
    request.on('response', async (answer) => {
      // Whoever stops reading early does not wait for an error.
      answer.on('error', () => {});
      answered((await unpacked(answer)).on('error', () => {}));
    });
    request.end(body);
  });
}

/**
 * Some services compress all that they answer, though nobody has asked them to. Others only say so, as relays do that
 * unpack an answer and pass its headers on.
 */
async function unpacked(answer: IncomingMessage): Promise<WebAnswer> {
  const { statusCode, statusMessage, headers, headersDistinct } = answer;
  if (!headers['content-encoding']) return answer;
  await once(answer, 'readable').catch(() => {});
  const start: Buffer | null = answer.read(1);
  if (start) answer.unshift(start);
  // No text begins like gzip, and hardly any like what others call "deflate".
  if (start?.[0] !== 0x1f && start?.[0] !== 0x78) return answer;
  const content = pipeline(answer, createUnzip({ finishFlush: constants.Z_SYNC_FLUSH }), () => {});
  return Object.assign(content, { statusCode, statusMessage, headers, headersDistinct });
}
