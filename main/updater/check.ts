import type { UpdateChannelMode } from '#shared/records/settings';
import type { UpdaterState } from '#shared/records/updater';
import { isPlainObject, trimmedText } from '#shared/values';
import { textWithin } from '../text-within';
import { timeLimit } from '../time-limit';
import { APP_RELEASES_URL } from './endpoints';
import { parseLatestYamlToManifest, parseReleaseMetaJson, type ReleaseManifest } from './release-metadata';
import { normalizeReleaseNotes } from './release-notes';
import {
  buildMetadataCheckPlan,
  type Machine,
  resolveBestDownloadUrl,
  resolveManifestAsset,
  resolveUserCustomBaseUrl,
  type SourcePreferences,
  type UpdateSourceCandidate,
} from './sources';
import { fetchWithSafeRedirects, type Network } from './transfer';
import {
  buildVersionReleaseUrl,
  cleanVersion,
  compareSemver,
  formatUpdaterError,
  parseSemverParts,
  sanitizeReleaseUrl,
} from './versions';

/** For one source: every redirect and the whole answer. */
const METADATA_TIMEOUT_MS = 6000;
/** Mirrors are strangers, and a fast one could fill the memory before its time is over. */
const MAX_METADATA_BYTES = 2 * 1024 * 1024;

/** The installer of a newer version, as an authoritative source describes it. */
export interface VerifiedAsset {
  version: string;
  file: string;
  size: number;
  sha512: string;
}

/** The running program and how it reaches the network. */
interface CheckContext {
  currentVersion: string;
  machine: Machine;
  network: Network;
}

export type EmitState = (patch: Partial<UpdaterState>) => UpdaterState;

/** What a source says of the newest release. */
interface MetadataOutcome {
  version: string;
  releaseName: string;
  releaseNotes?: string;
  releaseDate?: string;
  releaseUrl: string;
  manifest?: ReleaseManifest;
}

type CheckResult =
  | { kind: 'matched'; outcome: MetadataOutcome; candidate: UpdateSourceCandidate }
  | { kind: 'failed'; error: unknown }
  | { kind: 'not-found' | 'stale' };

/** Asks for the newest version and tells the result as a change of the state. */
export async function runTieredSourceCheckFlow(check: {
  context: CheckContext;
  prefs: SourcePreferences;
  /** Nobody is told of the failure of a silent check. */
  silent: boolean;
  /** Whether the writer has chosen other sources meanwhile. */
  isStale(): boolean;
  getState(): UpdaterState;
  emitState: EmitState;
  setPendingAsset(asset: VerifiedAsset | null): void;
}): Promise<UpdaterState> {
  const { context, prefs, silent, isStale, getState, emitState, setPendingAsset } = check;
  const { channelMode } = buildMetadataCheckPlan(prefs, context.machine.platform);
  const now = () => new Date().toISOString();
  const end = (patch: Partial<UpdaterState>) =>
    silent
      ? emitState({ status: 'idle', channelMode, errorMessage: undefined })
      : emitState({ channelMode, checkedAt: now(), ...patch });

  if (channelMode === 'official-custom' && !resolveUserCustomBaseUrl(prefs)) {
    const errorMessage = '已选择「自有官网主源」，请先在设置中填写有效的 HTTPS 官网更新源地址。';
    return end({ status: 'error', errorMessage });
  }
  const result = await runTieredMetadataCheck(context, prefs, isStale);
  switch (result.kind) {
    case 'stale':
      return getState();
    case 'failed':
      return end({ status: 'error', errorMessage: formatUpdaterError(result.error) });
    case 'not-found':
      setPendingAsset(null);
      return end({
        status: 'not-available',
        availableVersion: undefined,
        releaseNotes: undefined,
        trustLevel: 'authoritative',
        errorMessage: undefined,
      });
    case 'matched': {
      const { asset, patch } = buildMetadataTransition(result, context, prefs, channelMode);
      setPendingAsset(asset);
      return emitState({ ...patch, checkedAt: now() });
    }
  }
}

/**
 * Asks the authoritative sources one after the other. Mirrors are asked only when none of these gave an answer, and not
 * when all that answered said that there is no release.
 */
