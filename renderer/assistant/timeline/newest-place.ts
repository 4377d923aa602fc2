/** So much of the first changed file is seen under the answer. */
const PEEK = 76;

/**
 * How far the list is scrolled when the newest words stand at its lower edge. That is its end, unless the last answer
 * has changed files: what changed in them stands below the answer and would push it out of view.
 */
export function newestPlace(list: HTMLElement, height = list.clientHeight): number {
  const end = list.scrollHeight - height;
  const text = list.lastElementChild?.querySelector(':scope > .markdown:has(~ .change)');
  if (!text) return end;
  const bottom = list.scrollTop + text.getBoundingClientRect().bottom - list.getBoundingClientRect().top;
  return Math.min(end, Math.max(0, bottom + PEEK - height));
}
