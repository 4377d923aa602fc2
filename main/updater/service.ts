import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DownloadProgress, UpdaterState } from '#shared/records/updater';
import { APP_RELEASES_URL } from './endpoints';
import { formatUpdaterError } from './failures';
import type { Handover } from './install';
import type { Installer, Machine } from './releases';
import { downloadNodes, type SourcePreferences } from './sources';
import { supportOf } from './support';
import type { Network } from './transfer';

/** How long (ms) after the start the program looks for a new version. */
const STARTUP_CHECK_DELAY_MS = 2500;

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
  handover: Handover;
  /** The program goes on after all. */
  onInstallQuitFailed(): void;
  openExternalUrl(url: string): void;
}

/** The state before anything is known of a newer version. */
const NO_NEWS = {
  availableVersion: undefined,
  releaseName: undefined,
  releaseNotes: undefined,
  releaseDate: undefined,
  releaseUrl: APP_RELEASES_URL,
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
  /** The installer of the version that was found, as an authoritative source describes it. */
  #installer: Installer | undefined;
  /** Where it lies when it has been downloaded. */
  #installerPath: string | undefined;

  constructor(private readonly options: UpdaterOptions) {
    const { currentVersion, isPackaged, hasAppUpdateConfig, machine } = options;
    this.#state = {
      status: 'idle',
      currentVersion,
      ...supportOf({ isPackaged, hasAppUpdateConfig, ...machine }),
      releaseUrl: APP_RELEASES_URL,
      channelMode: options.getSourcePreferences().updateChannelMode,
    };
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
    if (this.#installerPath) void rm(this.#installerPath, { force: true }).catch(() => {});
    this.#found(undefined);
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
    const { getSourcePreferences, machine, network } = this.options;
    this.#tell({ status: 'checking', errorMessage: undefined });
    const checkedAt = () => new Date().toISOString();
    try {
      const { lookForNewVersion } = await import('./check');
      const program = { currentVersion: this.#state.currentVersion, machine, network };
      const finding = await lookForNewVersion(program, getSourcePreferences(), signal);
      signal.throwIfAborted();
      this.#found(finding?.installer);
      if (finding) return this.#tell({ ...NO_NEWS, ...finding.news, checkedAt: checkedAt() });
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
    const { status, trustLevel, supportMode, availableVersion, channelMode } = this.#state;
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
    if (!this.#installer) {
      const errorMessage =
        channelMode === 'official-custom'
          ? '官网主源未提供包含有效 SHA-512 的安装包清单，已拒绝回退下载。'
          : '官方清单暂未包含当前平台的 SHA-512 校验信息，无法执行应用内静默更新，请点击「手动下载安装」前往官方发布页获取。';
      return this.#tell({ status: 'error', errorMessage });
    }
    this.#downloading = this.#download(this.#installer).finally(() => {
      this.#downloading = null;
    });
    return this.#downloading;
  }

  async #download(installer: Installer): Promise<UpdaterState> {
    const { getSourcePreferences, network, userDataDir } = this.options;
    const { signal } = this.#sources;
    const nodes = downloadNodes(getSourcePreferences(), installer);
    const onProgress = (downloadProgress: DownloadProgress, node = nodes[0]) =>
      this.#tell({
        status: 'downloading',
        activeSourceLabel: node?.label,
        downloadProgress,
        errorMessage: undefined,
      });
    onProgress({ percent: 0, transferred: 0, total: installer.size, bytesPerSecond: 0 });
    try {
      const { downloadInstaller } = await import('./download');
      const folder = join(userDataDir, 'pending-updates');
      const path = await downloadInstaller(installer, nodes, { network, folder, signal, onProgress });
      if (signal.aborted) {
        await rm(path, { force: true });
        return this.#state;
      }
      this.#installerPath = path;
      return this.#tell({ status: 'downloaded' });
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
    if (status !== 'downloaded' || !this.#installer || !this.#installerPath) {
      throw new Error('更新包尚未下载完成，无法立即安装。');
    }
    const { machine, handover, onInstallQuitFailed } = this.options;
    this.#installing = true;
    try {
      const { runInstaller } = await import('./install');
      this.#installing = await runInstaller(this.#installerPath, this.#installer, machine, handover);
      return { started: this.#installing };
    } catch (error) {
      this.#installing = false;
      onInstallQuitFailed();
      this.#tell({ status: 'error', errorMessage: formatUpdaterError(error) });
      throw error;
    }
  }

  openReleasePage = (): { url: string } => this.#open(this.#state.releaseUrl);

  /** Opens the installer's own address where one is known. */
  openDownloadUrl = (): { url: string } => {
    const [node] = this.#installer ? downloadNodes(this.options.getSourcePreferences(), this.#installer) : [];
    return this.#open(node?.url ?? this.#state.releaseUrl);
  };

  #open(url: string): { url: string } {
    this.options.openExternalUrl(url);
    return { url };
  }

  #found(installer: Installer | undefined): void {
    this.#installer = installer;
    this.#installerPath = undefined;
  }

  #tell(news: Partial<UpdaterState>): UpdaterState {
    this.#state = { ...this.#state, ...news };
    this.options.onStateChange(this.#state);
    return this.#state;
  }
}
