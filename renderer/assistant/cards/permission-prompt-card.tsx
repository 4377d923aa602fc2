import type { PermissionPrompt } from '#shared/records/assistant';

interface PermissionPromptCardProps {
  prompt: PermissionPrompt;
  onRespond(promptId: string, optionId: string): void;
}

/** An agent asks whether it may use a tool. */
export function PermissionPromptCard({ prompt, onRespond }: PermissionPromptCardProps) {
  return (
    <section role="alertdialog" aria-label="Agent 权限确认">
      <b>工具权限请求：{prompt.title}</b>
      <button type="button" className="button" onClick={() => onRespond(prompt.id, '')}>
        拒绝
      </button>
    </section>
  );
}
