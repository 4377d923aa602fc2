import { useEffect, useEffectEvent } from 'react';

/**
 * While something floats over the page, a press outside of the `inside` elements closes it, and so does
 * Escape pressed anywhere, which then nobody else gets.
 */
export function useDismissal(
  isOpen: boolean,
  inside: () => (Element | null | undefined)[],
  close: (by: 'press' | 'escape') => void,
): void {
  const pressed = useEffectEvent((event: MouseEvent) => {
    if (!inside().some((element) => element?.contains(event.target as Node))) close('press');
  });
  const escaped = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    close('escape');
  });
  useEffect(() => {
    if (!isOpen) return;
    window.addEventListener('mousedown', pressed, true);
    window.addEventListener('keydown', escaped, true);
    return () => {
      window.removeEventListener('mousedown', pressed, true);
      window.removeEventListener('keydown', escaped, true);
    };
  }, [isOpen]);
}
