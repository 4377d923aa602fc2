import { type MouseEvent, type SyntheticEvent, useEffect, useRef } from 'react';

/**
 * For a `dialog` element without an inner margin: shows it above the inert page while its component is there.
 * The element marked `data-autofocus` gets the first focus, and a control that is disabled meanwhile gets it
 * when it can have it again. Afterwards the focus returns to where it was, unless something else has taken it by
 * then. `onClose` hears whenever the person wants out.
 */
export function useModalDialog(onClose: () => void) {
  const dialog = useRef<HTMLDialogElement>(null);
  const wantsOut = useRef(onClose);
  wantsOut.current = onClose;

  useEffect(() => {
    const element = dialog.current!;
    const opener = document.activeElement;
    let isLeaving = false;
    const closed = () => {
      if (isLeaving) return;
      wantsOut.current();
      // Browsers close at a second Escape, also a dialog whose host has refused the first.
      requestAnimationFrame(() => {
        if (!isLeaving && !element.open) element.showModal();
      });
    };
    element.addEventListener('close', closed);
    element.showModal();
    const letFocusGo = holdFocus(element);
    return () => {
      letFocusGo();
      isLeaving = true;
      element.close();
      element.removeEventListener('close', closed);
      requestAnimationFrame(() => {
        const isFree = document.activeElement === null || document.activeElement === document.body;
        if (isFree && opener instanceof HTMLElement && opener.isConnected) opener.focus();
      });
    };
  }, []);

  return {
    ref: dialog,
    onCancel: (event: SyntheticEvent) => {
      event.preventDefault();
      onClose();
    },
    // The press, not the click: a drag that starts inside and ends outside keeps the dialog.
    onMouseDown: (event: MouseEvent) => {
      if (event.target === dialog.current) onClose();
    },
  };
}

const FIRST_CONTROL = ['input', 'select', 'textarea', 'button'].map((name) => `${name}:enabled`).join(',');

/** Gives the focus to the first control, and whenever its control is disabled for a while, back to that one. */
function holdFocus(dialog: HTMLElement): () => void {
  let waiting: HTMLElement | null = null;
  const focus = (control: HTMLElement | null) => {
    if (control?.matches(':disabled')) waiting = control;
    else control?.focus();
  };
  dialog.addEventListener('focusin', () => {
    waiting = null;
  });
  const enabling = new MutationObserver(() => focus(waiting ?? dialog.querySelector(':focus')));
  enabling.observe(dialog, { subtree: true, attributeFilter: ['disabled'] });
  const frame = requestAnimationFrame(() =>
    focus(dialog.querySelector('[data-autofocus]') ?? dialog.querySelector(FIRST_CONTROL)),
  );
  return () => {
    cancelAnimationFrame(frame);
    enabling.disconnect();
  };
}
