import './about-tab.css';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { APP_NAME, APP_VERSION_FALLBACK } from '#shared/app';
import type { AppSettingsPatch, UpdateChannelMode } from '#shared/records/settings';
import type { UpdaterState } from '#shared/records/updater';
import { BusyButton } from '../controls/busy-button';
import { FlatSelect } from '../controls/fields/flat-select';
import { GroupHead } from '../controls/group-head';
import { LindormelLogo } from '../controls/logo';
import { type Outcome, OutcomeNote } from '../controls/notes';
import { api } from '../state/bridge';
import { useSettingsStore } from '../state/settings-store';
import { useUpdaterStore } from '../state/updater-store';
import { UpdateProgressCard } from './update-progress-card';

const CHANNEL_MODE_OPTIONS: { value: UpdateChannelMode; label: string; description: string }[] = [
  {
    value: 'auto',
    label: '智能加速（推荐）',
    description: '官网主源 → 国内加速镜像池 → GitHub 官方源，强制 SHA-512 核验',
  },
  {
    value: 'github-direct',
    label: '仅 GitHub 官方源',
    description: '跳过所有第三方加速节点，全程直连 GitHub 官方服务器',
  },
  {
    value: 'official-custom',
    label: '自有官网主源',
    description: '仅从已配置的 HTTPS 自有官网更新目录检查并下载安装包',
  },
];

const CHANNEL_NAMES: Record<UpdateChannelMode, string> = {
  auto: '智能加速（三级回退）',
  'github-direct': '仅 GitHub 官方源',
  'official-custom': '自有官网主源',
};

/** Which version runs, where new ones come from, and how the newest gets here. */
export function AboutUpdateTab() {
  const state = useUpdaterStore((store) => store.state);
  const savedMode = useSettingsStore(({ settings }) => settings?.updateChannelMode);
  const channelMode = savedMode ?? state?.channelMode ?? 'auto';

  useEffect(() => {
    void useUpdaterStore.getState().refreshState();
  }, []);

  return (
    <div className="settings-page">
      <Identity state={state} source={state?.activeSourceLabel ?? CHANNEL_NAMES[channelMode]} />
      <UpdateSources channelMode={channelMode} />
      <UpdateProgressCard />
    </div>
  );
}

function Identity({ state, source }: { state: UpdaterState | null; source: string }) {
  const appInfo = useUpdaterStore((store) => store.appInfo);
  const { supportMode, supportReason, trustLevel } = state ?? {};
  return (
    <section>
      <header className="identity">
        <LindormelLogo size={40} />
        <h3>
          {APP_NAME} <small>(Lindormel)</small>{' '}
          <span className="tag is-plain">v{state?.currentVersion ?? appInfo?.version ?? APP_VERSION_FALLBACK}</span>
        </h3>
        <span className={`sign ${supportMode === 'native' ? 'is-success' : ''}`}>
          {supportMode === 'native' ? '支持应用内一键更新' : supportMode === 'manual' ? '下载页手动更新' : '开发态运行'}
        </span>
      </header>
      <dl className="facts">
        <div>
          <dt>运行环境</dt>
          <dd>{formatPlatformLabel(appInfo?.platform, appInfo?.arch)}</dd>
        </div>
        <div>
          <dt>当前生效源</dt>
          <dd>{source}</dd>
        </div>
        <div>
          <dt>安全校验状态</dt>
          <dd>
            {trustLevel === 'mirror-unverified'
              ? '仅镜像版本提示（未核验）'
              : trustLevel
                ? '权威 SHA-512 已锚定'
                : '强制官方 SHA-512 校验'}
          </dd>
        </div>
      </dl>
      {supportReason && <p className="section-note">{supportReason}</p>}
    </section>
  );
}

const SYSTEMS: Record<string, string> = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' };

function formatPlatformLabel(platform?: string, arch?: string): string {
  const system = platform ? (SYSTEMS[platform] ?? platform) : 'Desktop';
  return arch ? `${system} (${arch})` : system;
}

