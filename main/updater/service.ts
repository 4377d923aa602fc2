import { rm } from 'node:fs/promises';
import type { UpdaterState } from '#shared/records/updater';
import { normalizeUpdateChannelMode } from '../settings';
import type { VerifiedAsset } from './check';
import { APP_RELEASES_URL } from './endpoints';
import type { Handover } from './install';
import type { NativeUpdater } from './native';
import { isAllowedExternalDownloadUrl, type Machine, resolveBestDownloadUrl, type SourcePreferences } from './sources';
import type { Network } from './transfer';
import { cleanVersion, detectUpdateSupportMode, formatUpdaterError, sanitizeReleaseUrl } from './versions';

/** How long (ms) after the start the program looks for a new version. */
const DEFAULT_STARTUP_CHECK_DELAY_MS = 2500;

export interface UpdaterOptions {
  currentVersion: string;
  isPackaged: boolean;
  /** Whether the packager has said where updates come from. */
  hasAppUpdateConfig: boolean;
  userDataDir: string;
  machine: Machine;
  network: Network;
  getSourcePreferences(): SourcePreferences;
  onStateChange(state: UpdaterState): void;
  /** Asks every window whether the program may end. */
  prepareForInstallQuit(): Promise<boolean>;
  /** The program goes on after all. */
  onInstallQuitFailed(): void;
  openExternalUrl(url: string): void;
  handover: Pick<Handover, 'relaunchAs' | 'quit'>;
  /** The packager's own updater, if there is one. */
  nativeUpdater?: NativeUpdater;
}

/**
 * Finds, downloads and installs new versions, one step at a time. All windows are told of every change of its state.
 * When the writer chooses other sources, what comes from the old ones no longer counts: each choice begins a new epoch.
 */
export class AppUpdaterService {
  #state: UpdaterState;
  #epoch = 0;
  #checking: Promise<UpdaterState> | null = null;
  #isCheckSilent = false;
  #downloading: Promise<UpdaterState> | null = null;
  #download: AbortController | null = null;
  #installing = false;
  #startupTimer: NodeJS.Timeout | undefined;
  /** The installer of the version that was found, as an authoritative source describes it. */
  #pendingAsset: VerifiedAsset | null = null;
  #installerPath: string | null = null;
  #isNativeBound = false;
  #hasNativeChecked = false;

