import './cards.css';
import { Warning } from '#icon/Warning';
import type { PermissionOption, PermissionPrompt } from '#shared/records/assistant';
import { PathToken } from '../../controls/path-token';

interface PermissionPromptCardProps {
  prompt: PermissionPrompt;
  onRespond(promptId: string, optionId: string): void;
}

/** An agent asks whether it may use a tool. The card goes when the answer has arrived. */
export function PermissionPromptCard({ prompt, onRespond }: PermissionPromptCardProps) {
  const { id, title, targetPath, inputPreview, input, options } = prompt;
  const allow = ofKind(options, 'allow') ?? options[0];
  const reject = ofKind(options, 'reject');
  // An agent that asks a question gives each answer as an option.
  const answers = options.filter(({ kind }) => kind === 'allow_once');
  return (
    <section className="permission" role="alertdialog" aria-label="Agent 权限确认">
      <b>
        <Warning className="icon" />
        工具权限请求：{title}
      </b>
      {targetPath && (
        <p>
          目标路径：<PathToken>{targetPath}</PathToken>
        </p>
      )}
      {inputPreview && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled with the keyboard.
        <pre tabIndex={0}>{input ?? inputPreview}</pre>
      )}
      {input && <p>内容较长，请先滚动看到末尾，再决定是否允许。</p>}
      {allow?.kind === 'allow_always' && <p>该工具只接受长期许可：允许后，它不会再为同类操作询问。</p>}
      <div>
        {answers.length > 1
          ? answers.map(({ optionId, name }) => (
              <button type="button" key={optionId} className="button" onClick={() => onRespond(id, optionId)}>
                {name}
              </button>
            ))
          : allow && (
              <button type="button" className="button is-primary" onClick={() => onRespond(id, allow.optionId)}>
                允许一次
              </button>
            )}
        <button type="button" className="button" onClick={() => onRespond(id, reject?.optionId ?? '')}>
          拒绝
        </button>
      </div>
    </section>
  );
}

/** The option that answers this one question, else any that answers it the same way. */
const ofKind = (options: readonly PermissionOption[], kind: string) =>
  options.find((option) => option.kind === `${kind}_once`) ?? options.find((option) => option.kind.startsWith(kind));
