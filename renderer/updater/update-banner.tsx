import './update-banner.css';
import { CheckCircle } from '#icon/CheckCircle';
import { CloudArrowDown } from '#icon/CloudArrowDown';
import { ShieldWarning } from '#icon/ShieldWarning';
import { WarningCircle } from '#icon/WarningCircle';
import { X } from '#icon/X';
import type { UpdaterState } from '#shared/records/updater';
import { IconButton } from '../controls/icon-button';
import { ProgressBar } from '../controls/progress-bar';
import { useSettingsStore } from '../state/settings-store';
import { useUpdaterStore } from '../state/updater-store';
import { NextStep } from './next-step';
import { extractReleaseSummaryLine } from './release-summary';
import { formatBytes } from './sizes';

/** Tells on the shelf that there is a new version, and offers the next step. */
export function UpdateBanner() {
  const state = useUpdaterStore((store) => store.state);
  const actionError = useUpdaterStore((store) => store.actionError);
  const { clearActionError, dismissUpdateBanner } = useUpdaterStore.getState();
  if (!state) return null;
  const { status, availableVersion: version, activeSourceLabel } = state;
  const { percent = 0, bytesPerSecond = 0 } = state.downloadProgress ?? {};
  const isLoading = status === 'downloading';
  const isUnproven = state.trustLevel === 'mirror-unverified';
  const isReady = status === 'downloaded' && !isUnproven;
  const StateIcon = isUnproven ? ShieldWarning : isReady ? CheckCircle : CloudArrowDown;

  return (
    <section className={`notice ${isUnproven ? 'is-warning' : isReady ? 'is-ready' : ''}`} aria-label="软件更新提示">
      {isLoading ? <i className="spinner" /> : <StateIcon className="icon" />}
      <div>
        <h2>
          {isReady ? '新版本已准备就绪' : isLoading ? '正在下载新版本' : '发现新版本'}
          {version && <span>v{version}</span>}
          <span className={`tag ${isUnproven ? 'is-warning' : 'is-plain'}`}>{activeSourceLabel}</span>
        </h2>
        <p>{summaryOf(state)}</p>
      </div>
      <div className="notice-tools">
        <button
          type="button"
          className="button is-small is-quiet"
          onClick={() => void useSettingsStore.getState().openModal('about')}
        >
          查看详情
        </button>
        {!isLoading && <NextStep state={state} download="立即更新" install="保存并立即重启更新" />}
        {status === 'available' && version && (
          <IconButton icon={X} title="本次忽略" aria-label="本次忽略更新" onClick={dismissUpdateBanner} />
        )}
      </div>
      {isLoading && (
        <div className="notice-row">
          <ProgressBar label="下载进度" percent={percent} />
          <span>{percent.toFixed(1)}%</span>
          <span>{bytesPerSecond > 0 ? `${formatBytes(bytesPerSecond)}/s` : '连接节点中…'}</span>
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

function summaryOf({ status, trustLevel, downloadProgress, releaseNotes }: UpdaterState): string {
  if (trustLevel === 'mirror-unverified') {
    return '已通过加速节点发现新版，当前网络未完成官方哈希直连核验，请点击前往下载页手动更新。';
  }
  if (status === 'downloaded') return '安装包已通过 SHA-512 权威完整性校验，点击即可自动保存并重启完成升级。';
  if (status === 'available') return extractReleaseSummaryLine(releaseNotes);
  const { transferred = 0, total = 0 } = downloadProgress ?? {};
  if (total === 0) return '正在连接高速下载节点…';
  return `已下载 ${formatBytes(transferred)} / ${formatBytes(total)} · 校验后可直接静默重启更新`;
}
