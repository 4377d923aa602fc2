import { type RefObject, useEffect, useEffectEvent } from 'react';
import { useDismissal } from './dismissal';

type Opener = () => HTMLElement | null | undefined;

/**
 * For a panel that floats over the page, beside the button that has opened it. It closes at a press outside, at Escape,
 * after which the button has the focus, and when the Tab key leaves it.
 */
export function useOpenedPanel(
  isOpen: boolean,
  opener: Opener,
  panel: RefObject<HTMLElement | null>,
  close: () => void,
): void {
  useDismissal(
    isOpen,
    () => [opener(), panel.current, ...selectMenus()],
    (by) => {
      close();
      if (by === 'escape') requestAnimationFrame(() => opener()?.focus());
    },
  );
  useTabOrder(isOpen, opener, panel, close);
}

/** The menu of a select in a panel floats outside of it. */
export const selectMenus = () => document.querySelectorAll('.select-menu');

const STOPS = ':is(button, input, textarea):enabled:not([tabindex="-1"])';

/**
 * The Tab key goes from the opener of a floating panel into the panel, and from there to what follows the opener. By
 * itself it would find the panel only at the end of the page. `close` is called when it leaves both, because the panel
 * may lie over what comes next.
 */
export function useTabOrder(
  isOpen: boolean,
  opener: Opener,
  panel: RefObject<HTMLElement | null>,
  close: () => void,
): void {
  const pressed = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Tab') return;
    const stops = panel.current?.querySelectorAll<HTMLElement>(STOPS) ?? [];
    const [first, last] = [stops[0], stops[stops.length - 1]];
    const { activeElement } = document;
    const next = event.shiftKey ? activeElement === first && opener() : activeElement === opener() && first;
    if (next) {
      event.preventDefault();
      next.focus();
    } else if (activeElement === (event.shiftKey ? opener() : last)) {
      // The browser then moves the focus on from the opener.
      opener()?.focus();
      close();
    }
  });
  useEffect(() => {
    if (!isOpen) return;
    const listener = (event: KeyboardEvent) => pressed(event);
    window.addEventListener('keydown', listener, true);
    return () => window.removeEventListener('keydown', listener, true);
  }, [isOpen]);
}
