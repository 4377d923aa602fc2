import type { UpdaterState } from '#shared/records/updater';
import type { Handover } from './install';
import { normalizeReleaseNotes } from './release-notes';
import { pageOf } from './releases';
import { GITHUB, type SourcePreferences } from './sources';
import { NO_INSTALLER, type OnProgress, type Steps } from './steps';
import { cleanVersion } from './versions';

/** An updater that a packager brings. It works only when it is asked, and has told its events when its promise ends. */
export interface NativeUpdater {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  autoRunAppAfterInstall: boolean;
  allowPrerelease: boolean;
  disableWebInstaller: boolean;
  logger: Record<'info' | 'warn' | 'error' | 'debug', () => void> | null;
  checkForUpdates(): Promise<unknown>;
  downloadUpdate(): Promise<unknown>;
  quitAndInstall(isSilent: boolean, isForceRunAfter: boolean): void;
  on<Event extends keyof NativeEvents>(event: Event, listener: (told: NativeEvents[Event]) => void): unknown;
}

interface NativeEvents {
  'update-available': NativeRelease;
  'download-progress': NativeProgress;
  'update-downloaded': NativeRelease;
  error: unknown;
}

interface NativeRelease {
  version?: string;
  releaseName?: string | null;
  releaseNotes?: unknown;
  releaseDate?: string;
}

type NativeProgress = Partial<Record<'percent' | 'transferred' | 'total' | 'bytesPerSecond', number>>;

/** Goes the way to a new version with the packager's updater. */
export class NativeSteps implements Steps {
  /** Whether the updater knows what it would download. */
  #hasLooked = false;
  /** What it has told of a version in this step. */
  #release: NativeRelease | undefined;
  #onProgress: (progress: NativeProgress) => void = ignore;
  #onError: (error: unknown) => void = ignore;

  constructor(private readonly updater: NativeUpdater) {
    Object.assign(updater, {
      autoDownload: false,
      autoInstallOnAppQuit: true,
      autoRunAppAfterInstall: true,
      allowPrerelease: false,
      disableWebInstaller: true,
      logger: { info: ignore, warn: ignore, error: ignore, debug: ignore },
    } satisfies Partial<NativeUpdater>);
    const hear = (release: NativeRelease) => {
      this.#release = release;
    };
    updater.on('update-available', hear);
    updater.on('update-downloaded', hear);
    updater.on('download-progress', (progress) => this.#onProgress(progress));
    updater.on('error', (error) => this.#onError(error));
  }

  async lookForNewVersion(): Promise<Partial<UpdaterState>> {
    this.#hasLooked = false;
    const release = await this.#take(() => this.updater.checkForUpdates());
    this.#hasLooked = true;
    const source = { trustLevel: 'authoritative', activeSourceLabel: GITHUB } as const;
    if (!release) return { status: 'not-available', ...source };
    return { status: 'available', releaseName: `v${cleanVersion(release.version)}`, ...newsOf(release), ...source };
  }

  async download(
    { updateChannelMode: mode }: SourcePreferences,
    _signal: AbortSignal,
    onProgress: OnProgress,
  ): Promise<Partial<UpdaterState>> {
    // The updater has a source of its own, and would not ask the writer's folder.
    if (!this.#hasLooked || mode === 'official-custom') throw new Error(NO_INSTALLER[mode]);
    this.#onProgress = ({ percent = 0, transferred = 0, total = 0, bytesPerSecond = 0 }) =>
      onProgress({
        percent: Math.min(100, Math.max(0, percent)),
        transferred: Math.max(0, transferred),
        total: Math.max(0, total),
        bytesPerSecond: Math.max(0, bytesPerSecond),
        sourceLabel: GITHUB,
      });
    this.#onProgress({});
    return newsOf(await this.#take(() => this.updater.downloadUpdate()));
  }

  async install({ prepareForInstallQuit }: Handover, onLateFailure: (error: unknown) => void): Promise<boolean> {
    if (!(await prepareForInstallQuit())) return false;
    this.#onError = onLateFailure;
    this.updater.quitAndInstall(true, true);
    return true;
  }

  forget(): void {
    this.#hasLooked = false;
  }

  /** Returns what the updater tells of a version meanwhile. It may tell of a failure and end as if there was none. */
  async #take(step: () => Promise<unknown>): Promise<NativeRelease | undefined> {
    const failures: unknown[] = [];
    this.#release = undefined;
    this.#onError = (error) => failures.push(error);
    await step();
    if (failures.length > 0) throw failures[0];
    return this.#release;
  }
}

function ignore(): void {}

/** Only what was told: what the state already has stays. */
function newsOf({ version, releaseName, releaseNotes, releaseDate }: NativeRelease = {}): Partial<UpdaterState> {
  const clean = cleanVersion(version);
  const notes = normalizeReleaseNotes(releaseNotes);
  return {
    ...(clean && { availableVersion: clean, releaseUrl: pageOf(clean) }),
    ...(releaseName && { releaseName }),
    ...(notes && { releaseNotes: notes }),
    ...(releaseDate && { releaseDate }),
  };
}
