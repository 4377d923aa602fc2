/*
 * Builds the settings page that decides which channel serves the assistant and the expansions, and
 * lists the agent tools on this computer. The parts hand each other no data: they read the
 * settings store through selectors and call its actions from getState(). A tool's row reports a
 * choice by calling setChannelTarget, and its "in use" tags are derived from the stored targets.
 * Only the open editor and the running search are local state, and both live in the tools section.
 */
import '../rows.css';
import { useState } from 'react';
import { ArrowsClockwise } from '#icon/ArrowsClockwise';
import { PencilSimple } from '#icon/PencilSimple';
import { Plus } from '#icon/Plus';
import { ShieldCheck } from '#icon/ShieldCheck';
import { ShieldWarning } from '#icon/ShieldWarning';
import { Trash } from '#icon/Trash';
import { Warning } from '#icon/Warning';
import type { CliInstance, CliProbeResult } from '#shared/records/agents';
import { type ChannelSlot, CLI_DEFAULT_MODEL_ID, type CustomCliConfig } from '#shared/records/settings';
import { getChannelSafetyBadge } from '../../channels/channel-safety';
import { ChannelTargetControls } from '../../channels/channel-target-controls';
import { BusyButton } from '../../controls/busy-button';
import { SwitchToggle } from '../../controls/fields/switches';
import { GroupHead } from '../../controls/group-head';
import { IconButton } from '../../controls/icon-button';
import { useSettingsStore } from '../../state/settings-store';
import { Unread } from '../unread';
import { CustomCliEditor } from './custom-cli-editor';

/** What serves the assistant and the expansions, and the agent tools that are installed here. */
export function HarnessSettingsTab() {
  // Only a stored false counts as off. While settings are still absent, or lack the field, the
  // switch shows on.
  const webSearch = useSettingsStore(({ settings }) => settings?.webSearchEnabled !== false);
  return (
    <div className="settings-page">
      <DefaultModels />
      <AgentTools />
      <section>
        <SwitchToggle
          label="允许助手联网搜索资料"
          description="开启后，助手可检索公开百科与现实资料，仅发送关键词，不会上传书稿原文。"
          checked={webSearch}
          onChange={(on) => void useSettingsStore.getState().setWebSearchEnabled(on)}
        />
      </section>
    </div>
  );
}

/**
 * Sets the models for both slots, with a banner under them that is worked out from the assistant's
 * target.
 */
function DefaultModels() {
  const target = useSettingsStore(({ settings }) => settings?.assistantTarget);
  // Only a target of kind external-cli names a tool. For other kinds the id stays undefined, the
  // lookup below finds no entry, and the badge is asked for without a protocol.
  const cliId = target?.kind === 'external-cli' ? target.cliInstanceId : undefined;
  const protocol = useSettingsStore(({ clis }) => clis.find(({ id }) => id === cliId)?.protocol);
  const { tier, badgeLabel, detail } = getChannelSafetyBadge(target, protocol);
  // The banner has two looks: the tier external-cli gets the warning style and icon, while each
  // other tier gets the success style and the check.
  const isWarning = tier === 'external-cli';
  return (
    <section>
      <GroupHead title="默认模型分配" note="为创作助手与正文扩写分别设置默认使用的接口、模型与思考强度。" />
      <div className="lines">
        <span className="is-low">创作助手</span>
        <ChannelTargetControls slot="assistant" />
        <span className="is-low">正文扩写</span>
        <ChannelTargetControls slot="expansion" />
      </div>
      <p className={`banner ${isWarning ? 'is-warning' : 'is-success'} engine-safety`}>
        {isWarning ? <ShieldWarning className="icon" /> : <ShieldCheck className="icon" />}
        <span>
          <b>{badgeLabel}</b> {detail}
        </span>
      </p>
    </section>
  );
}

/**
 * Marks the editor as open for a tool that does not exist yet. It also serves as the editor's
 * React key, so no stored tool may have it as its id.
 */
const NEW = '__new__';

function AgentTools() {
  const clis = useSettingsStore((state) => state.clis);
  // Three states in one value: null keeps the editor closed, NEW opens it blank, and a config
  // opens it filled with that tool.
  const [edited, setEdited] = useState<CustomCliConfig | typeof NEW | null>(null);
  const [isSearching, setSearching] = useState(false);
  // Taken without subscribing, since only functions are read here; the list itself comes from the
  // subscription above.
  const { refreshClis, saveCustomCli } = useSettingsStore.getState();
  // Keeps the button busy until the refresh is done. The result is not read here: the rows change
  // when the store's clis do.
  async function search(): Promise<void> {
    setSearching(true);
    await refreshClis(true);
    setSearching(false);
  }
  // The editor's key follows what is edited. Going from one tool to another, or to a new one,
  // mounts a fresh editor, so nothing half typed moves to the wrong tool; pressing the same button
  // again keeps what is there.
  return (
    <section>
      <GroupHead title="本机 AI 工具" note="自动识别本机已登录的常用工具，也可添加其他自定义工具。">
        <BusyButton className="button is-small" busy={isSearching} icon={ArrowsClockwise} onClick={() => void search()}>
          重新检测
        </BusyButton>
        <button
          type="button"
          className={`button is-small ${edited ? '' : 'is-primary'}`}
          aria-pressed={edited === NEW}
          onClick={() => setEdited(NEW)}
        >
          <Plus className="icon" />
          添加工具
        </button>
      </GroupHead>
      {edited && (
        <CustomCliEditor
          key={edited === NEW ? NEW : edited.id}
          initial={edited === NEW ? undefined : edited}
          onSave={saveCustomCli}
          onCancel={() => setEdited(null)}
        />
      )}
      <Unread list="clis" name="本机 AI 工具" />
      <ul className="entries">
        {clis.map((cli) => (
          <Tool key={cli.id} cli={cli} onEdit={setEdited} />
        ))}
      </ul>
    </section>
  );
}

