import { GearSix } from '#icon/GearSix';
import { type ExpansionLength, type ExpansionSyntax, MAX_STYLE_PROMPT_CHARS } from '#shared/records/settings';
import { ChannelTargetControls } from '../../channels/channel-target-controls';
import { ChoiceRow } from '../../controls/fields/choices';
import { SwitchToggle } from '../../controls/fields/switches';
import { useEditorPrefsStore } from '../../state/editor-prefs';
import type { EditorPane } from '../feature-plugin';
import { openSettings } from './open-settings';

const LENGTH_PILLS: readonly { id: ExpansionLength; label: string }[] = [
  { id: 'default', label: '精炼' },
  { id: 'short', label: '短篇' },
  { id: 'medium', label: '中等' },
  { id: 'long', label: '长段' },
];

const SYNTAX_PILLS: readonly { id: ExpansionSyntax; label: string }[] = [
  { id: 'double', label: '（（…））双括号' },
  { id: 'prefixed', label: '（AI: …）前缀' },
  { id: 'paren', label: '（…）单括号' },
];

interface QuickSettingsProps {
  pane: EditorPane;
  onClose(): void;
}

/** Each change applies at once. */
export function QuickSettings({ pane, onClose }: QuickSettingsProps) {
  const prefs = useEditorPrefsStore();
  return (
    <>
      <h3>扩写通道与模型</h3>
      <ChannelTargetControls slot="expansion" compact disabled={pane.isStandalone} />
      <h3 className="is-next">默认目标字数</h3>
      <ChoiceRow
        label="默认目标字数"
        options={LENGTH_PILLS}
        chosen={prefs.expansionDefaultLength}
        onChoose={prefs.setExpansionDefaultLength}
      />
      <h3 className="is-next">括号触发语法</h3>
      <ChoiceRow
        label="括号触发语法"
        className="is-fitted"
        options={SYNTAX_PILLS}
        chosen={prefs.expansionSyntax}
        onChoose={(syntax) => prefs.setExpansionSyntax(syntax)}
      />
      <div className="expand-switches">
        <SwitchToggle
          size="sm"
          label="快捷原位流式扩写"
          checked={prefs.expansionQuickMode}
          onChange={prefs.setExpansionQuickMode}
        />
        <SwitchToggle
          size="sm"
          label="自动关联人设与大纲资料"
          checked={prefs.autoIncludeMaterials}
          onChange={prefs.setAutoIncludeMaterials}
        />
      </div>
      <label className="field">
        <span className="field-label">
          常驻扩写文风要求
          <span className="badge">
            {prefs.expansionStylePrompt.trim().length}/{MAX_STYLE_PROMPT_CHARS}
          </span>
        </span>
        <textarea
          className="input is-area"
          rows={2}
          maxLength={MAX_STYLE_PROMPT_CHARS}
          placeholder="例：冷峻克制、多用白描微动作、少心理旁白"
          value={prefs.expansionStylePrompt}
          onChange={(event) => prefs.setExpansionStylePrompt(event.target.value)}
        />
      </label>
      <button
        type="button"
        className="tool expand-more"
        onClick={() => {
          onClose();
          openSettings(pane, 'editor');
        }}
      >
        <GearSix className="icon" />
        更多扩写与选区设置…
      </button>
    </>
  );
}
