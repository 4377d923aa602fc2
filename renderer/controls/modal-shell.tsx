import { type ReactNode, useEffect, useId, useRef } from 'react';
import { X } from '#icon/X';

interface ModalShellProps {
  open: boolean;
  /** Called whenever the person wants out; the dialog stays until `open` is false. */
  onClose: () => void;
  title: string;
  subtitle?: string;
  icon?: ReactNode;
  headerExtra?: ReactNode;
  footer?: ReactNode;
  size?: 'sm' | 'md' | 'lg';
  className?: string;
  bodyClassName?: string;
  children?: ReactNode;
}

/**
 * The frame of every modal dialog. The element marked `data-autofocus` gets the first focus;
 * when the dialog goes, the focus returns to where it was.
 */
export function ModalShell(props: ModalShellProps) {
  return props.open ? <OpenDialog {...props} /> : null;
}

const SIZES = { sm: 'is-small', md: '', lg: 'is-large' };
const FIRST_CONTROL = ['input', 'select', 'textarea', 'button'].map((name) => `${name}:enabled`).join(',');

function OpenDialog({ size = 'md', className = '', bodyClassName = '', ...props }: ModalShellProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  const titleId = useId();
  const onClose = useRef(props.onClose);
  onClose.current = props.onClose;

  useEffect(() => {
    const element = dialog.current!;
    const opener = document.activeElement;
    let closedByShell = false;
    const closed = () => {
      if (closedByShell) return;
      onClose.current();
      // Browsers close at a second Escape, also a dialog whose host has refused the first.
      requestAnimationFrame(() => {
        if (!closedByShell && !element.open) element.showModal();
      });
    };
    element.addEventListener('close', closed);
    element.showModal();
    const frame = requestAnimationFrame(() => {
      const first = element.querySelector('[data-autofocus]') ?? element.querySelector(FIRST_CONTROL);
      (first as HTMLElement | null)?.focus();
    });
    return () => {
      cancelAnimationFrame(frame);
      closedByShell = true;
      element.close();
      element.removeEventListener('close', closed);
      requestAnimationFrame(() => {
        if (opener instanceof HTMLElement && opener.isConnected) opener.focus();
      });
    };
  }, []);

  return (
    // The press, not the click: a drag that starts inside and ends outside keeps the dialog.
    <dialog
      ref={dialog}
      className={`dialog ${SIZES[size]} ${className}`}
      aria-labelledby={titleId}
      onCancel={(event) => {
        event.preventDefault();
        props.onClose();
      }}
      onMouseDown={(event) => {
        if (event.target === dialog.current) props.onClose();
      }}
    >
      <div className="dialog-surface">
        <header className="dialog-head">
          <div className="dialog-title">
            {props.icon}
            <h2 id={titleId}>{props.title}</h2>
            {props.subtitle && <p>{props.subtitle}</p>}
          </div>
          {props.headerExtra}
          <button type="button" className="tool" aria-label={`关闭${props.title}`} onClick={props.onClose}>
            <X className="icon" />
          </button>
        </header>
        <div className={`dialog-body ${bodyClassName}`}>{props.children}</div>
        {props.footer && <footer className="dialog-foot">{props.footer}</footer>}
      </div>
    </dialog>
  );
}
