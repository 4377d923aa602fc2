import { useEffect, useEffectEvent } from 'react';

/** Whether each thing that is open is on the page now, which it isn't in a hidden tab; the latest last. */
const floating: (() => boolean)[] = [];

/**
 * While something floats over the page, a press outside of the `inside` elements closes it, and so does
 * Escape pressed anywhere, which then nobody else gets. Of several, Escape closes the latest; a dialog
 * that opened above them comes first, and so does a field elsewhere, where Escape gives up what was typed.
 */
export function useDismissal(
  isOpen: boolean,
  inside: () => (Element | null | undefined)[],
  close: (by: 'press' | 'escape') => void,
): void {
  const isInside = ({ target }: Event) => inside().some((element) => element?.contains(target as Node));
  const pressed = useEffectEvent((event: MouseEvent) => {
    if (!isInside(event)) close('press');
  });
  const escaped = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing) return;
    if ((event.target as Element).matches('input, textarea') && !isInside(event)) return;
    const dialog = [...document.querySelectorAll('dialog[open]')].at(-1);
    if (dialog && !inside().some((element) => element && dialog.contains(element))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    close('escape');
  });
  const isShown = useEffectEvent(() => inside().some((element) => element?.isConnected));
  useEffect(() => {
    if (!isOpen) return;
    const mine = () => isShown();
    floating.push(mine);
    const escapeMine = (event: KeyboardEvent) => {
      if (floating.findLast((isShown) => isShown()) === mine) escaped(event);
    };
    window.addEventListener('mousedown', pressed, true);
    window.addEventListener('keydown', escapeMine, true);
    return () => {
      floating.splice(floating.indexOf(mine), 1);
      window.removeEventListener('mousedown', pressed, true);
      window.removeEventListener('keydown', escapeMine, true);
    };
  }, [isOpen]);
}
