/*
 * Lists the creation modes and lets the user add, configure, reset and delete them. The modes come
 * from the settings store, and all changes go back through its actions, while this section keeps
 * only what is open, what awaits confirmation and what the last action led to. One `edited` value
 * serves the new form and the rows alike, so at most one editor is open. Since requests take time,
 * closing an editor afterwards compares it with what is open by then.
 */
import { useState } from 'react';
import { CaretDown } from '#icon/CaretDown';
import { CaretUp } from '#icon/CaretUp';
import { Plus } from '#icon/Plus';
import { Trash } from '#icon/Trash';
import type { ModeSpec, SaveModePayload } from '#shared/records/assistant';
import { AssistantModeIconGlyph } from '../../assistant/mode-icons';
import { GroupHead } from '../../controls/group-head';
import { type Outcome, OutcomeNote } from '../../controls/notes';
import { useSettingsStore } from '../../state/settings-store';
import { Unread } from '../unread';
import { ModeEditor } from './mode-editor';

/**
 * Stands in `edited` where a mode id would, so it must differ from the id of every mode.
 */
const NEW = '__new__';

/** The creation modes: what the assistant attends to in each, and which skills it may read. */
export function ModesConfigSection() {
  const modes = useSettingsStore((state) => state.assistantModes);
  // Holds the id of the mode being configured, `NEW` for the form at the top, or null when no
  // editor is open.
  const [edited, setEdited] = useState<string | null>(null);
  // Holds a single id, so asking to delete another mode withdraws the question on the first.
  const [toDelete, setToDelete] = useState<string | null>(null);
  const [feedback, setFeedback] = useState<Outcome | null>(null);

  // Opening or closing an editor through here also withdraws a pending deletion and the old note.
  // Cancelling a form sets `edited` directly and leaves both alone.
  function edit(id: string | null): void {
    setToDelete(null);
    setFeedback(null);
    setEdited(id);
  }

  async function save(payload: SaveModePayload): Promise<void> {
    setFeedback(null);
    // `edited` below is the value from the render whose form was submitted, while `open` is the
    // current one. If "a" is saved and "b" is opened during the wait, "b" stays open; if "a" is
    // still open, it closes.
    const saved = await useSettingsStore.getState().saveAssistantMode(payload);
    // Another mode may have been opened meanwhile.
    if (saved) setEdited((open) => (open === edited ? null : open));
    // After a failed save the editor remains with everything that was typed, and the note tells of
    // the failure.
    const text = saved ? `已保存创作模式「${payload.name}」配置。` : '保存创作模式失败，请检查名称或指引内容。';
    setFeedback({ ok: saved, text });
  }

  /** Runs a change that may make the open editor pointless. */
  async function change({ id }: ModeSpec, request: Promise<boolean>, text: string): Promise<void> {
    // The request is already under way here, because the caller starts it while building the
    // arguments.
    setFeedback(null);
    const changed = await request;
    // The question is withdrawn whether or not the change worked, so another try at deleting
    // begins with a new confirmation.
    setToDelete(null);
    // A failed change leaves the editor open and sets no note of its own.
    if (!changed) return;
    // An open editor was filled before the change and does not refill itself. Left open, it could
    // save the old values over a reset mode or belong to a mode that is gone. The editor of any
    // other mode stays.
    setEdited((open) => (open === id ? null : open));
    setFeedback({ ok: true, text });
  }

  // The new form stands above the list, while the editor of an existing mode opens inside its row.
  // Each row is keyed by mode id, so moving from one row to another mounts a new editor with that
  // mode's values.
  return (
    <section>
      <GroupHead title="创作模式预设" note="为不同创作阶段配置专属角色指引与绑定技能包，切换模式即刻生效。">
        <button
          type="button"
          className={`button is-small ${edited ? '' : 'is-primary'}`}
          aria-pressed={edited === NEW}
          onClick={() => edit(NEW)}
        >
          <Plus className="icon" />
          新建自定义模式
        </button>
      </GroupHead>
      <OutcomeNote of={feedback} />
      {edited === NEW && <ModeEditor title="新建自定义创作模式" onSave={save} onCancel={() => setEdited(null)} />}
      <Unread list="assistantModes" name="创作模式" />
      <ul className="entries">
        {modes.map((mode) => (
          <li key={mode.id} className="entry has-icon">
            <AssistantModeIconGlyph icon={mode.icon} size={14} weight="duotone" />
            <div className="entry-name">
              <b className="cut" title={mode.name}>
                {mode.name}
              </b>
              <span className="tag is-plain">{mode.builtIn ? '内置预设' : '自定义'}</span>
            </div>
            <div className="entry-tools">
              <ChangeButtons
                mode={mode}
                isConfirming={toDelete === mode.id}
                onConfirm={setToDelete}
                onReset={() => {
                  const { resetAssistantMode } = useSettingsStore.getState();
                  // A reset runs at once, without a question, whereas deleting a custom mode takes
                  // two clicks.
                  void change(mode, resetAssistantMode(mode.id), `已将内置模式「${mode.name}」恢复为官方默认配置。`);
                }}
                onDelete={() => {
                  const { deleteAssistantMode } = useSettingsStore.getState();
                  void change(mode, deleteAssistantMode(mode.id), `已删除自定义模式「${mode.name}」。`);
                }}
              />
              <button
                type="button"
                className="tool"
                aria-expanded={edited === mode.id}
                onClick={() => edit(edited === mode.id ? null : mode.id)}
              >
                {edited === mode.id ? '收起' : '配置'}
                {edited === mode.id ? <CaretUp className="icon" /> : <CaretDown className="icon" />}
              </button>
            </div>
            <div className="entry-text">
              {mode.description && <p className="entry-note">{mode.description}</p>}
              <BoundSkills ids={mode.boundSkillIds} />
            </div>
            {edited === mode.id && (
              <ModeEditor title={`配置模式：${mode.name}`} mode={mode} onSave={save} onCancel={() => setEdited(null)} />
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

interface ChangeButtonsProps {
  mode: ModeSpec;
  isConfirming: boolean;
  /**
   * Takes the mode's id to ask for confirmation, and null to withdraw it.
   */
  onConfirm(modeId: string | null): void;
  onReset(): void;
  onDelete(): void;
}

/**
 * Keeps no state itself. The parent knows which row is confirming, which is how one question
 * replaces another.
 */
function ChangeButtons({ mode, isConfirming, onConfirm, onReset, onDelete }: ChangeButtonsProps) {
  // Built-in modes offer a reset and no deletion; custom modes are the reverse.
  if (mode.builtIn) {
    return (
      <button type="button" className="tool" title="将该内置模式恢复为官方默认配置" onClick={onReset}>
        恢复默认
      </button>
    );
  }
  // The confirming button is put in front of the permanent one, so what was the bin becomes the
  // cancel button in the same element. The title and label are dropped then, because the visible
  // text 取消 names it.
  return (
    <>
      {isConfirming && (
        <button type="button" className="tool is-danger" onClick={onDelete}>
          确认删除
        </button>
      )}
      {/* One button, so that it keeps the focus, and a second Enter deletes nothing. */}
      <button
        type="button"
        className="tool"
        title={isConfirming ? undefined : '删除此自定义模式'}
        aria-label={isConfirming ? undefined : `删除 ${mode.name}`}
        onClick={() => onConfirm(isConfirming ? null : mode.id)}
      >
        {isConfirming ? '取消' : <Trash className="icon" />}
      </button>
    </>
  );
}

/**
 * An empty list is a valid choice and gets its own tag, which says that the mode follows the
 * skills that are normally enabled.
 */
function BoundSkills({ ids }: { ids: readonly string[] }) {
  const skills = useSettingsStore((state) => state.skillsOverview?.skills);
  return (
    <div className="entry-tags">
      {ids.length === 0 && <span className="tag is-plain">跟随常规启用技能</span>}
      {ids.map((id) => {
        // An id without a listed skill stays visible as a warning, so the user can see that the
        // mode is bound to something absent.
        const skill = skills?.find((listed) => listed.id === id);
        return skill ? (
          <span key={id} className="tag is-plain" title={id}>
            {skill.name}
          </span>
        ) : (
          <span key={id} className="tag is-warning" title={`未找到技能包 ${id}`}>
            缺失: {id}
          </span>
        );
      })}
    </div>
  );
}
