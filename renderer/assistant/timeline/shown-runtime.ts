import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import type { BookRuntimeState } from '#shared/records/assistant';
import { useAssistantStore } from '../../state/assistant-store';

/** After so many milliseconds the reader would see the text stand still. */
const LONGEST_WAIT = 200;

/**
 * The state of the assistant, to be drawn. While an answer is being written, its newest text waits until the page has
 * nothing else to do, so that it never comes between a key and the letter on the screen.
 */
export function useShownRuntime(): BookRuntimeState | null {
  const [shown, show] = useState(() => useAssistantStore.getState().runtime);
  useEffect(() => {
    let idle = 0;
    const showNewest = () => {
      cancelIdleCallback(idle);
      idle = 0;
      show(useAssistantStore.getState().runtime);
    };
    const stop = useAssistantStore.subscribe(({ runtime }, before) => {
      if (runtime === before.runtime) return;
      const isSameTurn = runtime?.busy && before.runtime?.busy && runtime.requestId === before.runtime.requestId;
      if (!isSameTurn) showNewest();
      else idle ||= requestIdleCallback(() => flushSync(showNewest), { timeout: LONGEST_WAIT });
    });
    showNewest();
    return () => {
      stop();
      cancelIdleCallback(idle);
    };
  }, []);
  return shown;
}
