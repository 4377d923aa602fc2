import { useAssistantDraftStore } from '../../state/assistant-draft-store';
import { useAssistantStore } from '../../state/assistant-store';

export function AssistantComposer() {
  const draft = useAssistantDraftStore((state) => state.draftPrompt);
  const { setDraftPrompt } = useAssistantDraftStore.getState();
  return (
    <section className="composer">
      <textarea
        rows={2}
        placeholder="向创作助手提问…（/ 指令 · @ 引用）"
        aria-label="消息"
        value={draft}
        onChange={(event) => setDraftPrompt(event.target.value)}
      />
      <button
        type="button"
        className="button is-primary"
        onClick={() => {
          void useAssistantStore.getState().send({ text: draft.trim() });
          setDraftPrompt('');
        }}
      >
        发送消息
      </button>
    </section>
  );
}
