/**
 * For the `ref` of a form that opens within a page: brings it into view, with the focus in its first field. Being
 * always the same function, it is called only when the form appears.
 */
export function showForm(form: HTMLFormElement | null): void {
  form?.querySelector('input')?.focus({ preventScroll: true });
  form?.scrollIntoView({ block: 'start' });
}
