/*
 * Shows the form for adding or changing a command-line tool. While the writer types, everything is
 * held as a draft of plain text, which draftOf makes from the stored tool once. On every render
 * configOf parses that draft back into a config, and this same config decides whether saving is
 * possible and is what onSave receives. The form closes through onCancel, both when the writer
 * gives up and after a successful save.
 */
import { type FormEvent, type ReactNode, useState } from 'react';
import type { CliProtocol, CustomCliConfig } from '#shared/records/settings';
import { BusyButton } from '../../controls/busy-button';
import { FlatSelect } from '../../controls/fields/flat-select';
import { formatArgTokens, parseEnvLines, splitArgTokens, typedPath } from '../arg-tokens';
import { showForm } from '../show-form';

const CLI_PROTOCOL_OPTIONS: { value: CliProtocol; label: string }[] = [
  { value: 'acp-stdio', label: '标准交互模式（推荐）' },
  { value: 'headless-cli', label: '单次命令行模板' },
];

interface CustomCliEditorProps {
  /** The tool to edit; without one a new one is made. */
  initial?: CustomCliConfig;
  /** Resolves to false when the tool was refused. */
  onSave(config: CustomCliConfig): Promise<boolean>;
  /**
   * Also called after a successful save, so the owner should take it as closing the form, not as
   * undoing anything.
   */
  onCancel(): void;
}

/** Describes a command-line tool of the writer's own. */
export function CustomCliEditor({ initial, onSave, onCancel }: CustomCliEditorProps) {
  // The function runs on the first render only. A different initial passed later does not replace
  // the draft unless the form is mounted anew.
  const [draft, setDraft] = useState(() => draftOf(initial));
  const [isSaving, setSaving] = useState(false);
  const config = configOf(draft);
  // Judges the parsed values rather than the typed ones, so a name made of spaces counts as
  // missing. Arguments, models and the remaining fields may stay empty.
  const isComplete = Boolean(config.id && config.name && config.command);

  async function save(event: FormEvent): Promise<void> {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    // Keeps a second submit from saving again while the first is under way.
    if (!isComplete || isSaving) return;
    setSaving(true);
    const saved = await onSave(config);
    setSaving(false);
    // A refused tool leaves the form open with the draft untouched, ready to be corrected.
    if (saved) onCancel();
  }

  // The field name picks both the value shown and the one replaced, so the two cannot drift apart.
  // The id is disabled for an existing tool, which keeps it from being retyped into another one.
  const input = (field: keyof Draft, label: string, placeholder: string, disabled = false) => (
    <Field label={label}>
      <input
        className="input"
        placeholder={placeholder}
        disabled={disabled}
        value={draft[field]}
        onChange={(event) => setDraft({ ...draft, [field]: event.target.value })}
      />
    </Field>
  );

  return (
    <form ref={showForm} className="form is-above" onSubmit={(event) => void save(event)}>
      <header className="form-head">
        <h4>{initial ? `编辑自定义工具：${initial.name}` : '添加自定义 AI 工具'}</h4>
        <p>
          支持交互式工具或单次命令行模板，参数可使用 <code>{'{{prompt}}'}</code> 与 <code>{'{{model}}'}</code> 占位符。
        </p>
      </header>
      {input('id', '标识 ID', '小写字母/数字/-/_，如 codebuddy', initial !== undefined)}
      {input('name', '显示名称', '例如：CodeBuddy')}
      {input('command', '可执行命令或路径', '例如：codebuddy 或 /usr/local/bin/kiro')}
      <div className="field">
        <span className="field-label">连接方式</span>
        <FlatSelect
          ariaLabel="连接方式"
          options={CLI_PROTOCOL_OPTIONS}
          value={draft.protocol}
          onChange={(protocol) => setDraft({ ...draft, protocol: protocol as CliProtocol })}
        />
      </div>
      {input(
        'args',
        '对话参数（空格分隔）',
        draft.protocol === 'acp-stdio' ? '例如：--acp' : '例如：-p {{prompt}} --model {{model}}',
      )}
      {input('expansionArgs', '扩写参数（选填）', '留空则沿用上方参数')}
      {input('models', '可用模型列表（逗号分隔）', '例如：deepseek-v3, claude-sonnet-4')}
      {input('defaultModel', '默认模型（选填）', '留空则使用工具默认模型')}
      <Field label="环境变量（选填，每行 KEY=VALUE）">
        <textarea
          className="input is-area"
          rows={2}
          placeholder="例如：CLI_PROFILE=novel"
          value={draft.env}
          onChange={(event) => setDraft({ ...draft, env: event.target.value })}
        />
      </Field>
      {input('description', '备注（选填）', '简短描述该工具用途')}
      <footer className="form-foot">
        <button type="button" className="button is-quiet is-aside" onClick={onCancel}>
          取消
        </button>
        <BusyButton type="submit" className="button is-primary" disabled={!isComplete} busy={isSaving}>
          保存工具
        </BusyButton>
      </footer>
    </form>
  );
}

/**
 * The label encloses its control, which names it without an id. The connection select stands
 * outside of it and carries an ariaLabel instead.
 */
const Field = ({ label, children }: { label: string; children: ReactNode }) => (
  <label className="field">
    <span className="field-label">{label}</span>
    {children}
  </label>
);

/**
 * Follows from draftOf, so a field added there is part of the type at once; configOf must still be
 * told to write it back.
 */
type Draft = ReturnType<typeof draftOf>;

/**
 * Missing values become empty strings, which keeps the inputs controlled from the first render.
 * Variables turn into one line each: { A: '1', B: '2' } gives 'A=1' and 'B=2' on separate lines.
 */
const draftOf = (config?: CustomCliConfig) => ({
  id: config?.id ?? '',
  name: config?.name ?? '',
  command: config?.command ?? '',
  protocol: config?.protocol ?? ('acp-stdio' as CliProtocol),
  args: formatArgTokens(config?.args),
  expansionArgs: formatArgTokens(config?.expansionArgs),
  models: (config?.customModels ?? []).join(', '),
  defaultModel: config?.defaultModel ?? '',
  env: Object.entries(config?.envVars ?? {})
    .map(([name, value]) => `${name}=${value}`)
    .join('\n'),
  description: config?.description ?? '',
});

/**
 * Spreading an empty string or undefined adds no key, so a cleared optional field is absent from
 * the config and not stored as empty. args and customModels are there even when nothing was typed.
 */
function configOf(draft: Draft): CustomCliConfig {
  // Accepts ASCII and full-width commas as well as line breaks. 'a, b，a,' becomes 'a', 'b', 'a'
  // and an empty string; the Set and the filter below reduce that to 'a' and 'b', in the order
  // typed.
  const models = draft.models.split(/[,，\r\n]/).map((model) => model.trim());
  const envVars = parseEnvLines(draft.env);
  const [defaultModel, description] = [draft.defaultModel.trim(), draft.description.trim()];
  return {
    id: draft.id.trim().toLowerCase(),
    name: draft.name.trim(),
    command: typedPath(draft.command),
    protocol: draft.protocol,
    args: splitArgTokens(draft.args),
    customModels: [...new Set(models)].filter(Boolean),
    ...(draft.expansionArgs.trim() && { expansionArgs: splitArgTokens(draft.expansionArgs) }),
    ...(envVars && { envVars }),
    ...(defaultModel && { defaultModel }),
    ...(description && { description }),
  };
}
