import './update-banner.css';
import { CheckCircle } from '#icon/CheckCircle';
import { CloudArrowDown } from '#icon/CloudArrowDown';
import { ShieldWarning } from '#icon/ShieldWarning';
import { WarningCircle } from '#icon/WarningCircle';
import { X } from '#icon/X';
import type { UpdaterState } from '#shared/records/updater';
import { IconButton } from '../controls/icon-button';
import { clampPercent, ProgressBar } from '../controls/progress-bar';
import { useSettingsStore } from '../state/settings-store';
import { cleanVersion, useUpdaterStore } from '../state/updater-store';
import { extractReleaseSummaryLine } from './release-summary';
import { formatBytes } from './sizes';

/** Tells on the shelf that there is a new version, and offers the next step. */
export function UpdateBanner() {
  const state = useUpdaterStore((store) => store.state);
  const actionError = useUpdaterStore((store) => store.actionError);
  if (!state) return null;
  const { status, downloadProgress: progress } = state;
  const isUnproven = state.trustLevel === 'mirror-unverified';
  const isReady = status === 'downloaded' && !isUnproven;
  const version = cleanVersion(state.availableVersion);
  const source = progress?.sourceLabel ?? state.activeSourceLabel;
  const percent = clampPercent(progress?.percent);
  const StateIcon = isUnproven ? ShieldWarning : isReady ? CheckCircle : CloudArrowDown;
  const headline = isReady ? '新版本已准备就绪' : status === 'downloading' ? '正在下载新版本' : '发现新版本';
  const { clearActionError } = useUpdaterStore.getState();

  return (
    <section className={`notice ${isUnproven ? 'is-warning' : isReady ? 'is-ready' : ''}`} aria-label="软件更新提示">
      {status === 'downloading' ? <i className="spinner" /> : <StateIcon className="icon" />}
      <div>
        <h2>
          {headline}
          {version && <span>v{version}</span>}
          {source && <span className={`tag ${isUnproven ? 'is-warning' : 'is-plain'}`}>{source}</span>}
        </h2>
        <p>{summaryOf(state, isUnproven)}</p>
      </div>
      <div className="notice-tools">
        <button
          type="button"
          className="button is-small is-quiet"
          onClick={() => void useSettingsStore.getState().openModal('about')}
        >
          查看详情
        </button>
        <NextStep state={state} isUnproven={isUnproven} version={version} />
      </div>
      {status === 'downloading' && (
        <div className="notice-row">
          <ProgressBar label="下载进度" percent={percent} />
          <span>{percent.toFixed(1)}%</span>
          <span>
            {progress && progress.bytesPerSecond > 0 ? `${formatBytes(progress.bytesPerSecond)}/s` : '连接节点中…'}
          </span>
        </div>
      )}
      {actionError && (
        <p className="notice-row is-error" role="alert">
          <WarningCircle className="icon" />
          <span>{actionError}</span>
          <IconButton icon={X} title="关闭错误提示" onClick={clearActionError} />
        </p>
      )}
    </section>
  );
}

function summaryOf({ status, downloadProgress, releaseNotes }: UpdaterState, isUnproven: boolean): string {
  if (isUnproven) return '已通过加速节点发现新版，当前网络未完成官方哈希直连核验，请点击前往下载页手动更新。';
  if (status === 'downloaded') return '安装包已通过 SHA-512 权威完整性校验，点击即可自动保存并重启完成升级。';
  if (status !== 'downloading') return extractReleaseSummaryLine(releaseNotes);
  if (!downloadProgress || downloadProgress.total <= 0) return '正在连接高速下载节点…';
  const { transferred, total } = downloadProgress;
  return `已下载 ${formatBytes(transferred)} / ${formatBytes(total)} · 校验后可直接静默重启更新`;
}

function NextStep({ state, isUnproven, version }: { state: UpdaterState; isUnproven: boolean; version: string }) {
  const isSaving = useUpdaterStore((store) => store.savingBeforeInstall);
  const { openDownloadUrl, downloadUpdate, installUpdate, dismissUpdateBanner } = useUpdaterStore.getState();
  if (state.status === 'downloading') return null;
  if (state.status === 'downloaded' && !isUnproven) {
    return (
      <button
        type="button"
        className="button is-small is-primary"
        disabled={isSaving}
        aria-busy={isSaving}
        onClick={() => void installUpdate()}
      >
        {isSaving && <i className="spinner" />}
        {isSaving ? '正在保存草稿…' : '保存并立即重启更新'}
      </button>
    );
  }
  const isNative = state.supportMode === 'native' && !isUnproven;
  return (
    <>
      <button
        type="button"
        className="button is-small is-primary"
        onClick={() => void (isNative ? downloadUpdate() : openDownloadUrl())}
      >
        {isUnproven ? '前往下载页手动更新' : isNative ? '立即更新' : '高速下载新版'}
      </button>
      {state.status === 'available' && version && (
        <IconButton icon={X} title="本次忽略" aria-label="本次忽略更新" onClick={() => dismissUpdateBanner(version)} />
      )}
    </>
  );
}
