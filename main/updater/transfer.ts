import type { LookupAddress } from 'node:dns';
import { isIP } from 'node:net';
import { isDisallowedUpdateHostname, isStandInAddress } from '../settings';
import { AUTHORITATIVE_HOSTS } from './endpoints';

const MAX_REDIRECTS = 6;

export interface HttpAnswer {
  status: number;
  /** By lower-case name. */
  headers: Record<string, string | string[] | undefined>;
  body: AsyncIterable<Uint8Array>;
  /** Ends the transfer. */
  discard(): void;
}

/** How requests are sent and names resolved. Tests hand in recorded answers. */
export interface Network {
  /** Sends one request to one of these addresses. It follows no redirect, and its body fails when the signal aborts. */
  get(
    url: string,
    options: { headers: Record<string, string>; signal: AbortSignal; addresses: LookupAddress[] },
  ): Promise<HttpAnswer>;
  resolve(host: string): Promise<LookupAddress[]>;
}

interface SafeFetchOptions {
  /** Names the source in messages. */
  label: string;
  signal: AbortSignal;
  headers?: Record<string, string>;
  /** Whether a redirect may lead to an address with a query, as signed ones have. */
  allowQuery?: boolean;
  /** Refuses every host but GitHub's and our own. */
  authoritativeOnly?: boolean;
}

/**
 * Fetches an address and follows its redirects. Each address on the way has to be a public one over HTTPS, by its name
 * and by what the name resolves to, and the connection goes to what was judged.
 */
export async function fetchWithSafeRedirects(
  network: Network,
  address: string,
  { label, signal, headers = {}, allowQuery, authoritativeOnly }: SafeFetchOptions,
): Promise<HttpAnswer> {
  let url = new URL(address);
  for (let redirects = 0; ; redirects++) {
    const refusal = refusalOf(url, redirects > 0 && allowQuery);
    if (refusal) throw new Error(label + refusal);
    if (authoritativeOnly && !AUTHORITATIVE_HOSTS.includes(url.hostname)) {
      throw new Error(`权威更新请求被重定向至非官方主机 (${url.hostname})，已拒绝`);
    }
    const addresses = await resolvePublicHost(network, url.hostname);
    const answer = await network.get(url.href, { headers, signal, addresses });
    if (answer.status < 300 || answer.status > 399) return answer;
    answer.discard();
    const { location } = answer.headers;
    if (typeof location !== 'string' || !location) {
      throw new Error(`${label}返回重定向 HTTP ${answer.status} 但缺少 Location`);
    }
    if (redirects === MAX_REDIRECTS) throw new Error(`${label}重定向次数过多（>${MAX_REDIRECTS}）`);
    url = new URL(location, url);
  }
}

function refusalOf(url: URL, allowQuery = false): string | undefined {
  if (url.protocol !== 'https:') return '必须使用 HTTPS 协议';
  if (url.username || url.password) return '不允许包含账号或密码凭据';
  if (url.hash) return '不允许包含锚点参数';
  if (url.search && !allowQuery) return '不允许包含查询参数';
  return isDisallowedUpdateHostname(url.hostname) ? '禁止指向本机、回环或局域网地址' : undefined;
}

/** The addresses of a host. Throws when one of them lies in this computer or its network. */
async function resolvePublicHost({ resolve }: Network, hostname: string): Promise<LookupAddress[]> {
  const host = hostname.replace(/^\[|\]$/g, '');
  const family = isIP(host);
  if (family) return [{ address: host, family }];
  const addresses = await resolve(host);
  if (addresses.length === 0) throw new Error(`无法解析更新服务器主机名 (${host})`);
  if (addresses.some(({ address }) => !isStandInAddress(address) && isDisallowedUpdateHostname(address))) {
    throw new Error(`更新服务器主机 (${host}) 解析到了私网或保留地址，已拦截`);
  }
  return addresses;
}
