/** A control that is to have the focus and is disabled, for as long as nothing else takes it. */
let waiting: HTMLElement | null = null;

/** At once, or when the control is enabled. */
export function focusWhenEnabled(control: HTMLElement | null): void {
  if (control?.matches(':disabled')) waiting = control;
  else control?.focus();
}

/** From now on a control of the page that is disabled while it works gets the focus back afterwards. */
export function keepFocus(): void {
  document.addEventListener('focusin', () => {
    waiting = null;
  });
  const enabling = new MutationObserver(() => focusWhenEnabled(waiting ?? document.querySelector(':focus')));
  enabling.observe(document, { subtree: true, attributeFilter: ['disabled'] });
}
