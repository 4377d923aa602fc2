import type { UpdaterState } from '#shared/records/updater';
import { textWithin } from '../text-within';
import { timeLimit } from '../time-limit';
import { APP_RELEASES_URL } from './endpoints';
import { type Installer, installerFor, type Machine, type Release, releaseReaders } from './releases';
import { downloadNodes, type ReleaseSource, releaseSources, type SourcePreferences } from './sources';
import { fetchWithSafeRedirects, type Network } from './transfer';
import { compareVersions } from './versions';

/** For one source: every redirect and the whole answer. */
const RELEASE_TIMEOUT_MS = 6000;
/** Mirrors are strangers, and a fast one could fill the memory before its time is over. */
const MAX_RELEASE_BYTES = 2 * 1024 * 1024;

/** The running program and how it reaches the network. */
export interface Program {
  currentVersion: string;
  machine: Machine;
  network: Network;
}

interface Finding {
  /** What the writer is told. */
  news: Partial<UpdaterState>;
  /** The installer of a newer version, if an authoritative source describes one for this machine. */
  installer?: Installer;
}

/** Null when there is no release at all. Throws when no source could tell, and once the signal is aborted. */
export async function lookForNewVersion(
  program: Program,
  prefs: SourcePreferences,
  signal: AbortSignal,
): Promise<Finding | null> {
  if (prefs.updateChannelMode === 'official-custom' && !prefs.customUpdateBaseUrl) {
    throw new Error('已选择「自有官网主源」，请先在设置中填写有效的 HTTPS 官网更新源地址。');
  }
  const answer = await askSources(program, prefs, signal);
  if (!answer) return null;
  const { release, source, trustLevel } = answer;
  const { version, releaseName, releaseNotes, releaseDate, releaseUrl } = release;
  const told = { releaseDate, trustLevel, activeSourceLabel: source.label };
  if (!isNewer(release, program)) return { news: { status: 'not-available', ...told } };
  const news = { status: 'available', availableVersion: version, releaseName, releaseNotes, ...told } as const;
  // Nobody is led to a page, or given an installer, on the word of a mirror.
  if (trustLevel !== 'authoritative') return { news: { ...news, downloadUrl: APP_RELEASES_URL } };
  const installer = installerFor(release, program.machine);
  const [node] = installer ? downloadNodes(prefs, installer) : [];
  return { news: { ...news, releaseUrl, downloadUrl: node?.url ?? releaseUrl }, installer };
}

interface Answer {
  release: Release;
  source: ReleaseSource;
  trustLevel: NonNullable<UpdaterState['trustLevel']>;
}

/**
 * Asks the authoritative sources one after the other. Mirrors are asked only when none of these gave an answer, and not
 * when all that answered said that there is no release.
 */
async function askSources(program: Program, prefs: SourcePreferences, signal: AbortSignal): Promise<Answer | null> {
  const { authoritative, mirrors } = releaseSources(prefs, program.machine.platform);
  let failure: unknown;
  let isUnreleased = false;
  /** A newer version without an installer for this machine; a later source may know one. */
  let fallback: Answer | undefined;

  const ask = async (source: ReleaseSource, trustLevel: Answer['trustLevel']): Promise<Answer | undefined> => {
    signal.throwIfAborted();
    try {
      const release = await fetchRelease(program, source, trustLevel === 'authoritative');
      if (release) return { release, source, trustLevel };
      isUnreleased = true;
    } catch (error) {
      failure = error;
    }
    return undefined;
  };

  for (const source of authoritative) {
    const answer = await ask(source, 'authoritative');
    if (!answer) continue;
    const { release } = answer;
    if (fallback?.release.version === release.version) {
      release.releaseNotes ??= fallback.release.releaseNotes;
      fallback.release.releaseNotes ??= release.releaseNotes;
    }
    if (!isNewer(release, program) || installerFor(release, program.machine)) return answer;
    fallback ??= answer;
  }
  if (fallback) return fallback;
  if (isUnreleased && !failure) return null;
  for (const source of mirrors) {
    const answer = await ask(source, 'mirror-unverified');
    if (answer) return answer;
  }
  throw failure;
}

const isNewer = (release: Release, { currentVersion }: Program) => compareVersions(release.version, currentVersion) > 0;

/** Null when the source knows no release. */
async function fetchRelease(
  { currentVersion, network }: Program,
  { url, label, format }: ReleaseSource,
  authoritativeOnly: boolean,
): Promise<Release | null> {
  const answer = await fetchWithSafeRedirects(network, url, {
    label,
    signal: timeLimit(RELEASE_TIMEOUT_MS),
    headers: {
      'User-Agent': `Quilvane/${currentVersion}`,
      ...(format === 'github-api' && { Accept: 'application/vnd.github+json' }),
    },
    allowQuery: format !== 'github-api',
    authoritativeOnly,
  });
  if (answer.status < 200 || answer.status > 299) {
    answer.discard();
    if (answer.status === 404) return null;
    throw new Error(`${label} HTTP ${answer.status}`);
  }
  const text = await textWithin(MAX_RELEASE_BYTES, answer.body, `${label} 返回的更新清单过大`);
  return releaseReaders[format](text, label);
}
