import { EditorView } from '@codemirror/view';
import type { ViewState } from '#shared/records/workspace';
import { onLeaving } from '../state/held-back-edits';
import { samePathHere } from '../state/workspace-path';
import { useWorkspaceStore } from '../state/workspace-store';

const STORE_PAUSE_MS = 260;

type Place = Pick<ViewState, 'scrollTop' | 'firstInSight'>;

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
  let place: Place = { scrollTop: restored?.scrollTop ?? 0, firstInSight: restored?.firstInSight };
  let isReturning = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function returnToPlace(): void {
    forgetPageSelection(view);
    if (place.scrollTop === 0) return;
    isReturning = true;
    goTo(view, place, () => {
      isReturning = false;
    });
  }

  function remember(): void {
    clearTimeout(timer);
    timer = undefined;
    if (!relPathNow || !samePathHere(workspaceRoot, getState().snapshot?.workspaceRoot)) return;
    const { anchor, head } = view.state.selection.main;
    getState().setViewState(relPathNow(), { anchor, head, ...place });
  }

  function moved(): void {
    if (!isReturning && scrollDOM.clientHeight > 0) place = placeOf(view);
    clearTimeout(timer);
    timer = setTimeout(remember, STORE_PAUSE_MS);
  }

  const events = ['scroll', 'keyup', 'mouseup'];
  for (const event of events) scrollDOM.addEventListener(event, moved, { passive: true });
  // The layout takes a tab in the background out of the page, which scrolls it to its top.
  view.dom.append(Object.assign(document.createElement('page-arrival'), { hidden: true, onArrival: returnToPlace }));
  // When this view ends with its workspace, the session has been kept already.
  const stopLeaving = onLeaving(async () => {
    if (timer !== undefined) remember();
  });
  return () => {
    for (const event of events) scrollDOM.removeEventListener(event, moved);
    stopLeaving();
    remember();
  };
}

/** Tells at once when it comes into the page; an observer misses who leaves and comes back between two frames. */
class PageArrival extends HTMLElement {
  onArrival?: () => void;

  connectedCallback(): void {
    this.onArrival?.();
  }
}
if (!customElements.get('page-arrival')) customElements.define('page-arrival', PageArrival);

/** What the editor's own bookmark of a scroll position holds; its types keep it to themselves. */
interface Bookmark {
  range: { head: number };
  yMargin: number;
  isSnapshot: boolean;
}

/**
 * The page forgets what is selected in a text that it doesn't hold. The editor would take its caret to be
 * where it left it, and what is typed next would come into the first line.
 */
function forgetPageSelection(view: EditorView): void {
  (view as unknown as { observer: { clearSelectionRange(): void } }).observer.clearSelectionRange();
}

function placeOf(view: EditorView): Place {
  const { range, yMargin } = view.scrollSnapshot().value as Bookmark;
  const scrollTop = Math.max(0, Math.round(view.scrollDOM.scrollTop));
  return { scrollTop, firstInSight: { from: range.head, top: Math.round(yMargin) } };
}

/** The height of paragraphs that are not in sight is a guess, so their pixels alone would lead to another text. */
function goTo(view: EditorView, { scrollTop, firstInSight }: Place, arrived: () => void): void {
  if (firstInSight) {
    const from = Math.min(firstInSight.from, view.state.doc.length);
    const bookmark = EditorView.scrollIntoView(from, { y: 'start', yMargin: firstInSight.top, xMargin: 0 });
    (bookmark.value as Bookmark).isSnapshot = true;
    view.dispatch({ effects: bookmark });
  }
  view.requestMeasure({
    read: arrived,
    write() {
      if (!firstInSight) view.scrollDOM.scrollTop = scrollTop;
    },
  });
}
