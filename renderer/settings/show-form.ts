/**
 * For the `ref` of a form that opens within a page: brings it into view, with the focus in its first field. When it
 * closes, the focus returns to where it was, or to the page's first button if that is gone.
 */
export function showForm(form: HTMLFormElement) {
  const page = form.closest('.settings-page');
  const opener = document.activeElement;
  form.querySelector<HTMLElement>(':is(input, [role=combobox]):enabled')?.focus({ preventScroll: true });
  form.scrollIntoView({ block: 'start' });
  return () => {
    requestAnimationFrame(() => {
      if (document.activeElement !== document.body) return;
      const isThere = page?.contains(opener);
      (isThere ? (opener as HTMLElement) : page?.querySelector('button'))?.focus();
    });
  };
}
