import { isPlainObject, trimmedText } from '#shared/values';
import { APP_RELEASES_URL, APP_REPO_URL } from './endpoints';
import { normalizeReleaseNotes } from './release-notes';
import { cleanVersion, isVersion } from './versions';

/** What a source tells of its newest release. */
export interface Release {
  version: string;
  releaseName: string;
  /** Markdown. */
  releaseNotes?: string;
  releaseDate?: string;
  /** Its page in our own repository. */
  releaseUrl: string;
  /** By their kind, such as "win32-x64-nsis". */
  installers: Record<string, Installer>;
}

/** An installer that can be downloaded, and then checked by its size and digest. */
export interface Installer {
  version: string;
  /** A plain file name. */
  file: string;
  size: number;
  /** In Base64. */
  sha512: string;
}

export interface Machine {
  platform: string;
  arch: string;
  env: NodeJS.ProcessEnv;
}

export type ReleaseFormat = keyof typeof releaseReaders;

export const MAX_UPDATE_INSTALLER_BYTES = 512 * 1024 * 1024;

/**
 * The formats in which a source may describe a release. Each returns null when there is no release, and throws when the
 * description is not valid; `label` then names the source.
 */
export const releaseReaders = {
  /** `release-meta.json`, which comes with each of our releases. */
  'release-meta'(text: string, label: string): Release {
    const raw = fieldsOf(JSON.parse(text));
    const version = cleanVersion(raw.version);
    const releaseName = trimmedText(raw.tag) ?? `v${version}`;
    if (!isVersion(version) || cleanVersion(releaseName) !== version) {
      throw new Error(`${label} release-meta.json 格式无效`);
    }
    return {
      version,
      releaseName,
      releaseNotes: normalizeReleaseNotes(raw.releaseNotes),
      releaseDate: trimmedText(raw.publishedAt) ?? new Date().toISOString(),
      releaseUrl: pageOf(version),
      installers: readInstallers(version, Object.entries(fieldsOf(raw.assets))),
    };
  },

  /** The manifest that installers are packed with, a small part of YAML. */
  'latest-yml'(text: string, label: string): Release {
    const { top, files } = readYaml(text);
    const version = cleanVersion(top.version);
    if (!isVersion(version)) throw new Error(`${label} YAML 清单格式无效`);
    return {
      version,
      releaseName: `v${version}`,
      releaseDate: top.releaseDate || new Date().toISOString(),
      releaseUrl: pageOf(version),
      installers: readInstallers(
        version,
        files.map(({ url = '', sha512, size }) => [kindOf(url), { file: url, sha512, size: Number(size) }]),
      ),
    };
  },

  /** What GitHub itself says of a release. It describes no installers. */
  'github-api'(text: string, label: string): Release | null {
    const raw = fieldsOf(JSON.parse(text));
    const version = cleanVersion(raw.tag_name);
    if (!version || raw.draft === true || raw.prerelease === true) return null;
    if (!isVersion(version)) throw new Error(`${label} 返回的版本号格式无效`);
    return {
      version,
      releaseName: trimmedText(raw.name) ?? `v${version}`,
      releaseNotes: normalizeReleaseNotes(raw.body),
      releaseDate: trimmedText(raw.published_at),
      releaseUrl: raw.html_url ? ownPage(raw.html_url) : pageOf(version),
      installers: {},
    };
  },
};

const fieldsOf = (value: unknown) => (isPlainObject(value) ? value : {});

/** The installer of a release for this machine. */
export function installerFor({ installers }: Release, { platform, arch, env }: Machine): Installer | undefined {
  switch (`${platform}-${arch}`) {
    case 'win32-x64':
      return installers['win32-x64-nsis'];
    case 'linux-x64': {
      const { 'linux-x64-appimage': appImage, 'linux-x64-deb': deb } = installers;
      return env.APPIMAGE ? appImage : (deb ?? appImage);
    }
    default:
      return platform === 'darwin' ? installers[`darwin-${arch}-dmg`] : undefined;
  }
}

/** Keeps only what can be downloaded and checked. */
function readInstallers(version: string, entries: [kind: string, described: unknown][]): Release['installers'] {
  return Object.fromEntries(
    entries.flatMap(([kind, described]): [string, Installer][] => {
      const { file, size, sha512 } = fieldsOf(described);
      if (!kind || !isPlainFileName(file) || !isInstallerSize(size) || !isSha512(sha512)) return [];
      return [[kind, { version, file: file.trim(), size, sha512: sha512.trim() }]];
    }),
  );
}

const isPlainFileName = (name: unknown): name is string =>
  typeof name === 'string' && /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(name.trim()) && !name.includes('..');

const isInstallerSize = (size: unknown): size is number =>
  Number.isSafeInteger(size) && (size as number) >= 1 && (size as number) <= MAX_UPDATE_INSTALLER_BYTES;

const isSha512 = (digest: unknown): digest is string =>
  typeof digest === 'string' && /^[A-Za-z0-9+/]{86}={0,2}$/.test(digest.trim());

const KINDS: [RegExp, string][] = [
  [/\.exe$/i, 'win32-x64-nsis'],
  [/\.appimage$/i, 'linux-x64-appimage'],
  [/\.deb$/i, 'linux-x64-deb'],
  [/(arm64|aarch64).*\.dmg$/i, 'darwin-arm64-dmg'],
  [/\.dmg$/i, 'darwin-x64-dmg'],
];

/** Empty for a file that is no installer. */
const kindOf = (file: string) => KINDS.find(([pattern]) => pattern.test(file))?.[1] ?? '';

/** The fields at the left edge, and those of each entry in the list `files`. */
function readYaml(text: string): { top: Record<string, string>; files: Record<string, string>[] } {
  const top: Record<string, string> = {};
  const files: Record<string, string>[] = [];
  let isInFiles = false;
  for (const line of text.split(/\r?\n/)) {
    const [, indent, dash, key, value = ''] = /^(\s*)(-\s+)?(\w+):(.*)$/.exec(line) ?? [];
    if (!key) continue;
    const unquoted = value.trim().replace(/^(['"])(.*)\1$/, '$2');
    if (!indent && !dash) {
      isInFiles = key === 'files';
      top[key] = unquoted;
    } else if (isInFiles) {
      if (dash) files.push({});
      const file = files.at(-1);
      if (file) file[key] = unquoted;
    }
  }
  return { top, files };
}

/** The page of one version. */
export const pageOf = (version: string) => `${APP_RELEASES_URL}/tag/v${encodeURIComponent(version)}`;

/** An address that leads elsewhere becomes that of all our releases. */
function ownPage(raw: unknown): string {
  const url = typeof raw === 'string' && URL.canParse(raw) ? new URL(raw).href : '';
  return url.toLowerCase().startsWith(`${APP_REPO_URL}/`.toLowerCase()) ? url : APP_RELEASES_URL;
}
