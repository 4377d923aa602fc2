import type { LookupAddress } from 'node:dns';
import { lookup } from 'node:dns/promises';
import { attempt } from '../attempt';
import { parseMappedIpv4FromIpv6 } from '../settings';

/**
 * Which addresses a connector may have. Servers of the writer's own network are allowed, but never those that give
 * secrets to whoever asks: clouds answer programs on their machines at link-local addresses.
 */

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '::1', '[::1]'];
const BLOCKED_METADATA_HOSTS = [
  '169.254.169.254',
  'metadata.google.internal',
  'metadata.goog',
  '100.100.100.200',
  'fd00:ec2::254',
  '[fd00:ec2::254]',
];
const MAX_URL_CHARS = 2048;

/** Returns the parsed address, or throws with what the writer can do about it. */
export function validateExternalKbUrl(urlStr: unknown): URL {
  const text = typeof urlStr === 'string' ? urlStr.trim() : '';
  if (!text || text.includes('\0')) throw new Error('外部知识库服务地址无效');
  if (text.length > MAX_URL_CHARS) throw new Error('外部知识库服务地址过长');
  const url = attempt(() => new URL(text));
  if (!url) throw new Error('外部知识库服务地址格式不合法');
  if (url.username || url.password) {
    throw new Error('外部服务地址不允许内嵌用户名或密码，请使用加密 Token 字段配置鉴权');
  }
  const host = url.hostname.toLowerCase();
  if (!host) throw new Error('外部服务地址缺少主机名');
  if (isLinkLocalOrMetadataHost(host)) throw new Error(`出于安全原因禁止访问元数据或链路本地地址: ${host}`);
  if (url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(host))) return url;
  throw new Error(
    url.protocol === 'http:'
      ? '出于安全原因，远程服务必须使用 https://，仅本机环回（127.0.0.1 / localhost / [::1]）允许 http://'
      : `不支持的外部知识库协议: ${url.protocol}（仅允许 https:// 或本机环回 http://）`,
  );
}

/** Takes a host of a parsed address, or an address that a name resolves to. */
function isLinkLocalOrMetadataHost(hostname: string): boolean {
  // A name means the same with a dot at its end.
  const host = hostname
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/\.+$/, '');
  const isForbidden = (address: string) =>
    BLOCKED_METADATA_HOSTS.includes(address) || /^(169\.254|0\.\d+)\.\d+\.\d+$/.test(address);
  if (!host || isForbidden(host) || ['::', '0:0:0:0:0:0:0:0'].includes(host)) return true;
  return /^fe[89ab][\da-f]:/.test(host) || isForbidden(parseMappedIpv4FromIpv6(host) ?? '');
}

/**
 * Resolves the host's name once and throws when it leads to a forbidden address. Returns what to connect to; a name
 * that cannot be resolved rejects only then.
 */
export async function assertResolvedEndpointSafe({ hostname }: URL): Promise<() => Promise<LookupAddress[]>> {
  const host = hostname.toLowerCase().replace(/^\[|\]$/g, '');
  const resolving = lookup(host, { all: true });
  const found = await resolving.catch(() => []);
  const refused = found.find(({ address }) => isLinkLocalOrMetadataHost(address));
  if (refused && !LOOPBACK_HOSTS.includes(host)) {
    throw new Error(`出于安全原因禁止连接到元数据或链路本地地址 (${refused.address})`);
  }
  return () => resolving;
}
