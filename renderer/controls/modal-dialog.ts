import { type MouseEvent, type SyntheticEvent, useLayoutEffect, useRef } from 'react';
import { focusWhenEnabled } from './kept-focus';

const FIRST_CONTROL = ['input', 'select', 'textarea', 'button'].map((name) => `${name}:enabled`).join(',');

/**
 * For a `dialog` element without an inner margin: shows it above the inert page while its component is there.
 * The element marked `data-autofocus` gets the first focus, as soon as it can have it. Afterwards the focus returns
 * to where it was, unless something else has taken it by then. `onClose` hears whenever the person wants out.
 */
export function useModalDialog(onClose: () => void) {
  const dialog = useRef<HTMLDialogElement>(null);
  const wantsOut = useRef(onClose);
  wantsOut.current = onClose;

  // While it is still in the page: closed later, it would lose the focus to whatever takes it when nothing has it.
  useLayoutEffect(() => {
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
    const frame = requestAnimationFrame(() =>
      focusWhenEnabled(element.querySelector('[data-autofocus]') ?? element.querySelector(FIRST_CONTROL)),
    );
    return () => {
      cancelAnimationFrame(frame);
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
