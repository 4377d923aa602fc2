/*
 * Draws the start page of an empty conversation: the active mode, a few prompts to begin with, and
 * whether the manuscript may be edited. Clicking a prompt passes its text to the caller unchanged.
 */
import type { BookRuntimeState } from '#shared/records/assistant';
import { AssistantModeIconGlyph } from '../mode-icons';

/**
 * Used when the mode brings no prompts of its own. Each text is also the React key of its entry,
 * so no two may be equal.
 */
const STARTER_PROMPTS = [
  '梳理本书当前大纲与人物关系，检查是否有设定矛盾',
  '帮我新建/完善主角的人物设定卡与出场前伏笔',
  '基于当前创作进度，推演下一卷的三条剧情冲突线',
];

interface WelcomeProps {
  runtime: BookRuntimeState;
  onSelectStarterPrompt(text: string): void;
}

/** Shown in place of a conversation that has not begun. */
export function Welcome({ runtime, onSelectStarterPrompt }: WelcomeProps) {
  const { modes = [], activeModeId, bookTitle, manuscriptEditPermission } = runtime;
  // An unknown id falls back on the first mode. With no modes at all this is undefined, and name
  // and description are left out.
  const mode = modes.find(({ id }) => id === activeModeId) ?? modes[0];
  // A mode with 5 prompts shows its first 3; one with an empty list gets the fixed ones.
  const starters = mode?.starterPrompts.length ? mode.starterPrompts.slice(0, 3) : STARTER_PROMPTS;
  return (
    <section className="welcome">
      <i className="welcome-badge">
        <AssistantModeIconGlyph icon={mode?.icon} size={20} weight="duotone" />
      </i>
      <h3>《{bookTitle}》创作助手</h3>
      {mode && (
        <>
          <p>
            <span className="tag">{mode.name}</span>
          </p>
          {mode.description && <p>{mode.description}</p>}
        </>
      )}
      <ul className="starters">
        {starters.map((prompt) => (
          <li key={prompt}>
            <button type="button" className="starter" onClick={() => onSelectStarterPrompt(prompt)}>
              {prompt}
            </button>
          </li>
        ))}
      </ul>
      <p className="welcome-note">
        {manuscriptEditPermission.enabled ? (
          <strong>当前已授权经受控工具编辑正文（改前自动备份时光机快照）。</strong>
        ) : (
          '默认不直接修改正文。'
        )}
        <span>
          输入 <code>/</code> 调用快捷指令，
        </span>
        <span>
          输入 <code>@</code> 引用本书文档。
        </span>
      </p>
    </section>
  );
}