/**
 * Typed by the status union, so a status added there will not compile until it has a sign here.
 */
const SIGNS: Record<CliProbeResult['status'], { className: string; text: string }> = {
  ready: { className: 'is-success', text: '已就绪' },
  auth_required: { className: 'is-warning', text: '已安装未登录' },
  not_installed: { className: '', text: '未检测到' },
  error: { className: 'is-danger', text: '探测异常' },
};

/**
 * One row of the list. An unavailable tool keeps its row, but can neither be probed nor assigned.
 * Editing and deleting depend on customConfig, which is handed up so that AgentTools opens the
 * editor.
 */
function Tool({ cli, onEdit }: { cli: CliInstance; onEdit(config: CustomCliConfig): void }) {
  const { id, name, description, available, customConfig, probe } = cli;
  // The key's presence counts, not its value: an id stored with false would still show as busy, so
  // a finished probe has to remove its key.
  const isProbing = useSettingsStore((state) => id in state.probingCliIds);
  const servesAssistant = useServes('assistant', id);
  const servesExpansion = useServes('expansion', id);
  const { probeCli, deleteCustomCli } = useSettingsStore.getState();
  // The record covers the known statuses at compile time; the fallback catches a value that
  // differs at run time and shows it as an error.
  const sign = SIGNS[probe.status] ?? SIGNS.error;
  // Ready with 3 models adds " · 3 个模型" to the sign. Ready with none adds nothing, rather than a
  // zero.
  const count = probe.status === 'ready' && probe.models.length > 0 ? ` · ${probe.models.length} 个模型` : '';

  return (
    <li className={`entry ${servesAssistant || servesExpansion ? 'is-used' : ''}`}>
      <div className="entry-name">
        <b className="cut" title={name}>
          {name}
        </b>
        {cli.source === 'custom' && <span className="tag is-plain">自定义</span>}
        <span className={`sign ${sign.className}`}>
          {sign.text}
          {count}
        </span>
        {servesAssistant && <span className="tag">助手使用中</span>}
        {servesExpansion && <span className="tag">扩写使用中</span>}
      </div>
      <div className="entry-tools">
        <BusyButton
          className="tool"
          disabled={!available}
          busy={isProbing}
          icon={ArrowsClockwise}
          onClick={() => void probeCli(id)}
        >
          刷新模型
        </BusyButton>
        <button type="button" className="tool" disabled={!available} onClick={() => assign('assistant', id)}>
          用于创作助手
        </button>
        <button type="button" className="tool" disabled={!available} onClick={() => assign('expansion', id)}>
          用于正文扩写
        </button>
        {customConfig && (
          <>
            <IconButton icon={PencilSimple} title="编辑自定义工具" onClick={() => onEdit(customConfig)} />
            <IconButton icon={Trash} title="删除自定义工具" onClick={() => void deleteCustomCli(id)} />
          </>
        )}
      </div>
      {description && <p className="entry-note is-whole">{description}</p>}
      {probe.status === 'auth_required' && probe.authHint && (
        <p className="entry-note is-whole is-warning">
          <Warning className="icon" /> {probe.authHint}
        </p>
      )}
      {probe.status === 'error' && probe.message && <p className="entry-note is-whole is-danger">{probe.message}</p>}
    </li>
  );
}

/**
 * Returns a plain boolean, so a change of target redraws through this hook only the rows whose
 * answer flips.
 */
const useServes = (slot: ChannelSlot, cliInstanceId: string): boolean =>
  useSettingsStore(({ settings }) => {
    // The slot builds the key: "assistant" reads assistantTarget. A new slot needs a settings
    // field named by the same pattern.
    const target = settings?.[`${slot}Target`];
    return target?.kind === 'external-cli' && target.cliInstanceId === cliInstanceId;
  });

/** Takes the model that the writer last chose for this tool. */
function assign(slot: ChannelSlot, cliInstanceId: string): void {
  // For the slot "expansion" and the tool "x" this reads
  // expansionModelByChannel["external-cli:x"], so each slot remembers its own model for the same
  // tool.
  const remembered = useSettingsStore.getState().settings?.[`${slot}ModelByChannel`]?.[`external-cli:${cliInstanceId}`];
  // Falls back only when nothing is remembered, that is on undefined or null.
  const modelId = remembered ?? CLI_DEFAULT_MODEL_ID;
  void useSettingsStore.getState().setChannelTarget(slot, { kind: 'external-cli', cliInstanceId, modelId });
}
