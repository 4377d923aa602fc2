import { ArrowSquareOut } from '#icon/ArrowSquareOut';
import { ArrowsClockwise } from '#icon/ArrowsClockwise';
import { CheckCircle } from '#icon/CheckCircle';
import { CloudArrowDown } from '#icon/CloudArrowDown';
import { ShieldWarning } from '#icon/ShieldWarning';
import type { UpdaterState } from '#shared/records/updater';
import { BusyButton } from '../controls/busy-button';
import { SwitchToggle } from '../controls/fields/switches';
import { GroupHead } from '../controls/group-head';
import { MarkdownText } from '../controls/markdown/markdown';
import { ErrorNote, SuccessNote } from '../controls/notes';
import { ProgressBar } from '../controls/progress-bar';
import { useSettingsStore } from '../state/settings-store';
import { useUpdaterStore } from '../state/updater-store';
import { NextStep } from './next-step';
import { formatBytes } from './sizes';

/** Looks for a new version, and shows how far the newest one has come. */
export function UpdateProgressCard() {
  const state = useUpdaterStore((store) => store.state);
  const isSaving = useUpdaterStore((store) => store.savingBeforeInstall);
  const actionError = useUpdaterStore((store) => store.actionError);
  const autoCheck = useSettingsStore(({ settings }) => settings?.autoCheckUpdates !== false);
  const { checkForUpdates, openReleasePage } = useUpdaterStore.getState();
  const { status = 'idle', checkedAt, activeSourceLabel, errorMessage, releaseNotes, availableVersion } = state ?? {};
  const checked = formatDateTime(checkedAt);
  const isChecking = status === 'checking';

  return (
    <section>
      <GroupHead
        title="软件版本与自动更新"
        note={
          <>
            每次发布新版本后，点击检查更新即可按所选加速策略拉取清单并在校验通过后完成升级。
            {checked && <span>（上次检查：{checked}）</span>}
          </>
        }
      >
        <BusyButton
          className="button is-small"
          disabled={status === 'downloading' || isSaving}
          busy={isChecking}
          icon={ArrowsClockwise}
          onClick={() => void checkForUpdates()}
        >
          {isChecking ? '正在检查…' : '检查更新'}
        </BusyButton>
        <button type="button" className="button is-small" onClick={() => void openReleasePage()}>
          <ArrowSquareOut className="icon" />
          GitHub Releases
        </button>
      </GroupHead>
      {status === 'not-available' && (
        <SuccessNote>
          当前已是最新版本（v{state?.currentVersion}）{activeSourceLabel && ` · 来源：${activeSourceLabel}`}。
        </SuccessNote>
      )}
      {(status === 'error' || actionError) && (
        <ErrorNote>{actionError ?? errorMessage ?? '检查更新时出现异常，请稍后重试。'}</ErrorNote>
      )}
      {state && <Progress state={state} />}
      {releaseNotes && (
        <div className="notes">
          <h4>更新日志{availableVersion && ` v${availableVersion}`}</h4>
          <MarkdownText content={releaseNotes} />
        </div>
      )}
      <SwitchToggle
        label="启动时自动检查新版本"
        description="打开应用 2.5 秒后静默检查更新，有新版本时在书架主页与顶栏温和提示，绝不打断写作或自动重启。"
        checked={autoCheck}
        onChange={(enabled) => void useSettingsStore.getState().setAutoCheckUpdates(enabled)}
      />
    </section>
  );
}

function Progress({ state }: { state: UpdaterState }) {
  const { status, availableVersion: version, activeSourceLabel } = state;
  const isUnproven = state.trustLevel === 'mirror-unverified';
  const isReady = status === 'downloaded';

  if (status === 'downloading') {
    const { transferred = 0, total = 0, bytesPerSecond = 0, percent = 0 } = state.downloadProgress ?? {};
    return (
      <div className="update">
        <header className="update-head">
          <i className="spinner" />
          <span>正在下载更新包{version && ` v${version}`}…</span>
          <span className="tag">{activeSourceLabel}</span>
          <output>{percent.toFixed(1)}%</output>
        </header>
        <ProgressBar label="下载进度" percent={percent} />
        <footer className="update-foot">
          <span>{total > 0 ? `${formatBytes(transferred)} / ${formatBytes(total)}` : '正在连接下载节点…'}</span>
          <span>{bytesPerSecond > 0 && `${formatBytes(bytesPerSecond)}/s`}</span>
        </footer>
      </div>
    );
  }
  if (!(status === 'available' && version) && !isReady) return null;

  const StateIcon = isUnproven ? ShieldWarning : isReady ? CheckCircle : CloudArrowDown;
  const released = isReady ? '' : formatDateTime(state.releaseDate);
  return (
    <div className={`update ${isUnproven ? 'is-warning' : ''}`}>
      <header className="update-head">
        <StateIcon className="icon" />
        <span>
          {isReady ? '新版本' : '发现新版本'} {version && <b>v{version}</b>}
          {isReady && ' 已下载并通过校验'}
        </span>
        <span className={`tag ${isUnproven ? 'is-warning' : isReady ? 'is-success' : ''}`}>{activeSourceLabel}</span>
        {released && <span className="badge">{released}</span>}
        <NextStep state={state} download="下载并准备安装" install="保存并重启安装" />
      </header>
      <p>{explain(state)}</p>
    </div>
  );
}

function explain({ status, trustLevel, supportMode }: UpdaterState): string {
  if (status === 'downloaded') {
    return '点击重启前会自动保存当前所有未保存草稿并安全关闭本地数据库，随后静默覆盖安装并自动重启（无需再走安装向导）。';
  }
  if (trustLevel === 'mirror-unverified') {
    return '已通过加速节点发现新版，当前网络未完成官方哈希直连核验，出于安全考虑已禁用应用内静默安装，请点击前往下载页手动更新。';
  }
  return supportMode === 'native'
    ? '更新包将按已选通道后台下载并与权威清单 SHA-512 严格比对，下载期间你可以继续写作，不会强制重启。'
    : '点击按钮打开对应高速下载通道或发布页面下载安装包覆盖安装即可（所有本地书库与配置会自动保留）。';
}

/** Empty for a time that is missing or cannot be read. */
function formatDateTime(iso?: string): string {
  const time = new Date(iso ?? '');
  if (Number.isNaN(time.getTime())) return '';
  return time.toLocaleString('zh-CN', {
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });
}
