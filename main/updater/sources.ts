import type { AppSettings, UpdateChannelMode } from '#shared/records/settings';
import type { UpdaterState } from '#shared/records/updater';
import { normalizeUpdateChannelMode, sanitizeCustomUpdateUrl } from '../settings';
import {
  APP_DEFAULT_DOMESTIC_MIRROR_PREFIXES,
  APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL,
  APP_LATEST_RELEASE_API_URL,
  APP_LATEST_RELEASE_DOWNLOAD_BASE_URL,
  APP_RELEASES_URL,
} from './endpoints';
import { isSafeArtifactFilename, type ReleaseAsset, type ReleaseManifest, readAsset } from './release-metadata';
import { cleanVersion, isOwnRepositoryUrl } from './versions';

/**
 * Which sources are asked for a new version, and which for its installer. Only authoritative sources may say what size
 * and digest an installer has; mirrors are there for speed.
 */

/** What the writer has chosen. */
export type SourcePreferences = Partial<
  Pick<AppSettings, 'updateChannelMode' | 'customUpdateBaseUrl' | 'customMirrorPrefix'>
>;

/** The machine that an installer has to fit. */
export interface Machine {
  platform: string;
  arch: string;
  env: NodeJS.ProcessEnv;
}

export interface DownloadNode {
  url: string;
  /** The name that the writer sees. */
  label: string;
}

export interface UpdateSourceCandidate extends DownloadNode {
  trustLevel: NonNullable<UpdaterState['trustLevel']>;
  format: 'release-meta' | 'latest-yml' | 'github-api';
}

const GITHUB = 'GitHub 官方源';
const OFFICIAL = '官网主源';

const builtInOfficialBaseUrl = sanitizeCustomUpdateUrl(APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL);

/** The folder that the writer has entered, when it can be used. */
export const resolveUserCustomBaseUrl = (prefs: SourcePreferences) =>
  sanitizeCustomUpdateUrl(prefs.customUpdateBaseUrl);
const resolveEffectiveOfficialBaseUrl = (prefs: SourcePreferences) =>
  resolveUserCustomBaseUrl(prefs) ?? builtInOfficialBaseUrl;

function resolvePlatformAssetKey({ platform, arch, env }: Machine): string | undefined {
  if (platform === 'win32' && arch === 'x64') return 'win32-x64-nsis';
  if (platform === 'linux' && arch === 'x64') return env.APPIMAGE ? 'linux-x64-appimage' : 'linux-x64-deb';
  if (platform === 'darwin' && (arch === 'arm64' || arch === 'x64')) return `darwin-${arch}-dmg`;
  return;
}

/** The installer of a release for this machine. */
export function resolveManifestAsset(
  manifest: ReleaseManifest | undefined,
  machine: Machine,
): ReleaseAsset | undefined {
  const key = resolvePlatformAssetKey(machine);
  if (!key || !manifest) return;
  const keys = key === 'linux-x64-deb' ? [key, 'linux-x64-appimage'] : [key];
  return keys.map((each) => readAsset(manifest.assets[each])).find(Boolean);
}

function resolveMirrorPrefixes(prefs: SourcePreferences): { prefix: string; label: string }[] {
  const prefixes = new Map<string, string>();
  const add = (raw: unknown, kind: string) => {
    const prefix = sanitizeCustomUpdateUrl(raw, { trailingSlash: true });
    if (prefix && !prefixes.has(prefix)) prefixes.set(prefix, `${kind} (${new URL(prefix).host})`);
  };
  add(prefs.customMirrorPrefix, '自定义加速镜像');
  for (const prefix of APP_DEFAULT_DOMESTIC_MIRROR_PREFIXES) add(prefix, '国内加速镜像');
  return [...prefixes].map(([prefix, label]) => ({ prefix, label }));
}

function buildGithubAssetDownloadUrl(fileName: string, version?: string): string {
  const file = encodeURIComponent(fileName.trim());
  const clean = cleanVersion(version);
  return clean
    ? `${APP_RELEASES_URL}/download/v${encodeURIComponent(clean)}/${file}`
    : `${APP_LATEST_RELEASE_DOWNLOAD_BASE_URL}/${file}`;
}

interface MetadataCheckPlan {
  channelMode: UpdateChannelMode;
  authoritative: UpdateSourceCandidate[];
  mirrors: UpdateSourceCandidate[];
}

