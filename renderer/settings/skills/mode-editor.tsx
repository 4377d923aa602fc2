/*
 * Shows the form for making or changing one creation mode and hands the cleaned values to
 * `onSave`. Each field has its own local state, filled from `mode` when the form mounts, so typing
 * touches no store until the form is submitted. The available skills come from the settings store.
 * The parent decides what a save means and whether the form closes afterwards; the form itself
 * only blocks a second submit while the first one runs.
 */
import './mode-editor.css';
import { type FormEvent, useState } from 'react';
import type { ModeSpec, SaveModePayload } from '#shared/records/assistant';
import { ASSISTANT_MODE_ICON_OPTIONS, AssistantModeIconGlyph } from '../../assistant/mode-icons';
import { useSettingsStore } from '../../state/settings-store';
import { showForm } from '../show-form';

/**
 * Applied both when the form is filled and when it is saved, as the text area itself does not
 * limit the lines.
 */
const MAX_STARTERS = 3;
/**
 * The text area stops typing and pasting at this length. The warning compares for equality, so it
 * appears at 4000 characters and is absent at 3999.
 */
const MAX_DIRECTIVE_CHARS = 4000;

interface ModeEditorProps {
  title: string;
  /** Without one a new mode is made. */
  mode?: ModeSpec;
  /**
   * The form waits for this promise and stays locked until it settles. Failure is for the parent
   * to report, since no result comes back.
   */
  onSave(payload: SaveModePayload): Promise<void>;
  onCancel(): void;
}

/**
 * The initial values are read on mounting only. Another `mode` given to a mounted form would not
 * refill its fields, so each mode needs a form of its own.
 */
