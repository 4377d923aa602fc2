import { rm } from 'node:fs/promises';
import type { UpdaterState } from '#shared/records/updater';
import { normalizeUpdateChannelMode } from '../settings';
import type { VerifiedAsset } from './check';
import { APP_RELEASES_URL } from './endpoints';
import type { Handover } from './install';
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
}

/**
 * Finds, downloads and installs new versions, one step at a time. All windows are told of every change of its state.
 * When the writer chooses other sources, what comes from the old ones no longer counts: each choice begins a new epoch.
 */
export class AppUpdaterService {
  #state: UpdaterState;
  #epoch = 0;
  #checking: Promise<UpdaterState> | null = null;
  #downloading: Promise<UpdaterState> | null = null;
  #download: AbortController | null = null;
  #installing = false;
  #startupTimer: NodeJS.Timeout | undefined;
  /** The installer of the version that was found, as an authoritative source describes it. */
  #pendingAsset: VerifiedAsset | null = null;
  #installerPath: string | null = null;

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
    const isStale = this.#staleness();
    this.#emit({ status: 'checking', channelMode: this.#channelMode, errorMessage: undefined });
    const checking = this.#checkSources(silent, isStale).finally(() => {
      if (this.#checking === checking) this.#checking = null;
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
    if (!this.#pendingAsset) return this.#refuseUnverified();
    this.#downloading = this.#downloadVerified(this.#pendingAsset).finally(() => {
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

  #refuseUnverified(): UpdaterState {
    const channelMode = this.#channelMode;
    const errorMessage =
      channelMode === 'official-custom'
        ? '官网主源未提供包含有效 SHA-512 的安装包清单，已拒绝回退下载。'
        : '官方清单暂未包含当前平台的 SHA-512 校验信息，无法执行应用内静默更新，请点击「手动下载安装」前往官方发布页获取。';
    return this.#emit({ status: 'error', channelMode, errorMessage });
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
      const started = await this.#installVerified();
      if (!started) this.#installing = false;
      return { started };
    } catch (error) {
      this.#installing = false;
      this.options.onInstallQuitFailed();
      this.#emit({ status: 'error', errorMessage: formatUpdaterError(error) });
      throw error;
    }
  }

  async #installVerified(): Promise<boolean> {
    const asset = this.#pendingAsset;
    const installerPath = this.#installerPath;
    if (!asset || !installerPath) throw new Error('缺少权威清单校验信息，已中止安装。');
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
}