export function buildMetadataCheckPlan(prefs: SourcePreferences, platform: string): MetadataCheckPlan {
  const channelMode = normalizeUpdateChannelMode(prefs.updateChannelMode);
  const yamlName = { linux: 'latest-linux.yml', win32: 'latest.yml', darwin: 'latest.yml' }[platform];
  const trusted = (folder: string, label: string): UpdateSourceCandidate[] => [
    { url: `${folder}/release-meta.json`, label, trustLevel: 'authoritative', format: 'release-meta' },
    ...(yamlName
      ? [{ url: `${folder}/${yamlName}`, label, trustLevel: 'authoritative', format: 'latest-yml' } as const]
      : []),
  ];
  const mirror = (folder: string, label: string): UpdateSourceCandidate => ({
    url: `${folder}/release-meta.json`,
    label,
    trustLevel: 'mirror-unverified',
    format: 'release-meta',
  });

  const authoritative = trusted(APP_LATEST_RELEASE_DOWNLOAD_BASE_URL, GITHUB);
  authoritative.push({
    url: APP_LATEST_RELEASE_API_URL,
    label: 'GitHub Releases API',
    trustLevel: 'authoritative',
    format: 'github-api',
  });
  const mirrors: UpdateSourceCandidate[] = [];
  if (channelMode !== 'github-direct') {
    if (builtInOfficialBaseUrl) authoritative.unshift(...trusted(builtInOfficialBaseUrl, OFFICIAL));
    const own = resolveUserCustomBaseUrl(prefs);
    if (own && own !== builtInOfficialBaseUrl) mirrors.push(mirror(own, '自定义官网源（未核验）'));
  }
  if (channelMode === 'auto') {
    const prefixes = resolveMirrorPrefixes(prefs);
    mirrors.push(...prefixes.map(({ prefix, label }) => mirror(prefix + APP_LATEST_RELEASE_DOWNLOAD_BASE_URL, label)));
  }
  return { channelMode, authoritative, mirrors };
}

/** Where an installer can be had, the best place first. */
export function buildAssetDownloadCandidates(wanted: {
  prefs: SourcePreferences;
  fileName: string;
  version?: string;
}): DownloadNode[] {
  const { prefs, fileName, version } = wanted;
  if (!isSafeArtifactFilename(fileName)) throw new Error(`非法安装包文件名: ${fileName}`);
  const mode = normalizeUpdateChannelMode(prefs.updateChannelMode);
  const onGithub = buildGithubAssetDownloadUrl(fileName, version);
  const official = resolveEffectiveOfficialBaseUrl(prefs);
  const nodes: DownloadNode[] = [];
  if (mode !== 'github-direct' && official) {
    nodes.push({ url: `${official}/${encodeURIComponent(fileName.trim())}`, label: OFFICIAL });
  }
  if (mode === 'auto') {
    nodes.push(...resolveMirrorPrefixes(prefs).map(({ prefix, label }) => ({ url: prefix + onGithub, label })));
  }
  if (mode !== 'official-custom') nodes.push({ url: onGithub, label: GITHUB });
  return nodes;
}

/** Whether the program may open an address in the system's browser. */
export function isAllowedExternalDownloadUrl(rawUrl: string, prefs: SourcePreferences): boolean {
  const url = sanitizeCustomUpdateUrl(rawUrl);
  if (!url) return false;
  if (isOwnRepositoryUrl(new URL(url))) return true;
  const official = resolveEffectiveOfficialBaseUrl(prefs);
  if (official && url.startsWith(`${official}/`)) return true;
  const isAuto = normalizeUpdateChannelMode(prefs.updateChannelMode) === 'auto';
  return isAuto && resolveMirrorPrefixes(prefs).some(({ prefix }) => url.startsWith(`${prefix}${APP_RELEASES_URL}/`));
}

/** The page where the writer can get a version by hand. */
export function resolveBestDownloadUrl(known: {
  prefs: SourcePreferences;
  version?: string;
  fileName?: string;
  releaseUrl?: string;
  trustLevel?: UpdaterState['trustLevel'];
}): string {
  const { prefs, version, fileName, releaseUrl, trustLevel } = known;
  if (trustLevel === 'mirror-unverified') return APP_RELEASES_URL;
  const isAllowed = (url: string) => isAllowedExternalDownloadUrl(url, prefs);
  if (isSafeArtifactFilename(fileName)) {
    const node = buildAssetDownloadCandidates({ prefs, fileName, version }).find(({ url }) => isAllowed(url));
    if (node) return node.url;
  }
  const official = resolveEffectiveOfficialBaseUrl(prefs);
  if (official && normalizeUpdateChannelMode(prefs.updateChannelMode) === 'official-custom') return `${official}/`;
  if (releaseUrl && isAllowed(releaseUrl)) return releaseUrl;
  const clean = cleanVersion(version);
  return clean ? `${APP_RELEASES_URL}/tag/v${encodeURIComponent(clean)}` : APP_RELEASES_URL;
}