  constructor(private readonly options: UpdaterOptions) {
    const { currentVersion, isPackaged, hasAppUpdateConfig, machine } = options;
    this.#state = {
      status: 'idle',
      currentVersion: cleanVersion(currentVersion) || '0.1.0',
      ...detectUpdateSupportMode({ isPackaged, hasAppUpdateConfig, ...machine }),
      releaseUrl: APP_RELEASES_URL,
      channelMode: this.#channelMode,
    };
  }

  getState = (): UpdaterState => structuredClone(this.#state);

  /** Looks for a new version a little after the start. Nobody hears of it when that fails. */
  scheduleStartupCheck(enabled: boolean, delayMs = DEFAULT_STARTUP_CHECK_DELAY_MS): void {
    clearTimeout(this.#startupTimer);
    if (!enabled || !this.options.isPackaged) return;
    this.#startupTimer = setTimeout(() => void this.checkForUpdates({ silent: true }), Math.max(0, delayMs)).unref();
  }

  dispose(): void {
    clearTimeout(this.#startupTimer);
    this.#download?.abort(new Error('应用退出，已取消更新下载'));
  }

  /** To be called after the writer has chosen other sources. What was found or downloaded before is dropped. */
  updateSourcePreferences(): UpdaterState {
    this.#epoch += 1;
    const channelMode = this.#channelMode;
    if (this.#installing) return this.#emit({ channelMode });
    this.#checking = null;
    this.#download?.abort(new Error('更新源配置已变更，已取消旧下载'));
    if (this.#installerPath) void rm(this.#installerPath, { force: true }).catch(() => {});
    this.#setPendingAsset(null);
    this.#hasNativeChecked = false;
    return this.#emit({
      status: 'idle',
      availableVersion: undefined,
      releaseName: undefined,
      releaseNotes: undefined,
      releaseDate: undefined,
      downloadUrl: undefined,
      trustLevel: undefined,
      activeSourceLabel: undefined,
      downloadProgress: undefined,
      errorMessage: undefined,
      releaseUrl: APP_RELEASES_URL,
      channelMode,
    });
  }

  async checkForUpdates({ silent }: { silent: boolean }): Promise<UpdaterState> {
    if (['downloading', 'downloaded'].includes(this.#state.status)) return this.getState();
    if (this.#checking) return this.#checking;
    this.#isCheckSilent = silent;
    const isStale = this.#staleness();
    this.#emit({ status: 'checking', channelMode: this.#channelMode, errorMessage: undefined });
    const isNative = this.#state.supportMode === 'native' && this.options.nativeUpdater;
    const checking = (isNative ? this.#checkNatively(silent) : this.#checkSources(silent, isStale)).finally(() => {
      if (this.#checking === checking) this.#checking = null;
      if (!isStale()) this.#isCheckSilent = false;
    });
    this.#checking = checking;
    return checking;
  }

  async #checkSources(silent: boolean, isStale: () => boolean): Promise<UpdaterState> {
    const { machine, network } = this.options;
    const prefs = this.#prefs;
    const { runTieredSourceCheckFlow } = await import('./check');
    return runTieredSourceCheckFlow({
      context: { currentVersion: this.#state.currentVersion, machine, network },
      prefs,
      silent,
      isStale,
      getState: this.getState,
      emitState: this.#emit,
      setPendingAsset: this.#setPendingAsset,
    });
  }

  async #checkNatively(silent: boolean): Promise<UpdaterState> {
    const checkedAt = () => new Date().toISOString();
    try {
      await (await this.#ensureNativeUpdater()).checkForUpdates();
      this.#hasNativeChecked = true;
      if (this.#state.status !== 'checking') return this.getState();
      return this.#emit({ status: 'not-available', trustLevel: 'authoritative', checkedAt: checkedAt() });
    } catch (error) {
      this.#hasNativeChecked = false;
      if (silent) return this.#emit({ status: 'idle', errorMessage: undefined });
      return this.#emit({ status: 'error', errorMessage: formatUpdaterError(error), checkedAt: checkedAt() });
    }
  }

  /** Where the program cannot replace itself, the download page is opened instead. */
  async downloadUpdate(): Promise<UpdaterState> {
    const { status, trustLevel, supportMode, availableVersion } = this.#state;
    if (status === 'downloaded') return this.getState();
    if (this.#downloading) return this.#downloading;
    if (trustLevel === 'mirror-unverified') {
      throw new Error(
        '当前仅通过加速节点发现新版本，尚未完成官方 SHA-512 直连核验，已禁止应用内静默安装，请前往下载页手动更新。',
      );
    }
    if (supportMode !== 'native') {
      this.openDownloadUrl();
      return this.getState();
    }
    if (status !== 'available' && !(status === 'error' && availableVersion)) {
      throw new Error('当前没有待下载的新版本，请先检查更新。');
    }
    const asset = trustLevel === 'authoritative' ? this.#pendingAsset : null;
    this.#downloading = (asset ? this.#downloadVerified(asset) : this.#downloadNatively()).finally(() => {
      this.#downloading = null;
    });
    return this.#downloading;
  }

  async #downloadVerified(asset: VerifiedAsset): Promise<UpdaterState> {
    const { network, userDataDir } = this.options;
    const prefs = this.#prefs;
    const channelMode = this.#channelMode;
    const isStale = this.#staleness();
    const controller = new AbortController();
    this.#download = controller;
    const { runVerifiedDownloadFlow } = await import('./download');
    return runVerifiedDownloadFlow({
      network,
      asset,
      prefs,
      channelMode,
      userDataDir,
      signal: controller.signal,
      isStale,
      getState: this.getState,
      emitState: this.#emit,
      setVerifiedInstallerPath: (path) => {
        this.#installerPath = path;
      },
    }).finally(() => {
      if (this.#download === controller) this.#download = null;
    });
  }

  async #downloadNatively(): Promise<UpdaterState> {
    const { runNativeFallbackDownloadFlow } = await import('./native');
    return runNativeFallbackDownloadFlow({
      channelMode: this.#channelMode,
      nativeUpdaterChecked: this.#hasNativeChecked,
      ensureNativeUpdater: () => this.#ensureNativeUpdater(),
      getState: this.getState,
      emitState: this.#emit,
    });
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
    this.#installing = true;
    try {
      const started = this.#installerPath
        ? await this.#installVerified(this.#installerPath)
        : await this.#installNatively();
      if (!started) this.#installing = false;
      return { started };
    } catch (error) {
      this.#installing = false;
      this.options.onInstallQuitFailed();
      this.#emit({ status: 'error', errorMessage: formatUpdaterError(error) });
      throw error;
    }
  }

  async #installVerified(installerPath: string): Promise<boolean> {
    const asset = this.#pendingAsset;
    if (!asset) throw new Error('缺少权威清单校验信息，已中止安装。');
    const { machine, handover, prepareForInstallQuit } = this.options;
    const [{ verifyFileIntegrity }, { launchVerifiedInstaller }] = await Promise.all([
      import('./integrity'),
      import('./install'),
    ]);
    await verifyFileIntegrity(installerPath, asset.size, asset.sha512);
    if (!(await prepareForInstallQuit())) return false;
    await launchVerifiedInstaller(installerPath, asset, { ...machine, ...handover });
    return true;
  }

  async #installNatively(): Promise<boolean> {
    const updater = await this.#ensureNativeUpdater();
    if (!(await this.options.prepareForInstallQuit())) return false;
    updater.quitAndInstall(true, true);
    // False when an event has told of a failure meanwhile.
    return this.#installing;
  }

  openReleasePage = (): { url: string } => this.#open(sanitizeReleaseUrl(this.#state.releaseUrl));

  openDownloadUrl = (): { url: string } => {
    const { trustLevel, downloadUrl, availableVersion: version, releaseUrl } = this.#state;
    if (trustLevel === 'mirror-unverified') return this.#open(APP_RELEASES_URL);
    const prefs = this.#prefs;
    const fileName = this.#pendingAsset?.file;
    const url = downloadUrl ?? resolveBestDownloadUrl({ prefs, version, fileName, releaseUrl, trustLevel });
    return this.#open(isAllowedExternalDownloadUrl(url, prefs) ? url : sanitizeReleaseUrl(releaseUrl));
  };

  #open(url: string): { url: string } {
    this.options.openExternalUrl(url);
    return { url };
  }

  get #prefs(): SourcePreferences {
    return this.options.getSourcePreferences();
  }

  get #channelMode() {
    return normalizeUpdateChannelMode(this.#prefs.updateChannelMode);
  }

  /** The returned function tells whether the writer has chosen other sources since now. */
  #staleness(): () => boolean {
    const epoch = this.#epoch;
    return () => epoch !== this.#epoch;
  }

  readonly #emit = (patch: Partial<UpdaterState>): UpdaterState => {
    this.#state = { ...this.#state, ...patch };
    this.options.onStateChange(this.getState());
    return this.getState();
  };

  readonly #setPendingAsset = (asset: VerifiedAsset | null): void => {
    this.#pendingAsset = asset;
    this.#installerPath = null;
  };

  async #ensureNativeUpdater(): Promise<NativeUpdater> {
    const { nativeUpdater, onInstallQuitFailed } = this.options;
    if (!nativeUpdater) throw new Error('当前构建没有附带系统更新组件。');
    if (this.#isNativeBound) return nativeUpdater;
    this.#isNativeBound = true;
    const { bindNativeAutoUpdaterEvents } = await import('./native');
    bindNativeAutoUpdaterEvents(nativeUpdater, {
      getState: this.getState,
      emitState: this.#emit,
      clearVerifiedPending: () => this.#setPendingAsset(null),
      isInstalling: () => this.#installing,
      clearInstallingAndNotifyFailure: () => {
        this.#installing = false;
        onInstallQuitFailed();
      },
      isActiveCheckSilent: () => this.#isCheckSilent,
    });
    return nativeUpdater;
  }
}
