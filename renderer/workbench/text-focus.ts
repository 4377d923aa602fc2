import { type MouseEvent, useEffect } from 'react';
import { useWorkspaceStore } from '../state/workspace-store';

/** For the frame around a text: a press on a button there leaves the caret where it is, and the writer can go on. */
export function keepCaret(event: MouseEvent): void {
  const isWriting = document.activeElement?.matches('.cm-content');
  // A button that opens a menu needs the focus for its keys.
  if (isWriting && (event.target as Element).closest('button:not([aria-haspopup])')) event.preventDefault();
}

/** Takes the writer of the main window into the text that comes into view. */
export function useTextFocus(): void {
  const isWorkbench = useWorkspaceStore((state) => state.viewMode === 'workbench' && !state.restoringSession);
  const activeRelPath = useWorkspaceStore((state) => state.activeRelPath);
  const { focusActiveDocument } = useWorkspaceStore.getState();
  useEffect(() => {
    if (isWorkbench && activeRelPath && isFocusFree()) focusActiveDocument();
  }, [isWorkbench, activeRelPath, focusActiveDocument]);
  useFocusReturn(focusActiveDocument);
}

/** When what has the focus goes away, and nothing else takes it, the text does. */
export function useFocusReturn(focusText: () => void): void {
  useEffect(() => {
    const left = ({ target, relatedTarget }: FocusEvent) => {
      if (relatedTarget || !(target instanceof Element)) return;
      // A dialog or a menu that closes gives the focus back in the next frame.
      requestAnimationFrame(() => requestAnimationFrame(() => isGone(target) && isFocusFree() && focusText()));
    };
    window.addEventListener('focusout', left);
    return () => window.removeEventListener('focusout', left);
  }, [focusText]);
}

const isGone = (element: Element) => !element.checkVisibility() || element.closest('[inert]') !== null;

const isFocusFree = () => document.activeElement === document.body && !document.querySelector('dialog:modal');
