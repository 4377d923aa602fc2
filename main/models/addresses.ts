import { isIPv4 } from 'node:net';
import { endpointRoot } from '#shared/endpoint-root';
import type { ApiConnection, ApiProtocol } from '#shared/records/settings';
import { attempt } from '../attempt';

const MAX_ADDRESS_CHARS = 2048;

/**
 * Whether a model endpoint may have this base address: HTTPS anywhere, plain HTTP only on this computer and in the
 * local network. It may contain neither a secret nor a query.
 */
export function isValidEndpointBaseUrl(baseUrl: unknown): boolean {
  const text = typeof baseUrl === 'string' ? baseUrl.trim() : '';
  const url = text.length <= MAX_ADDRESS_CHARS && attempt(() => new URL(text));
  // An empty query or fragment does not show in the parsed address.
  if (!url || url.username || url.password || /[?#]/.test(text)) return false;
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLocalHost(url.hostname));
}

/** The parser has already written every IPv4 address with four numbers. */
const isLocalHost = (host: string) =>
  isIPv4(host)
    ? /^(127\.0\.0\.1$|10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.)/.test(host)
    : ['localhost', '[::1]'].includes(host) || host.endsWith('.local');

/** The root of an endpoint. Throws when the address is not valid. */
export function normalizeEngineBaseUrl(baseUrl: string, protocol: ApiProtocol): string {
  if (!isValidEndpointBaseUrl(baseUrl)) throw new Error(`模型平台 Base URL 无效: ${baseUrl}`);
  return endpointRoot(baseUrl, protocol);
}

export type Endpoint = Pick<ApiConnection, 'protocol' | 'baseUrl'>;

/**
 * Whether the server may be the writer's own, as all in the local network are. It loads a model first, and without a
 * graphics card it reads for minutes.
 */
export const isOwnServer = ({ protocol, baseUrl }: Endpoint) => protocol === 'ollama' || /^\s*http:/i.test(baseUrl);

/** Whether both are one endpoint, perhaps in other words. A key may be sent only to the one that it was saved for. */
export function isSameEndpoint(saved: Endpoint, asked: Endpoint): boolean {
  const rootOf = ({ protocol, baseUrl }: Endpoint) => attempt(() => normalizeEngineBaseUrl(baseUrl, protocol));
  const root = rootOf(saved);
  return root !== undefined && root === rootOf(asked) && saved.protocol === asked.protocol;
}
