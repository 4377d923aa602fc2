import type { DownloadProgress, UpdaterState } from '#shared/records/updater';
import type { Program } from './check';
import { APP_RELEASES_URL } from './endpoints';
import { formatUpdaterError } from './failures';
import type { Handover } from './install';
import type { SourcePreferences } from './sources';
import { OwnSteps, type Steps } from './steps';
import { supportOf } from './support';

/** How long (ms) after the start the program looks for a new version. */
const STARTUP_CHECK_DELAY_MS = 2500;
/** Windows are told of progress no more often. */
const PROGRESS_INTERVAL_MS = 120;

export interface UpdaterOptions extends Program {
  userDataDir: string;
  isPackaged: boolean;
  /** Whether the packager has said where updates come from. */
  hasAppUpdateConfig: boolean;
  onStateChange(state: UpdaterState): void;
  getSourcePreferences(): SourcePreferences;
  handover: Handover;
  /** The program goes on after all. */
  onInstallQuitFailed(): void;
  openExternalUrl(url: string): void;
  /** For a build whose packager brings an updater: see `native.ts`. This program is started without. */
  nativeSteps?: Steps;
}

/** The state before anything is known of a newer version. */
const NO_NEWS = {
  availableVersion: undefined,
  releaseName: undefined,
  releaseNotes: undefined,
  releaseDate: undefined,
  releaseUrl: APP_RELEASES_URL,
  downloadUrl: undefined,
  trustLevel: undefined,
  activeSourceLabel: undefined,
  downloadProgress: undefined,
  errorMessage: undefined,
} satisfies Partial<UpdaterState>;

/**
 * Finds, downloads and installs new versions, one step at a time. All windows are told of every change of its state.
 * When the writer chooses other sources, what comes from the old ones no longer counts.
 */
export class AppUpdaterService {
  #state: UpdaterState;
  /** Aborted when the writer chooses other sources, and when the program ends. */
  #sources = new AbortController();
  #checking: Promise<UpdaterState> | null = null;
  #downloading: Promise<UpdaterState> | null = null;
  #installing = false;
  #startupTimer: NodeJS.Timeout | undefined;
  readonly #steps: Steps;

