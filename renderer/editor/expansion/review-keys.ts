import type { InlineExpansion } from './inline-expansion';

/**
 * While a draft is in review, Escape and Ctrl+Enter are meant for it, wherever the focus is: unless somebody types
 * in a field elsewhere, or a dialog or menu is open above it. Returns the function that ends this.
 */
export function followReviewKeys(expansion: Pick<InlineExpansion, 'pane' | 'state' | 'commit' | 'escape'>): () => void {
  const pressed = (event: KeyboardEvent) => {
    const { session, dialog } = expansion.state();
    const editor = expansion.pane().view?.dom;
    if (!session || dialog || !editor || event.isComposing || !isFor(editor, event)) return;
    const isReviewed = session.status === 'ready' || session.status === 'editing';
    // With Shift, the same keys turn focus mode on and off.
    const keeps = event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !event.shiftKey;
    if (keeps && isReviewed) expansion.commit();
    else if (event.key === 'Escape') expansion.escape();
    else return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', pressed, true);
  return () => window.removeEventListener('keydown', pressed, true);
}

function isFor(editor: Element, { key, target: pressedAt }: KeyboardEvent): boolean {
  // The editor of a tab behind another one is not in the page.
  if (!editor.isConnected) return false;
  const target = pressedAt as Element;
  const isAbove = (element: Element) => !element.contains(editor);
  // Escape first closes the drawer, and the names that are offered for a link. All else is done beside these.
  const floating = key === 'Escape' ? '[data-floating], .cm-tooltip-autocomplete' : '[data-floating]:not(.drawer)';
  if ([...document.querySelectorAll(`dialog[open], ${floating}`)].some(isAbove)) return false;
  // Two texts beside each other may both have a draft.
  const bar = target.closest('.review-bar');
  if (bar) return bar.parentElement!.contains(editor);
  const field = target.closest('input, textarea, .cm-content');
  return !field || (editor.contains(field) && field.matches('.cm-content, .qv-inline-preview-editor'));
}
