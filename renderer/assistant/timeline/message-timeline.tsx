import './timeline.css';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { ArrowDown } from '#icon/ArrowDown';
import type { BookRuntimeState } from '#shared/records/assistant';
import { useCopied } from '../../controls/clipboard';
import { PermissionPromptCard } from '../cards/permission-prompt-card';
import { liveReply, useMessageKeys } from './live-reply';
import { Message } from './message';
import { useAnnouncedReplies } from './new-replies';
import { newestPlace } from './newest-place';
import { Welcome } from './welcome';

/** So many messages fill more than any window. */
const RECENT = 8;

interface MessageTimelineProps {
  runtime: BookRuntimeState;
  onSelectStarterPrompt(text: string): void;
  onRespondPermission(promptId: string, optionId: string): void;
}

/** The conversation. It stays at its newest end unless the writer has scrolled up. */
export function MessageTimeline({ runtime, onSelectStarterPrompt, onRespondPermission }: MessageTimelineProps) {
  const { activeThread, busy, permissions } = runtime;
  const { messages } = activeThread;
  const list = useRef<HTMLDivElement>(null);
  const isNearEnd = useRef(true);
  /** The list is on its way to the end, by itself. */
  const isReturning = useRef(false);
  const [offersLatest, setOffersLatest] = useState(false);
  const { copiedId, copy } = useCopied();
  const isEmpty = messages.length === 0 && !busy;
  const keyOf = useMessageKeys(runtime);
  useAnnouncedReplies(runtime);

  function noteScroll(): void {
    if (isReturning.current) return;
    const { scrollHeight, scrollTop, clientHeight } = list.current!;
    const distance = newestPlace(list.current!) - scrollTop;
    isNearEnd.current = Math.abs(distance) < 80;
    setOffersLatest(distance >= 80 && scrollHeight > clientHeight + 60);
  }

  function endScroll(): void {
    isReturning.current = false;
    noteScroll();
  }

  // Whoever asks wants to see the question and what comes of it, wherever the list was.
  useLayoutEffect(() => {
    if (busy) isNearEnd.current = true;
  }, [busy]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only new content moves the view, not a card that unfolds.
  useLayoutEffect(() => {
    if (!list.current) return;
    if (isNearEnd.current) list.current.scrollTop = newestPlace(list.current);
    noteScroll();
  }, [
    busy,
    messages.length,
    runtime.partial,
    runtime.partialThought,
    runtime.liveToolSteps.length,
    runtime.liveFileChanges.length,
    permissions.length,
  ]);

  // The composer grows with the question, and windows change their size.
  useEffect(() => {
    const element = list.current;
    if (!element) return;
    let height = element.clientHeight;
    const observer = new ResizeObserver(() => {
      // The browser may have moved the text a little before this, which counted as reading further up.
      const wasNearEnd = isNearEnd.current || Math.abs(newestPlace(element, height) - element.scrollTop) < 80;
      if (wasNearEnd) element.scrollTop = newestPlace(element);
      height = element.clientHeight;
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [isEmpty]);

  const showLatest = () => {
    isReturning.current = true;
    isNearEnd.current = true;
    setOffersLatest(false);
    list.current!.scrollTo({ top: newestPlace(list.current!), behavior: 'smooth' });
  };

  if (isEmpty) return <Welcome runtime={runtime} onSelectStarterPrompt={onSelectStarterPrompt} />;
  return (
    <div data-for-text className="conversation">
      <div className="timeline" ref={list} onScroll={noteScroll} onScrollEnd={endScroll}>
        {(busy ? [...messages, liveReply(runtime)] : messages).map((message, at) => (
          <Message
            key={keyOf(message)}
            message={message}
            busy={busy}
            activity={message.id ? undefined : runtime.activity}
            isRecent={at >= messages.length - RECENT}
            isCopied={message.id === copiedId}
            onCopy={copy}
          />
        ))}
        {permissions.map((prompt) => (
          <PermissionPromptCard key={prompt.id} prompt={prompt} onRespond={onRespondPermission} />
        ))}
      </div>
      {offersLatest && (
        <button type="button" className="button timeline-latest" onClick={showLatest}>
          <ArrowDown className="icon" />
          回到最新
        </button>
      )}
    </div>
  );
}