  constructor(private readonly options: UpdaterOptions) {
    const { currentVersion, isPackaged, hasAppUpdateConfig, machine } = options;
    this.#state = {
      status: 'idle',
      currentVersion,
      ...supportOf({ isPackaged, hasAppUpdateConfig, ...machine }),
      releaseUrl: APP_RELEASES_URL,
      channelMode: options.getSourcePreferences().updateChannelMode,
    };
    const { nativeSteps } = options;
    this.#steps = nativeSteps && this.#state.supportMode === 'native' ? nativeSteps : new OwnSteps(options);
  }

  getState = (): UpdaterState => this.#state;

  /** Looks for a new version a little after the start. Nobody hears of it when that fails. */
  scheduleStartupCheck(enabled: boolean): void {
    if (!enabled || !this.options.isPackaged) return;
    this.#startupTimer = setTimeout(() => void this.checkForUpdates({ silent: true }), STARTUP_CHECK_DELAY_MS).unref();
  }

  dispose(): void {
    clearTimeout(this.#startupTimer);
    this.#sources.abort();
  }

  /** To be called after the writer has chosen other sources. What was found or downloaded before is dropped. */
  followNewSources(): void {
    const channelMode = this.options.getSourcePreferences().updateChannelMode;
    if (this.#installing) return void this.#tell({ channelMode });
    this.#sources.abort();
    this.#sources = new AbortController();
    this.#checking = null;
    this.#downloading = null;
    this.#steps.forget();
    this.#tell({ ...NO_NEWS, status: 'idle', channelMode });
  }

  async checkForUpdates({ silent }: { silent: boolean }): Promise<UpdaterState> {
    if (['downloading', 'downloaded'].includes(this.#state.status)) return this.#state;
    const { signal } = this.#sources;
    this.#checking ??= this.#check(silent, signal).finally(() => {
      if (!signal.aborted) this.#checking = null;
    });
    return this.#checking;
  }

  async #check(silent: boolean, signal: AbortSignal): Promise<UpdaterState> {
    this.#tell({ status: 'checking', errorMessage: undefined });
    const checkedAt = () => new Date().toISOString();
    try {
      const news = await this.#steps.lookForNewVersion(this.options.getSourcePreferences(), signal);
      signal.throwIfAborted();
      if (news) return this.#tell({ ...NO_NEWS, ...news, checkedAt: checkedAt() });
      if (!silent) {
        return this.#tell({
          status: 'not-available',
          availableVersion: undefined,
          releaseNotes: undefined,
          trustLevel: 'authoritative',
          checkedAt: checkedAt(),
        });
      }
    } catch (error) {
      if (signal.aborted) return this.#state;
      if (!silent) {
        return this.#tell({ status: 'error', errorMessage: formatUpdaterError(error), checkedAt: checkedAt() });
      }
    }
    return this.#tell({ status: 'idle' });
  }

  /** Where the program cannot replace itself, the download page is opened instead. */
  async downloadUpdate(): Promise<UpdaterState> {
    const { status, trustLevel, supportMode, availableVersion } = this.#state;
    if (status === 'downloaded') return this.#state;
    if (this.#downloading) return this.#downloading;
    if (trustLevel === 'mirror-unverified') {
      throw new Error(
        '当前仅通过加速节点发现新版本，尚未完成官方 SHA-512 直连核验，已禁止应用内静默安装，请前往下载页手动更新。',
      );
    }
    if (supportMode !== 'native') {
      this.openDownloadUrl();
      return this.#state;
    }
    if (status !== 'available' && !(status === 'error' && availableVersion)) {
      throw new Error('当前没有待下载的新版本，请先检查更新。');
    }
    const { signal } = this.#sources;
    this.#downloading = this.#download(signal).finally(() => {
      if (!signal.aborted) this.#downloading = null;
    });
    return this.#downloading;
  }

  async #download(signal: AbortSignal): Promise<UpdaterState> {
    let toldAt = 0;
    const onProgress = (downloadProgress: DownloadProgress) => {
      const { percent, sourceLabel: activeSourceLabel } = downloadProgress;
      const isBetween = percent > 0 && percent < 100;
      if (signal.aborted || (isBetween && performance.now() - toldAt < PROGRESS_INTERVAL_MS)) return;
      toldAt = performance.now();
      this.#tell({ status: 'downloading', activeSourceLabel, downloadProgress, errorMessage: undefined });
    };
    try {
      const news = await this.#steps.download(this.options.getSourcePreferences(), signal, onProgress);
      signal.throwIfAborted();
      const last = this.#state.downloadProgress!;
      const downloadProgress = { ...last, percent: 100, transferred: last.total, bytesPerSecond: 0 };
      return this.#tell({ status: 'downloaded', ...news, downloadProgress });
    } catch (error) {
      if (signal.aborted) return this.#state;
      return this.#tell({ status: 'error', errorMessage: formatUpdaterError(error) });
    }
  }

  /** Ends the program in favour of the new version, when every window agrees. */
  async installUpdate(): Promise<{ started: boolean }> {
    if (this.#installing) return { started: true };
    const { trustLevel, supportMode, status } = this.#state;
    if (trustLevel === 'mirror-unverified') throw new Error('当前更新未经官方 SHA-512 校验，禁止应用内静默安装。');
    if (supportMode !== 'native') {
      this.openDownloadUrl();
      return { started: false };
    }
    if (status !== 'downloaded') throw new Error('更新包尚未下载完成，无法立即安装。');
    const { handover, onInstallQuitFailed } = this.options;
    const goOn = (error: unknown) => {
      this.#installing = false;
      onInstallQuitFailed();
      this.#tell({ status: 'error', errorMessage: formatUpdaterError(error) });
    };
    this.#installing = true;
    try {
      const isEnding = await this.#steps.install(handover, goOn);
      // By now it may have failed as well.
      this.#installing &&= isEnding;
      return { started: this.#installing };
    } catch (error) {
      goOn(error);
      throw error;
    }
  }

  openReleasePage = (): { url: string } => this.#open(this.#state.releaseUrl);

  openDownloadUrl = (): { url: string } => this.#open(this.#state.downloadUrl ?? this.#state.releaseUrl);

  #open(url: string): { url: string } {
    this.options.openExternalUrl(url);
    return { url };
  }

  #tell(news: Partial<UpdaterState>): UpdaterState {
    this.#state = { ...this.#state, ...news };
    this.options.onStateChange(this.#state);
    return this.#state;
  }
}
