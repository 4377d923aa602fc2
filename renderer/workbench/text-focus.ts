import { type MouseEvent, useEffect } from 'react';
import { areTextsInView, useWorkspaceStore } from '../state/workspace-store';

/** For the frame around a text: a press on a button there leaves the caret where it is, and the writer can go on. */
export function keepCaret(event: MouseEvent): void {
  const isWriting = document.activeElement?.matches('.cm-content');
  // A button that opens a menu needs the focus for its keys.
  if (isWriting && (event.target as Element).closest('button:not([aria-haspopup])')) event.preventDefault();
}

/** Takes the writer of the main window into the text that comes into view. */
export function useTextFocus(): void {
  const isInView = useWorkspaceStore((state) => areTextsInView(state) && !state.restoringSession);
  const activeRelPath = useWorkspaceStore((state) => state.activeRelPath);
  const { focusActiveDocument } = useWorkspaceStore.getState();
  useEffect(() => {
    if (isInView && activeRelPath && isFocusFree()) focusActiveDocument();
  }, [isInView, activeRelPath, focusActiveDocument]);
  useEffect(() => {
    window.addEventListener('focusin', leaveFocus);
    return () => window.removeEventListener('focusin', leaveFocus);
  }, []);
  useFocusReturn(focusActiveDocument);
}

/** While the text was still on its way, the writer has turned to something else. */
function leaveFocus(): void {
  const { pendingEditorJump: jump, clearPendingEditorJump } = useWorkspaceStore.getState();
  if (jump && !jump.snippet && !jump.line) clearPendingEditorJump();
}

/** When what has the focus goes away, or a press leads away from it to nothing that takes it, the text does. */
export function useFocusReturn(focusText: () => void): void {
  useEffect(() => {
    // A dialog or a menu that closes gives the focus back in the next frame.
    const returnUnless = (isInUse: () => boolean) =>
      requestAnimationFrame(() => requestAnimationFrame(() => isFocusFree() && !isInUse() && focusText()));
    const left = ({ target, relatedTarget }: FocusEvent) => {
      if (!relatedTarget && target instanceof Element) returnUnless(() => !isGone(target));
    };
    const pressed = ({ target }: Event) => {
      // On the board the keys are for what was pressed, and a button that is at work has the focus again afterwards.
      const isInUse = target instanceof Element && target.closest('.board-drawer, button');
      if (!isInUse) returnUnless(isReading);
    };
    window.addEventListener('focusout', left);
    window.addEventListener('mouseup', pressed);
    return () => {
      window.removeEventListener('focusout', left);
      window.removeEventListener('mouseup', pressed);
    };
  }, [focusText]);
}

/** Words beside the text that were selected are to be copied. */
const isReading = () => getSelection()?.isCollapsed === false;

const isGone = (element: Element) => !element.checkVisibility() || element.closest('[inert]') !== null;

const isFocusFree = () => document.activeElement === document.body && !document.querySelector('dialog:modal');
