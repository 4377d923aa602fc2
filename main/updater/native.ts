import type { UpdateChannelMode } from '#shared/records/settings';
import type { UpdaterState } from '#shared/records/updater';
import type { EmitState } from './check';
import { PROGRESS_EMIT_INTERVAL_MS } from './download';
import { normalizeReleaseNotes } from './release-notes';
import { buildVersionReleaseUrl, cleanVersion, formatUpdaterError } from './versions';

/**
 * Some packagers bring an updater of their own. A build may hand one in, which then checks, downloads and installs in
 * place of ours; this program is started without one.
 */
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
  on<Event extends keyof NativeEvents>(event: Event, listener: (payload: NativeEvents[Event]) => void): unknown;
}

interface NativeRelease {
  version?: string;
  releaseName?: string | null;
  releaseNotes?: unknown;
  releaseDate?: string;
}
interface NativeEvents {
  'checking-for-update': undefined;
  'update-available': NativeRelease;
  'update-not-available': unknown;
  'download-progress': { percent?: number; transferred?: number; total?: number; bytesPerSecond?: number };
  'update-downloaded': NativeRelease;
  error: unknown;
}

interface NativeHost {
  getState(): UpdaterState;
  emitState: EmitState;
  clearVerifiedPending(): void;
  isInstalling(): boolean;
  /** The windows stay open after all. */
  clearInstallingAndNotifyFailure(): void;
  isActiveCheckSilent(): boolean;
}

const LABEL = 'GitHub 官方源';

/** Sets the updater up and lets its events change the state. */
export function bindNativeAutoUpdaterEvents(updater: NativeUpdater, host: NativeHost): void {
  const { getState, emitState } = host;
  const ignore = () => {};
  Object.assign(updater, {
    autoDownload: false,
    autoInstallOnAppQuit: true,
    autoRunAppAfterInstall: true,
    allowPrerelease: false,
    disableWebInstaller: true,
    logger: { info: ignore, warn: ignore, error: ignore, debug: ignore },
  } satisfies Partial<NativeUpdater>);
  let toldAt = 0;

  updater.on('checking-for-update', () => {
    if (!['downloading', 'downloaded'].includes(getState().status)) {
      emitState({ status: 'checking', errorMessage: undefined });
    }
  });
  updater.on('update-available', (release) => {
    const version = cleanVersion(release.version);
    host.clearVerifiedPending();
    emitState({
      ...checked(),
      status: 'available',
      availableVersion: version || undefined,
      releaseName: release.releaseName || `v${version}`,
      releaseNotes: normalizeReleaseNotes(release.releaseNotes),
      releaseDate: release.releaseDate,
      releaseUrl: buildVersionReleaseUrl(version),
    });
  });
  updater.on('update-not-available', () => {
    host.clearVerifiedPending();
    emitState({
      ...checked(),
      status: 'not-available',
      availableVersion: undefined,
      releaseName: undefined,
      releaseNotes: undefined,
      releaseDate: undefined,
    });
  });
  updater.on('download-progress', (told) => {
    const percent = Math.min(100, Math.max(0, told.percent ?? 0));
    if (percent > 0 && percent < 100 && performance.now() - toldAt < PROGRESS_EMIT_INTERVAL_MS) return;
    toldAt = performance.now();
    emitState({
      status: 'downloading',
      activeSourceLabel: LABEL,
      downloadProgress: {
        percent,
        transferred: Math.max(0, told.transferred ?? 0),
        total: Math.max(0, told.total ?? 0),
        bytesPerSecond: Math.max(0, told.bytesPerSecond ?? 0),
        sourceLabel: LABEL,
      },
      errorMessage: undefined,
    });
  });
  updater.on('update-downloaded', (release) => {
    const state = getState();
    const version = cleanVersion(release.version) || state.availableVersion;
    const sourceLabel = state.activeSourceLabel ?? LABEL;
    const total = state.downloadProgress?.total ?? 0;
    emitState({
      status: 'downloaded',
      availableVersion: version,
      releaseName: release.releaseName ?? state.releaseName,
      releaseNotes: normalizeReleaseNotes(release.releaseNotes) ?? state.releaseNotes,
      releaseDate: release.releaseDate ?? state.releaseDate,
      releaseUrl: buildVersionReleaseUrl(version),
      trustLevel: 'authoritative',
      activeSourceLabel: sourceLabel,
      downloadProgress: { percent: 100, transferred: total, total, bytesPerSecond: 0, sourceLabel },
      errorMessage: undefined,
    });
  });
  updater.on('error', (error) => {
    if (host.isInstalling()) host.clearInstallingAndNotifyFailure();
    if (host.isActiveCheckSilent() && getState().status === 'checking') {
      emitState({ status: 'idle', errorMessage: undefined });
    } else emitState({ status: 'error', errorMessage: formatUpdaterError(error) });
  });
}

const checked = () => ({
  trustLevel: 'authoritative' as const,
  activeSourceLabel: LABEL,
  downloadProgress: undefined,
  checkedAt: new Date().toISOString(),
  errorMessage: undefined,
});

/** Downloads through the native updater, as far as it was the one to find the version. */
export async function runNativeFallbackDownloadFlow(download: {
  channelMode: UpdateChannelMode;
  nativeUpdaterChecked: boolean;
  ensureNativeUpdater(): Promise<NativeUpdater>;
  getState(): UpdaterState;
  emitState: EmitState;
}): Promise<UpdaterState> {
  const { channelMode, getState, emitState } = download;
  const fail = (errorMessage: string) => emitState({ status: 'error', channelMode, errorMessage });
  if (channelMode === 'official-custom') {
    return fail('官网主源未提供包含有效 SHA-512 的安装包清单，已拒绝回退下载。');
  }
  if (!download.nativeUpdaterChecked) {
    return fail(
      '官方清单暂未包含当前平台的 SHA-512 校验信息，无法执行应用内静默更新，请点击「手动下载安装」前往官方发布页获取。',
    );
  }
  emitState({
    status: 'downloading',
    channelMode,
    activeSourceLabel: LABEL,
    downloadProgress: { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0, sourceLabel: LABEL },
    errorMessage: undefined,
  });
  try {
    await (await download.ensureNativeUpdater()).downloadUpdate();
    return getState();
  } catch (error) {
    // The updater's own error event may have come first.
    if (getState().status === 'error') return getState();
    return emitState({ status: 'error', errorMessage: formatUpdaterError(error) });
  }
}
