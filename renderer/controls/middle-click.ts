/**
 * On Linux a middle click pastes what was selected last. The browser does so wherever the pointer is, over the
 * selected text of an editor: from now on only a click into a text or a field pastes.
 */
export function pasteOnlyWhereClicked(): void {
  window.addEventListener('mouseup', (event) => {
    const { target, button } = event;
    const isText = target instanceof Element && target.closest('input, textarea, [contenteditable=true]');
    if (button === 1 && !isText) event.preventDefault();
  });
}
