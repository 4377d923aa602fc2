import { type ComponentProps, type RefObject, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { holdFocus } from '../kept-focus';
import { useDismissal } from './dismissal';
import { beside, type Placing } from './places';
import { useTabOrder } from './tab-order';

export interface FloatingProps extends ComponentProps<'div'> {
  ref?: RefObject<HTMLDivElement | null>;
  /** The button that has opened it. A press there is left to the button itself. */
  opener?: HTMLElement;
  /** What it belongs to when there is no such button. With that it is inside a dialog, or another floating element. */
  near?: Element;
  place?: Placing;
  /** Gets the focus after Escape, by default the opener. */
  back?: { focus(options: FocusOptions): void } | null;
  onClose: () => void;
}

/**
 * Floats over the page, and keeps its place when something scrolls or changes its size. It closes at a press outside, at
 * Escape, and when the Tab key leaves it.
 */
export function Floating({
  ref,
  opener,
  near = opener ?? document.body,
  place = beside(),
  back = opener,
  onClose,
  className,
  ...props
}: FloatingProps) {
  const own = useRef<HTMLDivElement>(null);
  const floating = ref ?? own;
  useLayoutEffect(() => {
    const element = floating.current!;
    const update = () => {
      const viewport = { width: window.innerWidth, height: window.innerHeight };
      const at = place(near.getBoundingClientRect(), element.getBoundingClientRect(), viewport);
      const vertical = at.bottom === undefined ? `${at.top}px auto auto` : `auto auto ${at.bottom}px`;
      element.style.inset = `${vertical} ${at.left}px`;
      element.style.setProperty('--room', `${at.room}px`);
    };
    update();
    const listening = new AbortController();
    window.addEventListener('resize', update, listening);
    window.addEventListener('scroll', update, { capture: true, signal: listening.signal });
    // Some contents load late, or are laid out only when they come into view.
    const growth = new ResizeObserver(update);
    growth.observe(element);
    return () => {
      listening.abort();
      growth.disconnect();
    };
  });
  const dismiss = (by: 'press' | 'escape') => {
    if (by === 'escape') back?.focus({ preventScroll: true });
    onClose();
  };
  useDismissal(floating, dismiss, opener);
  useTabOrder(floating, onClose, opener);
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the controls inside are what is pressed.
    <div data-floating ref={floating} className={`floating ${className}`} onMouseDown={holdFocus} {...props} />,
    near.closest('dialog, .floating') ?? document.body,
  );
}
