import './channel-target-controls.css';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useShallow } from 'zustand/react/shallow';
import { ArrowsClockwise } from '#icon/ArrowsClockwise';
import { Check } from '#icon/Check';
import { X } from '#icon/X';
import { type ChannelSlot, type ChannelTarget, CLI_DEFAULT_MODEL_ID } from '#shared/records/settings';
import { FlatSelect } from '../controls/fields/flat-select';
import { IconButton } from '../controls/icon-button';
import { useSettingsStore } from '../state/settings-store';
import { CUSTOM_MODEL_SENTINEL, channelChoice, REASONING_EFFORT_LABELS } from './channel-choice';

interface ChannelTargetControlsProps {
  slot: ChannelSlot;
  /** Small selects without labels. */
  compact?: boolean;
  disabled?: boolean;
}

const SLOT_NAMES: Record<ChannelSlot, string> = { assistant: '助手', expansion: '扩写' };

/** Chooses what serves the assistant or the expansions: the channel, its model and how hard that thinks. */
export function ChannelTargetControls({ slot, compact = false, disabled = false }: ChannelTargetControlsProps) {
  const settings = useSettingsStore((state) => state.settings);
  const channels = useSettingsStore(useShallow(({ apiConnections, clis }) => ({ apiConnections, clis })));
  const probingCliIds = useSettingsStore((state) => state.probingCliIds);
  const [customDraft, setCustomDraft] = useState<string | null>(null);
  const controls = useRef<HTMLDivElement>(null);
  useEffect(() => void useSettingsStore.getState().ensureChannelsLoaded(), []);

  const choice = channelChoice(slot, { settings, ...channels });
  const { model, efforts, cli } = choice;
  const name = SLOT_NAMES[slot];
  const effortLabel = (label: string) => (compact ? `思考：${label}` : label);
  const cell = (label: string, control: ReactNode) =>
    compact ? (
      control
    ) : (
      <div>
        <small>{label}</small>
        {control}
      </div>
    );
  const save = (target: ChannelTarget | null) => {
    setCustomDraft(null);
    if (target) void useSettingsStore.getState().setChannelTarget(slot, target);
  };
  /** The list of models comes back, and takes the focus from the field that goes away. */
  const closeCustom = () => {
    flushSync(() => setCustomDraft(null));
    controls.current!.querySelector<HTMLElement>(`[aria-label="${name}模型"]`)!.focus();
  };

  return (
    <div ref={controls} className={`targets ${compact ? 'is-compact' : ''}`}>
      {cell(
        '渠道',
        <FlatSelect
          ariaLabel={`${name}渠道`}
          value={choice.channel}
          groups={choice.channels}
          className={choice.isUnconfigured ? 'is-missing' : ''}
          compact={compact}
          disabled={disabled}
          onChange={(value) => save(choice.withChannel(value))}
        />,
      )}
      {cell(
        '模型',
        customDraft !== null ? (
          <CustomModel
            draft={customDraft}
            compact={compact}
            onChange={setCustomDraft}
            onCommit={() => {
              closeCustom();
              save(choice.withModel(customDraft));
            }}
            onCancel={closeCustom}
          />
        ) : (
          <div className="target-model">
            <FlatSelect
              ariaLabel={`${name}模型`}
              value={choice.isUnconfigured ? '' : model}
              options={choice.models}
              compact={compact}
              disabled={disabled || choice.isUnconfigured}
              onChange={(value) =>
                value === CUSTOM_MODEL_SENTINEL
                  ? setCustomDraft(model === CLI_DEFAULT_MODEL_ID ? '' : model)
                  : save(choice.withModel(value))
              }
            />
            {cli && (
              <IconButton
                icon={ArrowsClockwise}
                className={`tool ${probingCliIds[cli.id] ? 'is-turning' : ''}`}
                title="刷新可用模型列表"
                disabled={disabled || !!probingCliIds[cli.id] || !cli.available}
                onClick={() => void useSettingsStore.getState().probeCli(cli.id)}
              />
            )}
          </div>
        ),
      )}
      {!(compact && efforts.length === 0) &&
        cell(
          '思考强度',
          <FlatSelect
            ariaLabel={`${name}思考强度`}
            value={choice.effort}
            options={(['default', ...efforts] as const).map((level) => ({
              value: level,
              label: effortLabel(REASONING_EFFORT_LABELS[level]),
            }))}
            compact={compact}
            disabled={disabled || efforts.length === 0}
            onChange={(level) => save(choice.withEffort(level))}
          />,
        )}
    </div>
  );
}

interface CustomModelProps {
  draft: string;
  compact: boolean;
  onChange(draft: string): void;
  onCommit(): void;
  onCancel(): void;
}

function CustomModel({ draft, compact, onChange, onCommit, onCancel }: CustomModelProps) {
  /** Takes Enter and Escape from the form or dialog around the field. */
  function take(event: KeyboardEvent): void {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    if (event.key === 'Enter') onCommit();
    else onCancel();
  }

  return (
    <div className="target-model">
      <input
        className={`input ${compact ? 'is-compact' : ''}`}
        placeholder="输入模型 ID…"
        aria-label="输入模型 ID"
        value={draft}
        ref={selectOnce}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={take}
      />
      <IconButton icon={Check} title="应用模型" onClick={onCommit} />
      <IconButton icon={X} title="取消" onClick={onCancel} />
    </div>
  );
}

/** Being always the same function, it is called only when the field appears. */
const selectOnce = (field: HTMLInputElement | null) => field?.select();
