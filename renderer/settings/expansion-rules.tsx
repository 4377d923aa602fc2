import { type ChangeEvent, useState } from 'react';
import type { ExpansionLength, ExpansionSyntax } from '#shared/records/settings';
import { MAX_STYLE_PROMPT_CHARS } from '#shared/records/settings';
import { ChannelTargetControls } from '../channels/channel-target-controls';
import { FlatSelect } from '../controls/fields/flat-select';
import { SwitchToggle } from '../controls/fields/switches';
import { GroupHead } from '../controls/group-head';
import { formatShortcut } from '../controls/shortcut';
import { useEditorPrefsStore } from '../state/editor-prefs';
import { useSettingsStore } from '../state/settings-store';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';

const SYNTAX_OPTIONS: { value: ExpansionSyntax; label: string }[] = [
  { value: 'double', label: '双括号（（…））（默认）' },
  { value: 'prefixed', label: '前缀括号（AI: …）' },
  { value: 'paren', label: '单括号（…）' },
];

const LENGTH_OPTIONS: { value: ExpansionLength; label: string }[] = [
  { value: 'default', label: '标准短段（约 60~160 字）' },
  { value: 'short', label: '紧凑（约 100~180 字）' },
  { value: 'medium', label: '中等展开（约 300~450 字）' },
  { value: 'long', label: '充分铺陈（约 650~900 字）' },
];

/** The keys that expand a prompt, and that send a selection to the assistant. */
const [EXPAND, SEND] = [formatShortcut('Alt+E'), formatShortcut('Alt+L')];

/** What makes a passage grow in the text, how long it gets and in which style, and the quick actions for a selection. */
export function ExpansionPromptRulesSection() {
  const prefs = useEditorPrefsStore();
  const autoSave = useSettingsStore(({ settings }) => settings?.autoSaveEnabled !== false);
  return (
    <>
      <section>
        <GroupHead
          title="正文括号扩写与保存"
          note={`选中（…）右键呼出「AI 扩写」，或输入（（…））按 ${EXPAND} 触发。`}
        />
        <div className="field">
          <span className="field-label">扩写默认模型</span>
          <ChannelTargetControls slot="expansion" />
        </div>
        <div className="field-pairs">
          <div className="field">
            <span className="field-label">{EXPAND} 识别方式</span>
            <FlatSelect
              ariaLabel={`${EXPAND} 识别方式`}
              options={SYNTAX_OPTIONS}
              value={prefs.expansionSyntax}
              onChange={(syntax) => prefs.setExpansionSyntax(syntax as ExpansionSyntax)}
            />
          </div>
          <Prefix />
          <div className="field">
            <span className="field-label">默认扩写篇幅</span>
            <FlatSelect
              ariaLabel="默认扩写篇幅"
              options={LENGTH_OPTIONS}
              value={prefs.expansionDefaultLength}
              onChange={(length) => prefs.setExpansionDefaultLength(length as ExpansionLength)}
            />
          </div>
          <DailyGoal />
        </div>
        <div className="settings-switches">
          <SwitchToggle
            label="快速扩写模式"
            description={`开启后按 ${EXPAND} 直接流式生成，仍可用 ${formatShortcut('Alt+Shift+E')} 打开参数弹窗微调。`}
            checked={prefs.expansionQuickMode}
            onChange={prefs.setExpansionQuickMode}
          />
          <SwitchToggle
            label="自动关联召回人物与设定卡"
            description="扩写时按双链、别名与场景词自动引入相关设定卡，不会混入其他章节正文。"
            checked={prefs.autoIncludeMaterials}
            onChange={prefs.setAutoIncludeMaterials}
          />
          <SwitchToggle
            label="停笔自动保存原稿"
            description="默认开启，停笔片刻后自动将修改写入原稿；关闭后仅通过手动保存。"
            checked={autoSave}
            onChange={(on) => void useSettingsStore.getState().setAutoSaveEnabled(on)}
          />
        </div>
        <label className="field is-apart">
          <span className="field-label">
            常驻扩写文风要求（全局生效，{prefs.expansionStylePrompt.trim().length}/{MAX_STYLE_PROMPT_CHARS}）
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
      </section>
      <QuickActions />
    </>
  );
}

/** The word may be empty while it is typed anew. Until it has a letter, "AI" counts. */
function Prefix() {
  const { expansionSyntax, expansionPrefix, setExpansionSyntax } = useEditorPrefsStore();
  const field = useTyped(expansionPrefix, (prefix) => setExpansionSyntax(expansionSyntax, prefix));
  return (
    <label className="field">
      <span className="field-label">前缀触发词</span>
      <input className="input" placeholder="AI" disabled={expansionSyntax !== 'prefixed'} {...field} />
    </label>
  );
}

/** A goal may be too small while it is typed. Until it is large enough, the book has its old one. */
function DailyGoal() {
  const goal = useEditorPrefsStore((prefs) => prefs.dailyWordGoal);
  const book = useWorkspaceStore(activeBook);
  const field = useTyped(goal, (text) => {
    const value = text.trim() ? Number(text) : Number.NaN;
    if (!Number.isFinite(value) || value < 100) return;
    void useEditorPrefsStore.getState().setDailyWordGoal(value, book?.id, book?.bookRoot);
  });
  return (
    <label className="field">
      <span className="field-label">每日码字目标字数{book && `（《${book.title}》）`}</span>
      <input
        className="input"
        type="number"
        // The arrow keys count from the minimum in steps. Other goals are taken too, from 100 on.
        min={500}
        max={200_000}
        step={500}
        aria-invalid={false}
        {...field}
        // With the focus in it, the wheel would change the goal instead of moving the page.
        onWheel={({ currentTarget }) => currentTarget.blur()}
      />
    </label>
  );
}

/** None may be empty. Until it has a letter, the action has its old text. */
function QuickActionField({ label, held, take }: { label: string; held: string; take(text: string): void }) {
  const field = useTyped(held, (text) => {
    if (text.trim()) take(text);
  });
  return <input className="input" aria-label={label} {...field} />;
}

/** For a field that shows what is typed, valid or not, and what holds once the focus has left it. */
function useTyped(held: string | number, take: (text: string) => void) {
  const [typed, setTyped] = useState<string | null>(null);
  return {
    value: typed ?? held,
    onChange({ target }: ChangeEvent<HTMLInputElement>) {
      setTyped(target.value);
      take(target.value);
    },
    onBlur: () => setTyped(null),
  };
}

function QuickActions() {
  const actions = useEditorPrefsStore((prefs) => prefs.selectionQuickActions);
  const { updateSelectionQuickAction } = useEditorPrefsStore.getState();
  return (
    <section>
      <GroupHead
        title={`${SEND} 选区投递 4 个快捷动作`}
        note={`选中片段按 ${SEND} 投递到右侧助手后，可一键填入以下预设指令。`}
      />
      <div className="quick">
        {actions.map(({ id, label, prompt }, index) => [
          <QuickActionField
            key={`${id} label`}
            label={`快捷动作 ${index + 1} 名称`}
            held={label}
            take={(typed) => updateSelectionQuickAction(id, { label: typed })}
          />,
          <QuickActionField
            key={`${id} prompt`}
            label={`快捷动作 ${index + 1} 提示词`}
            held={prompt}
            take={(typed) => updateSelectionQuickAction(id, { prompt: typed })}
          />,
        ])}
      </div>
    </section>
  );
}
