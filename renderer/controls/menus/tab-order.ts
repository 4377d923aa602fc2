import { type RefObject, useEffect, useEffectEvent } from 'react';

const STOPS = ':is(button, input, textarea):enabled:not([tabindex="-1"])';

/**
 * The Tab key goes from the opener of something that floats into it, and from there to what follows the opener. By
 * itself it would find it only at the end of the page. `close` is called when the key leaves both, because it may lie
 * over what comes next.
 */
export function useTabOrder(floating: RefObject<Element | null>, close: () => void, opener?: HTMLElement): void {
  const pressed = useEffectEvent((event: KeyboardEvent) => {
    if (!opener || event.key !== 'Tab' || event.defaultPrevented) return;
    const stops = [opener, ...floating.current!.querySelectorAll<HTMLElement>(STOPS)];
    const at = stops.indexOf(document.activeElement as HTMLElement);
    if (at === (event.shiftKey ? 0 : stops.length - 1)) {
      // The browser then moves the focus on from the opener.
      opener.focus();
      close();
    } else if (at === (event.shiftKey ? 1 : 0)) {
      event.preventDefault();
      stops[1 - at]!.focus();
    }
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => pressed(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);
}
