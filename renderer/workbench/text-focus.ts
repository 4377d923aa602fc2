import { type MouseEvent, useEffect } from 'react';
import { useWorkspaceStore } from '../state/workspace-store';

/** For the frame around the text: a press on a button there leaves the caret where it is, and the writer can go on. */
export function keepCaret(event: MouseEvent): void {
  const isWriting = document.activeElement?.matches('.cm-content');
  // A button that opens a menu needs the focus for its keys.
  if (isWriting && (event.target as Element).closest('button:not([aria-haspopup])')) event.preventDefault();
}

/** Takes the writer into the text of a book that comes into view, and back there when what had the focus goes away. */
export function useTextFocus(): void {
  const isWorkbench = useWorkspaceStore((state) => state.viewMode === 'workbench' && !state.restoringSession);
  const activeRelPath = useWorkspaceStore((state) => state.activeRelPath);
  useEffect(() => {
    if (isWorkbench && activeRelPath) focusTextIfNothingIs();
  }, [isWorkbench, activeRelPath]);

  useEffect(() => {
    const left = ({ target, relatedTarget }: FocusEvent) => {
      if (relatedTarget || !(target instanceof Element)) return;
      // A dialog or a menu that closes gives the focus back in the next frame.
      requestAnimationFrame(() => requestAnimationFrame(() => isGone(target) && focusTextIfNothingIs()));
    };
    window.addEventListener('focusout', left);
    return () => window.removeEventListener('focusout', left);
  }, []);
}

const isGone = (element: Element) => !element.checkVisibility() || element.closest('[inert]') !== null;

function focusTextIfNothingIs(): void {
  const isFree = document.activeElement === document.body && !document.querySelector('dialog:modal');
  if (isFree) useWorkspaceStore.getState().focusActiveDocument();
}
