/*
 * Turns two descriptions of a release, a JSON file and a small YAML manifest, into one common
 * shape. Both parsers clean and check the version first and return undefined when it is unusable.
 * Both then pass each installer entry through the same check, which drops a bad entry without
 * rejecting the release, so a valid result may have no assets at all.
 */
import { isPlainObject, trimmedText } from '#shared/values';
import { normalizeReleaseNotes } from './release-notes';
import { cleanVersion, parseSemverParts } from './versions';

/** What is known of one release. */
export interface ReleaseManifest {
  version: string;
  tag: string;
  publishedAt: string;
  releaseNotes?: string;
  /** By the kind of the installer, such as "win32-x64-nsis". */
  assets: Record<string, ReleaseAsset>;
}

export interface ReleaseAsset {
  file: string;
  size: number;
  /** The digest in Base64. */
  sha512: string;
  sha256?: string;
}

export const MAX_UPDATE_INSTALLER_BYTES = 512 * 1024 * 1024;

/**
 * The first character must be a letter or digit and no slash is allowed, so the name cannot hold a
 * path. The pattern is tested on the trimmed name, so a caller has to trim it before use, as
 * readAsset does.
 */
export const isSafeArtifactFilename = (name: unknown): name is string =>
  typeof name === 'string' && /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(name.trim()) && !name.includes('..');

/**
 * A digest of 64 bytes takes 86 Base64 characters, or 88 with its padding; both spellings pass.
 */
const isValidSha512Base64 = (raw: unknown): raw is string =>
  typeof raw === 'string' &&
  /^[A-Za-z0-9+/]+={0,2}$/.test(raw.trim()) &&
  Buffer.from(raw.trim(), 'base64').length === 64;

/**
 * Both ends count: 1 byte and exactly 536,870,912 bytes pass. Number.isSafeInteger also refuses
 * NaN, fractions and numbers given as strings.
 */
export const isInstallerSize = (size: unknown): size is number =>
  Number.isSafeInteger(size) && (size as number) >= 1 && (size as number) <= MAX_UPDATE_INSTALLER_BYTES;

/** Undefined for an entry that cannot be downloaded and checked. */
export function readAsset(raw: unknown): ReleaseAsset | undefined {
  if (!isPlainObject(raw)) return;
  const { file, size, sha512 } = raw;
  if (!isSafeArtifactFilename(file) || !isInstallerSize(size) || !isValidSha512Base64(sha512)) return;
  const sha256 = trimmedText(raw.sha256);
  return { file: file.trim(), size, sha512: sha512.trim(), ...(sha256 && { sha256 }) };
}

/** Reads `release-meta.json`, the description that comes with each of our releases. */
export function parseReleaseMetaJson(raw: unknown): ReleaseManifest | undefined {
  if (!isPlainObject(raw)) return;
  const version = cleanVersion(raw.version);
  const tag = trimmedText(raw.tag) ?? `v${version}`;
  // The tag has to name the same version: with version 2.0.0, the tag v2.0.1 makes the whole
  // description invalid.
  if (!parseSemverParts(version) || cleanVersion(tag) !== version) return;
  const entries = Object.entries(isPlainObject(raw.assets) ? raw.assets : {});
  const assets: ReleaseManifest['assets'] = {};
  for (const [key, entry] of entries) {
    const asset = readAsset(entry);
    if (asset) assets[key] = asset;
  }
  return {
    version,
    tag,
    publishedAt: trimmedText(raw.publishedAt) ?? new Date().toISOString(),
    releaseNotes: normalizeReleaseNotes(raw.releaseNotes),
    assets,
  };
}

/** Reads the manifest that installers are packed with, a small part of YAML. */
export function parseLatestYamlToManifest(rawText: string): ReleaseManifest | undefined {
  const top: Record<string, string> = {};
  const files: Record<string, string>[] = [];
  let isInFiles = false;
  for (const line of rawText.split(/\r?\n/)) {
    if (!line.trim() || line.trim().startsWith('#')) continue;
    // Only a line that starts with a word at the left edge matches, so indented lines and list
    // items fall through to the second pattern. The key ends at the first colon, which leaves the
    // colons of a time in the value.
    const [, topKey, topValue = ''] = /^(\w+):(.*)$/.exec(line) ?? [];
    if (topKey) {
      isInFiles = topKey === 'files';
      top[topKey] = unquoteYamlValue(topValue);
      continue;
    }
    const [, dash, key, value = ''] = /^\s*(-\s+)?(\w+):(.*)$/.exec(line) ?? [];
    if (!isInFiles || !key) continue;
    if (dash) files.push({});
    const file = files.at(-1);
    // A field that comes before the first dash belongs to no entry and is dropped.
    if (file) file[key] = unquoteYamlValue(value);
  }
  const version = cleanVersion(top.version);
  if (!parseSemverParts(version)) return;
  const assets: ReleaseManifest['assets'] = {};
  for (const { url = '', sha512, size } of files) {
    const key = inferPlatformKeyFromFile(url);
    // A missing size becomes NaN here, which readAsset refuses.
    const asset = readAsset({ file: url, sha512, size: Number(size) });
    // When two files have the same kind, the later one replaces the earlier.
    if (key && asset) assets[key] = asset;
  }
  return { version, tag: `v${version}`, publishedAt: top.releaseDate || new Date().toISOString(), assets };
}

/**
 * The closing quote must be the same character as the opening one; otherwise the value keeps its
 * quotes.
 */
const unquoteYamlValue = (value: string) => value.trim().replace(/^(['"])(.*)\1$/, '$2');

function inferPlatformKeyFromFile(fileName: string): string | undefined {
  const name = fileName.toLowerCase();
  if (name.endsWith('.exe')) return 'win32-x64-nsis';
  if (name.endsWith('.appimage')) return 'linux-x64-appimage';
  if (name.endsWith('.deb')) return 'linux-x64-deb';
  if (name.endsWith('.dmg')) return /arm64|aarch64/.test(name) ? 'darwin-arm64-dmg' : 'darwin-x64-dmg';
  return;
}
