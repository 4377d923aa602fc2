import { ArrowUp } from '#icon/ArrowUp';
import { Stop } from '#icon/Stop';
import { ChannelTargetControls } from '../../channels/channel-target-controls';
import { useAssistantDraftStore } from '../../state/assistant-draft-store';
import { useAssistantStore } from '../../state/assistant-store';

/** Chooses who answers; sends the message, or stops the answer. */
export function ComposerTargetControlsBar({ onSubmit }: { onSubmit(): void }) {
  const busy = useAssistantStore((state) => state.runtime?.busy ?? false);
  const canSubmit = useAssistantDraftStore((state) => state.draftPrompt.trim() !== '');
  return (
    <div className="composer-bar quiet-selects">
      <ChannelTargetControls slot="assistant" compact disabled={busy} />
      {/* Two buttons with a key each: the one that was pressed goes away, and the focus returns to the message. */}
      {busy ? (
        <button
          key="stop"
          type="button"
          className="send is-stop"
          title="停止生成"
          aria-label="停止生成"
          onClick={useAssistantStore.getState().stop}
        >
          <Stop className="icon" weight="fill" />
        </button>
      ) : (
        <button
          key="send"
          type="button"
          className="send"
          title="发送消息 (Enter)"
          aria-label="发送消息"
          disabled={!canSubmit}
          onClick={onSubmit}
        >
          <ArrowUp className="icon" weight="bold" />
        </button>
      )}
    </div>
  );
}
