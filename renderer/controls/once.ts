import type { MouseEvent } from 'react';

/**
 * For a button that makes or deletes something: the second click of a double one must not do it again, least of all to
 * the next entry, which has moved below the pointer.
 */
export const once = (act: () => unknown) => (event: MouseEvent) => event.detail < 2 && void act();
