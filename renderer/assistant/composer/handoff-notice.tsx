import { useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { Swap } from '#icon/Swap';
import { X } from '#icon/X';
import { IconButton } from '../../controls/icon-button';
import { useAssistantStore } from '../../state/assistant-store';

const FULL_MS = 3500;

/** Says that another model than the last one will answer, and gets to know what was talked about. */
export function HandoffNotice() {
  /** The key of the notice that the writer has closed. It holds until the next answer has ended. */
  const [dismissed, setDismissed] = useState<string | null>(null);
  const busy = useAssistantStore((state) => state.runtime?.busy ?? false);
  useEffect(() => (busy ? () => setDismissed(null) : undefined), [busy]);
  const { threadId, signature, lastSignature, label, hasTalked, isUnconfigured } = useAssistantStore(
    useShallow(({ runtime }) => ({
      threadId: runtime?.activeThreadId,
      signature: runtime?.currentTargetSignature,
      lastSignature: runtime?.activeThread.lastTargetSignature,
      label: runtime?.currentTargetLabel ?? '',
      hasTalked: runtime?.activeThread.messages.some(({ kind, role }) => kind === 'chat' && role !== 'system'),
      /** No connection is left. */
      isUnconfigured: runtime?.activeTarget.modelId === '',
    })),
  );
  const key = `${threadId}:${signature}`;
  if (!hasTalked || isUnconfigured || !lastSignature || signature === lastSignature || key === dismissed) return null;
  return <Notice key={key} label={label} onClose={() => setDismissed(key)} />;
}

function Notice({ label, onClose }: { label: string; onClose(): void }) {
  const [isShort, setShort] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setShort(true), FULL_MS);
    return () => clearTimeout(timer);
  }, []);
  const text = `已切换至 ${label} · 发送消息将自动交接前序上下文`;
  return (
    <div className="handoff-notice" role="status">
      <Swap className="icon" />
      <span title={text}>{isShort ? `待交接上下文 · ${label}` : text}</span>
      <IconButton icon={X} title="收起交接提示" onClick={onClose} />
    </div>
  );
}
