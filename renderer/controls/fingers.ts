let isFinger = false;

/** To be called once for a page, so that `isAskedByKey` can tell fingers from keys. */
export function followFingers(): void {
  window.addEventListener('pointerdown', ({ pointerType }) => (isFinger = pointerType !== 'mouse'), true);
  window.addEventListener('keydown', () => (isFinger = false), true);
}

/**
 * Whether a menu is asked for by its key, which names no button. Neither does a finger, by a long press or by a double tap
 * on a word.
 */
export const isAskedByKey = ({ button }: Pick<MouseEvent, 'button'>) => button < 0 && !isFinger;
