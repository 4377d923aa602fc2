import type { MouseEvent } from 'react';

/**
 * For buttons that make the next entry take the place of this one: the second click of a double one would reach that,
 * and delete it too.
 */
export const once = (act: () => unknown) => (event: MouseEvent) => event.detail < 2 && void act();
