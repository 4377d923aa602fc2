import type { UpdaterState } from '#shared/records/updater';
import { trimmedText } from '#shared/values';
import { APP_RELEASES_URL, APP_REPO_PATH, GITHUB_WEB_HOST } from './endpoints';

/** Takes the blanks and the one "v" off that many write before a version. */
export const cleanVersion = (raw: unknown): string => (trimmedText(raw) ?? '').replace(/^v/i, '');

/** Windows show versions in one line, and a mirror could send a line of any length. */
const MAX_VERSION_CHARS = 64;

interface Semver {
  numbers: number[];
  prerelease: string[];
}

export function parseSemverParts(raw: string): Semver | undefined {
  const version = cleanVersion(raw);
  const found = /^(\d+)\.(\d+)\.(\d+)(?:-([A-Za-z0-9.-]+))?(?:\+[A-Za-z0-9.-]+)?$/.exec(version);
  if (!found || version.length > MAX_VERSION_CHARS) return;
  const [, major, minor, patch, prerelease] = found;
  return { numbers: [major, minor, patch].map(Number), prerelease: prerelease?.split('.') ?? [] };
}

/** Negative when the first version is older, positive when it is newer. */
export function compareSemver(a: string, b: string): number {
  const [first, second] = [parseSemverParts(a), parseSemverParts(b)];
  if (!first || !second) return a.trim().localeCompare(b.trim());
  const numbers = first.numbers.map((number, index) => number - second.numbers[index]!).find(Boolean);
  if (numbers) return numbers;
  // A version comes after its own previews.
  if (first.prerelease.length === 0 || second.prerelease.length === 0) {
    return second.prerelease.length - first.prerelease.length;
  }
  return comparePrereleases(first.prerelease, second.prerelease);
}

function comparePrereleases(a: string[], b: string[]): number {
  for (const [index, one] of a.entries()) {
    const other = b[index];
    if (other === undefined) return 1;
    const [isNumber, otherIsNumber] = [/^\d+$/.test(one), /^\d+$/.test(other)];
    const order =
      isNumber && otherIsNumber
        ? Number(one) - Number(other)
        : isNumber !== otherIsNumber
          ? Number(otherIsNumber) - Number(isNumber)
          : one.localeCompare(other);
    if (order !== 0) return order;
  }
  return a.length - b.length;
}

type Support = Pick<UpdaterState, 'supportMode' | 'supportReason'>;

/** Whether this copy of the program can replace itself, and if not, why. */
export function detectUpdateSupportMode(copy: {
  isPackaged: boolean;
  platform: string;
  /** The packager leaves a file with the address of updates. */
  hasAppUpdateConfig: boolean;
  env: NodeJS.ProcessEnv;
}): Support {
  const { isPackaged, platform, hasAppUpdateConfig, env } = copy;
  const manual = (supportReason: string): Support => ({ supportMode: 'manual', supportReason });
  if (!isPackaged) {
    const supportReason = '当前为开发态运行，支持检查新版本并打开高速下载通道；打包安装版支持一键应用内更新。';
    return { supportMode: 'dev', supportReason };
  }
  if (platform === 'win32') {
    return hasAppUpdateConfig
      ? { supportMode: 'native' }
      : manual('当前安装包未包含自动更新配置，请通过官方下载通道或 GitHub Releases 下载新版安装。');
  }
  if (platform === 'linux') {
    return env.APPIMAGE && hasAppUpdateConfig
      ? { supportMode: 'native' }
      : manual('Linux 下仅 AppImage 版本支持应用内直接替换升级；当前安装方式可通过官方下载通道获取新版。');
  }
  if (platform === 'darwin') {
    return manual('开源版 macOS 安装包未携带商业代码签名，检测到新版本后将引导下载最新 DMG。');
  }
  return manual('当前平台暂不支持应用内自动替换，检测到新版本后可前往下载页获取新版。');
}

export const isOwnRepositoryUrl = ({ hostname, pathname }: URL): boolean => {
  const path = pathname.toLowerCase();
  const own = APP_REPO_PATH.toLowerCase();
  return hostname === GITHUB_WEB_HOST && (path === own || path.startsWith(`${own}/`));
};

/** The address of a release's page, or of all releases when this is none of ours. */
export function sanitizeReleaseUrl(raw: unknown): string {
  const url = typeof raw === 'string' && URL.canParse(raw) ? new URL(raw) : null;
  return url?.protocol === 'https:' && isOwnRepositoryUrl(url) ? url.href : APP_RELEASES_URL;
}

export function buildVersionReleaseUrl(version?: string): string {
  if (!version) return APP_RELEASES_URL;
  const tag = version.startsWith('v') ? version : `v${version}`;
  return sanitizeReleaseUrl(`${APP_RELEASES_URL}/tag/${encodeURIComponent(tag)}`);
}

const MANIFEST_MISSING = ['404', 'no published versions', 'cannot find latest', 'latest.yml', 'latest-linux.yml'];
const NO_CONNECTION = [
  'enotfound',
  'econnrefused',
  'etimedout',
  'econnreset',
  'err_internet_disconnected',
  'err_connection',
  'fetch failed',
  'timeout',
  'aborted',
  // What Node says of a computer without a network.
  'eai_again',
  'enetunreach',
  'ehostunreach',
  'socket hang up',
];

/** What the writer reads when something failed. */
export function formatUpdaterError(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error ?? '');
  const lower = message.toLowerCase();
  if (MANIFEST_MISSING.some((word) => lower.includes(word))) {
    return '暂未找到对应的自动更新清单（新版可能仍在构建中，请稍后重试或点击前往 GitHub Releases 查看）。';
  }
  if (NO_CONNECTION.some((word) => lower.includes(word))) {
    return '无法连接 GitHub 或加速更新服务器，请检查网络或切换更新源后重试。';
  }
  const text = message.replace(/\s+/g, ' ').trim();
  if (!text) return '检查更新失败，请稍后重试。';
  return text.length > 240 ? `${text.slice(0, 240)}…` : text;
}
