/** So much of the first changed file is seen under the answer. */
const PEEK = 76;

/**
 * How far the list is scrolled when its newest words are in view. That is its end, unless the last answer or summary
 * has changed files, and what changed in them, which stands below it, would push it out of view.
 */
export function newestPlace(list: HTMLElement, height = list.clientHeight): number {
  const end = list.scrollHeight - height;
  const text = list.lastElementChild?.querySelector(':scope > :is(.markdown, p, pre):has(~ .change)');
  if (!text) return end;
  const { top, bottom } = text.getBoundingClientRect();
  const start = list.getBoundingClientRect().top - list.scrollTop;
  return top - start >= end ? end : Math.min(end, Math.max(0, bottom - start + PEEK - height));
}
