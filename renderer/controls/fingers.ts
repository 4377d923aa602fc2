let isFinger = false;

/** To be called once for a page, so that `isAskedByKey` and the styles can tell fingers from keys and the mouse. */
export function followFingers(): void {
  const pressed = ({ pointerType }: PointerEvent) => {
    isFinger = pointerType !== 'mouse';
    document.documentElement.toggleAttribute('data-finger', pointerType === 'touch');
  };
  window.addEventListener('pointerdown', pressed, true);
  window.addEventListener('keydown', () => (isFinger = false), true);
}

/**
 * Whether a menu is asked for by its key, which names no button. Neither does a finger, by a long press or by a double tap
 * on a word.
 */
export const isAskedByKey = ({ button }: Pick<MouseEvent, 'button'>) => button < 0 && !isFinger;