async function runTieredMetadataCheck(
  context: CheckContext,
  prefs: SourcePreferences,
  isStale: () => boolean,
): Promise<CheckResult> {
  const { authoritative, mirrors } = buildMetadataCheckPlan(prefs, context.machine.platform);
  let failure: { error: unknown } | undefined;
  let isNotFound = false;
  /** A newer version without an installer for this machine; a later source may know one. */
  let fallback: Extract<CheckResult, { kind: 'matched' }> | undefined;

  const ask = async (candidate: UpdateSourceCandidate) => {
    try {
      return await fetchMetadataCandidate(context, candidate);
    } catch (error) {
      failure = { error };
      return undefined;
    }
  };

  for (const candidate of authoritative) {
    if (isStale()) return { kind: 'stale' };
    const outcome = await ask(candidate);
    if (isStale()) return { kind: 'stale' };
    if (outcome === null) isNotFound = true;
    if (!outcome) continue;
    const isNewer = compareSemver(outcome.version, context.currentVersion) > 0;
    const known = fallback?.outcome.version === outcome.version ? fallback.outcome : undefined;
    if (!isNewer || resolveManifestAsset(outcome.manifest, context.machine)) {
      if (isNewer) outcome.releaseNotes ??= known?.releaseNotes;
      return { kind: 'matched', outcome, candidate };
    }
    if (known) known.releaseNotes ??= outcome.releaseNotes;
    fallback ??= { kind: 'matched', outcome, candidate };
  }
  if (fallback) return fallback;
  if (isNotFound && !failure) return { kind: 'not-found' };

  for (const candidate of mirrors) {
    if (isStale()) return { kind: 'stale' };
    const outcome = await ask(candidate);
    if (isStale()) return { kind: 'stale' };
    if (outcome) return { kind: 'matched', outcome, candidate };
  }
  return { kind: 'failed', error: failure?.error };
}

/** Null when the source knows no release. */
async function fetchMetadataCandidate(
  { currentVersion, network }: CheckContext,
  { url, label, format, trustLevel }: UpdateSourceCandidate,
): Promise<MetadataOutcome | null> {
  const answer = await fetchWithSafeRedirects(network, url, {
    signal: timeLimit(METADATA_TIMEOUT_MS),
    headers: {
      'User-Agent': `Quilvane/${currentVersion}`,
      ...(format === 'github-api' && { Accept: 'application/vnd.github+json' }),
    },
    fieldLabel: label,
    allowQueryOnRedirect: format !== 'github-api',
    authoritativeOnly: trustLevel === 'authoritative',
  });
  if (answer.status < 200 || answer.status > 299) {
    answer.discard();
    if (answer.status === 404) return null;
    throw new Error(`${label} HTTP ${answer.status}`);
  }
  const text = await textWithin(MAX_METADATA_BYTES, answer.body, `${label} 返回的更新清单过大`);
  if (format === 'github-api') return readGithubRelease(JSON.parse(text), label);

  const manifest = format === 'latest-yml' ? parseLatestYamlToManifest(text) : parseReleaseMetaJson(JSON.parse(text));
  if (!manifest) throw new Error(`${label} ${format === 'latest-yml' ? 'YAML 清单' : 'release-meta.json '}格式无效`);
  const { version, tag, releaseNotes, publishedAt: releaseDate } = manifest;
  return {
    version,
    releaseName: tag,
    releaseNotes,
    releaseDate,
    releaseUrl: buildVersionReleaseUrl(version),
    manifest,
  };
}

function readGithubRelease(answer: unknown, label: string): MetadataOutcome | null {
  if (!isPlainObject(answer)) return null;
  const version = cleanVersion(answer.tag_name);
  if (!version || answer.draft === true || answer.prerelease === true) return null;
  if (!parseSemverParts(version)) throw new Error(`${label} 返回的版本号格式无效`);
  return {
    version,
    releaseName: trimmedText(answer.name) ?? `v${version}`,
    releaseNotes: normalizeReleaseNotes(answer.body),
    releaseDate: trimmedText(answer.published_at),
    releaseUrl: answer.html_url ? sanitizeReleaseUrl(answer.html_url) : buildVersionReleaseUrl(version),
  };
}

/** The state after a source has answered, and the installer that may be downloaded in the program itself. */
function buildMetadataTransition(
  { outcome, candidate }: Extract<CheckResult, { kind: 'matched' }>,
  { currentVersion, machine }: CheckContext,
  prefs: SourcePreferences,
  channelMode: UpdateChannelMode,
): { asset: VerifiedAsset | null; patch: Partial<UpdaterState> } {
  const { version, releaseName, releaseNotes, releaseDate } = outcome;
  const { trustLevel, label: activeSourceLabel } = candidate;
  const common = {
    releaseDate,
    trustLevel,
    activeSourceLabel,
    channelMode,
    downloadProgress: undefined,
    errorMessage: undefined,
  };
  if (compareSemver(version, currentVersion) <= 0) {
    const patch: Partial<UpdaterState> = {
      ...common,
      status: 'not-available',
      availableVersion: undefined,
      releaseName: undefined,
      releaseNotes: undefined,
      releaseUrl: APP_RELEASES_URL,
      downloadUrl: undefined,
    };
    return { asset: null, patch };
  }
  const isTrusted = trustLevel === 'authoritative';
  const found = isTrusted ? resolveManifestAsset(outcome.manifest, machine) : undefined;
  const releaseUrl = isTrusted ? sanitizeReleaseUrl(outcome.releaseUrl) : APP_RELEASES_URL;
  return {
    asset: found ? { version, file: found.file, size: found.size, sha512: found.sha512 } : null,
    patch: {
      ...common,
      status: 'available',
      availableVersion: version,
      releaseName: releaseName || `v${version}`,
      releaseNotes,
      releaseUrl,
      downloadUrl: resolveBestDownloadUrl({ prefs, version, fileName: found?.file, releaseUrl, trustLevel }),
    },
  };
}