export function ModeEditor({ title, mode, onSave, onCancel }: ModeEditorProps) {
  const [name, setName] = useState(mode?.name ?? '');
  const [description, setDescription] = useState(mode?.description ?? '');
  const [icon, setIcon] = useState(mode?.icon ?? 'sliders');
  // This may hold ids of skills that are not listed. They have no checkbox, so they stay bound and
  // are saved again unchanged.
  const [boundSkillIds, setBoundSkillIds] = useState(mode?.boundSkillIds ?? []);
  const [roleDirective, setRoleDirective] = useState(mode?.roleDirective ?? '');
  // The prompts are edited as one text with a line for each. A mode with five prompts shows the
  // first three, and a save then keeps just those.
  const [starters, setStarters] = useState((mode?.starterPrompts ?? []).slice(0, MAX_STARTERS).join('\n'));
  const [isSaving, setSaving] = useState(false);
  // The fallback is a shared constant because the store hook compares results by identity, and a
  // new `[]` on each call would count as a change.
  const skills = useSettingsStore((state) => state.skillsOverview?.skills ?? NO_SKILLS);
  // Only the name and the directive are required, and blanks alone do not count. Description,
  // skills and starters may be empty.
  const isComplete = name.trim() !== '' && roleDirective.trim() !== '';

  async function handleSave(event: FormEvent): Promise<void> {
    event.preventDefault();
    // The submit button is disabled in the same cases, but the rule is also kept here, so that no
    // submit event gets past it.
    if (!isComplete || isSaving) return;
    // Blank lines are dropped before the limit is applied, so they use up no place. The lines "a",
    // "", " b ", "c", "d" become a, b and c.
    const starterPrompts = starters
      .split(/\r?\n/)
      .map((line) => line.trim())
      .filter(Boolean)
      .slice(0, MAX_STARTERS);
    setSaving(true);
    // The id is sent only for an existing mode. Spreading undefined adds nothing, so a new mode
    // goes out without the property.
    await onSave({
      ...(mode && { id: mode.id }),
      name: name.trim(),
      icon,
      description: description.trim(),
      roleDirective: roleDirective.trim(),
      boundSkillIds,
      starterPrompts,
    });
    // After a successful save the parent may have removed the form already, and this then does
    // nothing. If the form is still open, it can be submitted again.
    setSaving(false);
  }

  // The updater form works on the latest ids even when several changes come in one render. Binding
  // "b" to a, b leaves a, b, as the set drops the double; unbinding "a" leaves b.
  const bind = (id: string, isBound: boolean) =>
    setBoundSkillIds((ids) => (isBound ? [...new Set([...ids, id])] : ids.filter((other) => other !== id)));

  // `showForm` is a module-level function, so the ref stays the same between renders, and
  // scrolling and focusing happen only when the form opens.
  return (
    <form ref={showForm} className="form is-above" onSubmit={(event) => void handleSave(event)}>
      <header className="form-head">
        <h4>{title}</h4>
      </header>
      <label className="field">
        <span className="field-label">模式名称</span>
        <input
          className="input"
          maxLength={40}
          placeholder="例如：世界观考据"
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </label>
      <label className="field">
        <span className="field-label">一句话简介</span>
        <input
          className="input"
          maxLength={240}
          placeholder="简述该模式专注解决的创作环节"
          value={description}
          onChange={(event) => setDescription(event.target.value)}
        />
      </label>
      <div className="field is-whole">
        <span className="field-label">模式图标</span>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as a row. */}
        <div className="chips" role="group" aria-label="模式图标">
          {ASSISTANT_MODE_ICON_OPTIONS.map((option) => (
            <button
              key={option.id}
              type="button"
              className="chip is-icon"
              aria-pressed={option.id === icon}
              onClick={() => setIcon(option.id)}
            >
              <AssistantModeIconGlyph icon={option.id} />
              {option.label}
            </button>
          ))}
        </div>
      </div>
      <div className="field is-whole">
        <span className="field-label">绑定技能包（可选 0～N 个，支持用自导技能替换官方预设）</span>
        {skills.length === 0 && <p className="entry-note">暂无可选技能包，请先在下方导入技能或恢复官方预设。</p>}
        <div className="ticks">
          {skills.map((skill) => (
            <label key={skill.id} className="check">
              <input
                type="checkbox"
                checked={boundSkillIds.includes(skill.id)}
                onChange={(event) => bind(skill.id, event.target.checked)}
              />
              <span className="cut">{skill.name}</span>
              {skill.builtInPreset && <span className="tag is-plain">官方预设</span>}
            </label>
          ))}
        </div>
      </div>
      <label className="field is-whole">
        <span className="field-label">
          模式角色指引（注入系统上下文）
          {roleDirective.length === MAX_DIRECTIVE_CHARS && (
            <span className="tag is-warning">已满 {MAX_DIRECTIVE_CHARS} 字，更长的提示词只留下开头</span>
          )}
        </span>
        <textarea
          className="input is-area"
          rows={4}
          maxLength={MAX_DIRECTIVE_CHARS}
          placeholder="描述助手在该模式下的工作方式、审视维度与输出规范…"
          value={roleDirective}
          onChange={(event) => setRoleDirective(event.target.value)}
        />
      </label>
      <label className="field is-whole">
        <span className="field-label">开场推荐提示词（每行 1 条，最多 3 条）</span>
        <textarea
          className="input is-area"
          rows={3}
          placeholder="每行输入一条快捷开场词，空会话欢迎页将自动展示"
          value={starters}
          onChange={(event) => setStarters(event.target.value)}
        />
      </label>
      <footer className="form-foot">
        <button type="button" className="button is-quiet is-aside" disabled={isSaving} onClick={onCancel}>
          取消
        </button>
        <button type="submit" className="button is-primary" disabled={!isComplete || isSaving} aria-busy={isSaving}>
          {isSaving ? '保存中…' : '保存配置'}
        </button>
      </footer>
    </form>
  );
}

/**
 * It stands below its use, which works because the component reads it only when rendering, after
 * the module has been evaluated.
 */
const NO_SKILLS: never[] = [];
