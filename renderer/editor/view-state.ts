import type { EditorView } from '@codemirror/view';
import type { ViewState } from '#shared/records/workspace';
import { samePathHere } from '../state/workspace-path';
import { useWorkspaceStore } from '../state/workspace-store';

const STORE_PAUSE_MS = 260;

/**
 * Brings a view back to where its document was left and remembers where it is now, under the path that
 * `relPathNow` gives; without it nothing is remembered. Answers how to end it, which remembers once more.
 */
export function attachViewStateTracking(
  view: EditorView,
  restored: ViewState | undefined,
  relPathNow: (() => string) | null,
): () => void {
  const { getState } = useWorkspaceStore;
  const workspaceRoot = getState().snapshot?.workspaceRoot;
  const { scrollDOM } = view;
  let scrollTop = restored?.scrollTop ?? 0;
  let isVisible = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  // A pane in the background has no height, and some layouts take it out of the page, which scrolls it to its top.
  const sizes = new ResizeObserver(() => {
    const wasVisible = isVisible;
    isVisible = scrollDOM.clientHeight > 0;
    if (isVisible && !wasVisible && scrollTop > 0) scrollDOM.scrollTop = scrollTop;
  });
  sizes.observe(scrollDOM);

  function remember(): void {
    clearTimeout(timer);
    if (!relPathNow || !samePathHere(workspaceRoot, getState().snapshot?.workspaceRoot)) return;
    const { anchor, head } = view.state.selection.main;
    getState().setViewState(relPathNow(), { anchor, head, scrollTop: Math.max(0, Math.round(scrollTop)) });
  }

  function moved(): void {
    if (scrollDOM.clientHeight > 0) scrollTop = scrollDOM.scrollTop;
    clearTimeout(timer);
    timer = setTimeout(remember, STORE_PAUSE_MS);
  }

  const events = ['scroll', 'keyup', 'mouseup'];
  for (const event of events) scrollDOM.addEventListener(event, moved, { passive: true });
  return () => {
    sizes.disconnect();
    for (const event of events) scrollDOM.removeEventListener(event, moved);
    remember();
  };
}
