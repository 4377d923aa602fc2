import type { LookupAddress } from 'node:dns';
import { isIP } from 'node:net';
import { isDisallowedUpdateHostname, sanitizeCustomUpdateUrl } from '../settings';
import { APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL, AUTHORITATIVE_GITHUB_HOSTS } from './endpoints';

const MAX_SAFE_REDIRECT_HOPS = 6;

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
  signal: AbortSignal;
  headers?: Record<string, string>;
  /** Names the source in messages. */
  fieldLabel?: string;
  allowQueryOnRedirect?: boolean;
  /** Refuses every host but GitHub's and our own. */
  authoritativeOnly?: boolean;
  maxHops?: number;
}

/**
 * Fetches an address and follows its redirects. Each address on the way has to be a public one over HTTPS, by its name
 * and by what the name resolves to, and the connection goes to what was judged.
 */
export async function fetchWithSafeRedirects(
  network: Network,
  initialUrl: string,
  options: SafeFetchOptions,
): Promise<HttpAnswer> {
  const { signal, headers = {}, fieldLabel, maxHops = MAX_SAFE_REDIRECT_HOPS } = options;
  const label = fieldLabel ?? '更新请求';
  let url = initialUrl;
  for (let hop = 0; ; hop++) {
    url = validateRuntimeTransferUrl(url, {
      fieldLabel: fieldLabel ?? '更新请求地址',
      allowQuery: hop > 0 && options.allowQueryOnRedirect,
    });
    const { hostname } = new URL(url);
    if (options.authoritativeOnly && !isAuthoritativeRedirectHost(hostname)) {
      throw new Error(`权威更新请求被重定向至非官方主机 (${hostname})，已拒绝`);
    }
    const addresses = await resolvePublicHost(network, hostname);
    const answer = await network.get(url, { headers, signal, addresses });
    if (answer.status < 300 || answer.status > 399) return answer;
    answer.discard();
    const location = answer.headers.location;
    if (typeof location !== 'string' || !location) {
      throw new Error(`${label}返回重定向 HTTP ${answer.status} 但缺少 Location`);
    }
    if (hop === maxHops) throw new Error(`${label}重定向次数过多（>${maxHops}）`);
    url = new URL(location, url).href;
  }
}

/** Checks the address of one request and returns it in its normal form. */
function validateRuntimeTransferUrl(raw: string, { fieldLabel = '下载链接', allowQuery = false } = {}): string {
  const refuse = (reason: string) => new Error(fieldLabel + reason);
  const text = raw.trim();
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is looked for.
  if (!text || /[\u0000-\u001F\u007F\\]/.test(text)) throw refuse('包含非法字符或为空');
  if (!URL.canParse(text)) throw refuse('不是合法 URL');
  const url = new URL(text);
  if (url.protocol !== 'https:') throw refuse('必须使用 HTTPS 协议');
  if (url.username || url.password) throw refuse('不允许包含账号或密码凭据');
  if (url.hash) throw refuse('不允许包含锚点参数');
  if (url.search && !allowQuery) throw refuse('不允许包含查询参数');
  if (isDisallowedUpdateHostname(url.hostname)) throw refuse('禁止指向本机、回环或局域网地址');
  return url.href;
}

/** The addresses of a host. Throws when one of them lies in this computer or its network. */
async function resolvePublicHost({ resolve }: Network, hostname: string): Promise<LookupAddress[]> {
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase();
  if (isDisallowedUpdateHostname(host)) throw new Error(`禁止连接受限或内网更新主机 (${host})`);
  const family = isIP(host);
  if (family) return [{ address: host, family }];
  const addresses = await resolve(host);
  if (addresses.length === 0) throw new Error(`无法解析更新服务器主机名 (${host})`);
  if (!addresses.every(({ address }) => isAllowedPublicIp(address))) {
    throw new Error(`更新服务器主机 (${host}) 解析到了私网或保留地址，已拦截`);
  }
  return addresses;
}

const isAllowedPublicIp = (address: string) => isIP(address) !== 0 && !isDisallowedUpdateHostname(address);

function isAuthoritativeRedirectHost(hostname: string): boolean {
  const host = hostname.trim().toLowerCase();
  const own = sanitizeCustomUpdateUrl(APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL);
  return AUTHORITATIVE_GITHUB_HOSTS.includes(host) || (own !== undefined && new URL(own).hostname === host);
}
