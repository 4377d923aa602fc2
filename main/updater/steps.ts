import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DownloadProgress, UpdaterState } from '#shared/records/updater';
import type { Program } from './check';
import type { Handover } from './install';
import type { Installer } from './releases';
import { downloadNodes, type SourcePreferences } from './sources';

/** The way to a new version. The first two steps return what has become known of it. */
export interface Steps {
  /** Null when there is no release at all. */
  lookForNewVersion(prefs: SourcePreferences, signal: AbortSignal): Promise<Partial<UpdaterState> | null>;
  /** Downloads the version that was found, and tells of its progress from the very start. */
  download(prefs: SourcePreferences, signal: AbortSignal, onProgress: OnProgress): Promise<Partial<UpdaterState>>;
  /** Ends the program in favour of the new version, when every window agrees. */
  install(handover: Handover, onLateFailure: (error: unknown) => void): Promise<boolean>;
  /** Drops what was found and downloaded. */
  forget(): void;
}

export type OnProgress = (progress: DownloadProgress) => void;

/** Our own way: an installer may come from anywhere, but it has to be what an authoritative source described. */
export class OwnSteps implements Steps {
  /** Of the version that was found. */
  #installer: Installer | undefined;
  /** Where it lies when it has been downloaded. */
  #path: string | undefined;

  constructor(private readonly program: Program & { userDataDir: string }) {}

  async lookForNewVersion(prefs: SourcePreferences, signal: AbortSignal): Promise<Partial<UpdaterState> | null> {
    const { lookForNewVersion } = await import('./check');
    const finding = await lookForNewVersion(this.program, prefs, signal);
    signal.throwIfAborted();
    this.#installer = finding?.installer;
    this.#path = undefined;
    return finding?.news ?? null;
  }

  async download(
    prefs: SourcePreferences,
    signal: AbortSignal,
    onProgress: OnProgress,
  ): Promise<Partial<UpdaterState>> {
    if (!this.#installer) throw new Error(NO_INSTALLER[prefs.updateChannelMode]);
    const nodes = downloadNodes(prefs, this.#installer);
    if (!nodes[0]) throw new Error('当前更新源策略下没有可用的下载节点，请检查官网源设置。');
    const { size: total } = this.#installer;
    onProgress({ percent: 0, transferred: 0, total, bytesPerSecond: 0, sourceLabel: nodes[0].label });
    const { downloadInstaller } = await import('./download');
    const { network, userDataDir } = this.program;
    const folder = join(userDataDir, 'pending-updates');
    const path = await downloadInstaller(this.#installer, nodes, { network, folder, signal, onProgress });
    if (signal.aborted) await rm(path, { force: true });
    else this.#path = path;
    return {};
  }

  async install(handover: Handover): Promise<boolean> {
    if (!this.#installer || !this.#path) throw new Error('缺少权威清单校验信息，已中止安装。');
    const { runInstaller } = await import('./install');
    return runInstaller(this.#path, this.#installer, this.program.machine, handover);
  }

  forget(): void {
    if (this.#path) void rm(this.#path, { force: true }).catch(() => {});
    this.#installer = undefined;
    this.#path = undefined;
  }
}

const NOT_DESCRIBED =
  '官方清单暂未包含当前平台的 SHA-512 校验信息，无法执行应用内静默更新，请点击「手动下载安装」前往官方发布页获取。';
/** Why a version that was found cannot be downloaded here. */
export const NO_INSTALLER: Record<SourcePreferences['updateChannelMode'], string> = {
  auto: NOT_DESCRIBED,
  'github-direct': NOT_DESCRIBED,
  'official-custom': '官网主源未提供包含有效 SHA-512 的安装包清单，已拒绝回退下载。',
};
