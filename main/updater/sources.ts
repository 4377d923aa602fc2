import type { AppSettings } from '#shared/records/settings';
import {
  APP_DEFAULT_DOMESTIC_MIRROR_PREFIXES,
  APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL,
  APP_LATEST_RELEASE_API_URL,
  APP_LATEST_RELEASE_DOWNLOAD_BASE_URL,
  APP_RELEASES_URL,
} from './endpoints';
import type { Installer, ReleaseFormat } from './releases';

/**
 * Which sources are asked for a new version, and which for its installer. Only authoritative sources may say what size
 * and digest an installer has; mirrors are there for speed.
 */

/** What the writer has chosen. The settings keep folders without a slash at the end, and prefixes with one. */
export type SourcePreferences = Pick<AppSettings, 'updateChannelMode' | 'customUpdateBaseUrl' | 'customMirrorPrefix'>;

export interface Source {
  url: string;
  /** The name that the writer sees. */
  label: string;
}

export interface ReleaseSource extends Source {
  format: ReleaseFormat;
}

export const GITHUB = 'GitHub 官方源';
const OFFICIAL = '官网主源';
/** The packager writes one for each system that it makes installers for. */
const MANIFESTS: Record<string, string> = { linux: 'latest-linux.yml', win32: 'latest.yml', darwin: 'latest.yml' };

/** Who can tell of the newest release, in the order in which they are asked. */
export function releaseSources(
  prefs: SourcePreferences,
  platform: string,
): { authoritative: ReleaseSource[]; mirrors: ReleaseSource[] } {
  const { updateChannelMode: mode, customUpdateBaseUrl: own } = prefs;
  const trusted: Source[] = [{ url: APP_LATEST_RELEASE_DOWNLOAD_BASE_URL, label: GITHUB }];
  const mirrors = throughMirrors(prefs, APP_LATEST_RELEASE_DOWNLOAD_BASE_URL);
  if (mode !== 'github-direct') {
    const official = APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL;
    if (official) trusted.unshift({ url: official, label: OFFICIAL });
    if (own) mirrors.unshift({ url: own, label: '自定义官网源（未核验）' });
  }
  const fileIn = (file: string, format: ReleaseFormat) => (folder: Source) => ({
    url: `${folder.url}/${file}`,
    label: folder.label,
    format,
  });
  const meta = fileIn('release-meta.json', 'release-meta');
  const manifest = MANIFESTS[platform];
  const trustedFiles = manifest ? [meta, fileIn(manifest, 'latest-yml')] : [meta];
  return {
    authoritative: [
      ...trusted.flatMap((folder) => trustedFiles.map((file) => file(folder))),
      { url: APP_LATEST_RELEASE_API_URL, label: 'GitHub Releases API', format: 'github-api' },
    ],
    mirrors: mirrors.map(meta),
  };
}

/** Where an installer can be had, the best place first. */
export function downloadNodes(prefs: SourcePreferences, { version, file }: Installer): Source[] {
  const { updateChannelMode: mode, customUpdateBaseUrl: own } = prefs;
  const folder = own ?? APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL;
  const onGithub = `${APP_RELEASES_URL}/download/v${encodeURIComponent(version)}/${file}`;
  const nodes = throughMirrors(prefs, onGithub);
  if (folder && mode !== 'github-direct') nodes.unshift({ url: `${folder}/${file}`, label: OFFICIAL });
  if (mode !== 'official-custom') nodes.push({ url: onGithub, label: GITHUB });
  return nodes;
}

/** An address of GitHub as the proxies serve it, the writer's own first. They are asked only in the mode "auto". */
function throughMirrors({ updateChannelMode, customMirrorPrefix: own }: SourcePreferences, url: string): Source[] {
  if (updateChannelMode !== 'auto') return [];
  const prefixes = new Set([...(own ? [own] : []), ...APP_DEFAULT_DOMESTIC_MIRROR_PREFIXES]);
  return [...prefixes].map((prefix) => {
    const kind = prefix === own ? '自定义加速镜像' : '国内加速镜像';
    return { url: prefix + url, label: `${kind} (${new URL(prefix).host})` };
  });
}