function UpdateSources({ channelMode }: { channelMode: UpdateChannelMode }) {
  const savedFolder = useSettingsStore(({ settings }) => settings?.customUpdateBaseUrl ?? '');
  const savedMirror = useSettingsStore(({ settings }) => settings?.customMirrorPrefix ?? '');
  const isSpecial = channelMode === 'official-custom' || savedFolder !== '' || savedMirror !== '';
  const [folder, setFolder] = useState(savedFolder);
  const [mirror, setMirror] = useState(savedMirror);
  const [isOpen, setOpen] = useState(isSpecial);
  const [isSaving, setSaving] = useState(false);
  const [feedback, setFeedback] = useState<Outcome | null>(null);

  useEffect(() => {
    setFolder(savedFolder);
    setMirror(savedMirror);
    if (isSpecial) setOpen(true);
  }, [channelMode, savedFolder, savedMirror, isSpecial]);

  async function save(patch: AppSettingsPatch, done: string): Promise<void> {
    setSaving(true);
    setFeedback(null);
    const answer = await api.settings.updateApp(patch);
    setSaving(false);
    if (!answer.ok) return setFeedback({ ok: false, text: answer.error });
    useSettingsStore.setState({ settings: answer.data });
    await useUpdaterStore.getState().refreshState();
    setFeedback({ ok: true, text: done });
  }
  function handleChannelModeChange(mode: UpdateChannelMode): void {
    if (mode === 'official-custom') setOpen(true);
    void save({ updateChannelMode: mode }, `已切换更新策略：${CHANNEL_NAMES[mode]}`);
  }
  const handleSaveCustomUrls = () =>
    void save(
      { customUpdateBaseUrl: folder.trim(), customMirrorPrefix: mirror.trim() },
      '自定义 HTTPS 更新源配置已保存并生效。',
    );
  const saveOnEnter = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && !isSaving) handleSaveCustomUrls();
  };

  return (
    <section>
      <GroupHead
        title="更新下载源策略"
        note="默认采用「官网主源 → 内置国内加速镜像池 → GitHub 官方源」三级自动回退；所有应用内静默安装均强制锚定权威清单 SHA-512。"
      >
        <button
          type="button"
          className="button is-small is-quiet"
          aria-expanded={isOpen}
          onClick={() => {
            setOpen(!isOpen);
            // The message may be about one of the fields that this hides.
            setFeedback(null);
          }}
        >
          {isOpen ? '收起高级源配置' : '高级源配置'}
        </button>
      </GroupHead>
      <div className="update-sources">
        <div className="field">
          <span className="field-label">下载通道模式</span>
          <FlatSelect
            ariaLabel="更新下载通道模式"
            options={CHANNEL_MODE_OPTIONS}
            value={channelMode}
            disabled={isSaving}
            onChange={(mode) => handleChannelModeChange(mode as UpdateChannelMode)}
          />
        </div>
        {isOpen && (
          <>
            <label className="field">
              <span className="field-label">自有官网更新源（HTTPS，预留）</span>
              <input
                className="input"
                value={folder}
                placeholder="https://updates.example.com/novel（需托管 release-meta.json 与安装包）"
                onChange={(event) => setFolder(event.target.value)}
                onKeyDown={saveOnEnter}
              />
            </label>
            <label className="field">
              <span className="field-label">自定义镜像前缀（HTTPS，可选）</span>
              <span className="option-row">
                <input
                  className="input"
                  value={mirror}
                  placeholder="https://mirror.example.com/（仅在智能加速模式下作为优先镜像）"
                  onChange={(event) => setMirror(event.target.value)}
                  onKeyDown={saveOnEnter}
                />
                <BusyButton className="button is-primary" busy={isSaving} onClick={handleSaveCustomUrls}>
                  保存源配置
                </BusyButton>
              </span>
            </label>
          </>
        )}
      </div>
      <OutcomeNote of={feedback} />
    </section>
  );
}
