/**
 * The browser copies the colours, background and typeface of this page with a text, and an answer of the assistant would
 * bring them along into a Word document or onto a website. After this call copied text has only what belongs to itself,
 * such as lists, tables and bold words.
 */
export function copyWithoutLook(): void {
  window.addEventListener('copy', (event) => {
    const { target, clipboardData, defaultPrevented } = event;
    const selection = getSelection();
    // A draft under review lies in the field of its chapter, but cannot be edited there: it is copied as answers are.
    const isInField = target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
    if (defaultPrevented || !clipboardData || isInField || !selection || selection.isCollapsed) return;
    event.preventDefault();
    clipboardData.setData('text/plain', String(selection));
    const copied = withoutLook(selection.getRangeAt(0));
    // Words of one paragraph take the form of the text that they are pasted into.
    if (copied.childElementCount > 0) clipboardData.setData('text/html', copied.innerHTML);
  });
  // Of dragged text only the words are left.
  window.addEventListener('dragstart', ({ dataTransfer }) => dataTransfer?.clearData('text/html'));
}

function withoutLook(range: Range): Element {
  const copied = document.createElement('div');
  copied.append(range.cloneContents());
  // Items and rows are nothing without their list or table.
  const around = range.commonAncestorContainer;
  if (around instanceof Element && around.matches('ul, ol, table, tbody')) {
    const whole = around.closest('ul, ol, table')!.cloneNode() as Element;
    whole.append(...copied.childNodes);
    copied.append(whole);
  }
  for (const element of copied.querySelectorAll('*')) {
    if (element.matches('button, svg, i')) element.remove();
    else if (element.matches('span, mark')) element.replaceWith(...element.childNodes);
    for (const { name } of [...element.attributes]) if (!KEPT.includes(name)) element.removeAttribute(name);
  }
  // A text that is no Markdown, such as a question, shows its line breaks only by the look of this page.
  for (const paragraph of copied.querySelectorAll('p:not(:has(br))')) {
    paragraph.innerHTML = paragraph.innerHTML.replaceAll('\n', '<br>');
  }
  return copied;
}

const KEPT = ['href', 'start', 'colspan', 'rowspan'];
