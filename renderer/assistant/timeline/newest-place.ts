/** The room above the question, and what is seen at least of the first card under a long answer. */
const GAP = 16;
const PEEK = 76;

/**
 * How far the list is scrolled when its newest words are in view. That is its end, unless cards stand under the last
 * answer, with what it has changed or found: these may fill many screens. Then the view begins with the question, or
 * further down, so far that the end of a long answer is seen.
 */
export function newestPlace(list: HTMLElement, height = list.clientHeight): number {
  const end = list.scrollHeight - height;
  const last = list.lastElementChild;
  const text = last?.querySelector(':scope > :is(.markdown, p, pre):has(~ :is(.change, .reference-hit))');
  if (!last || !text) return end;
  const origin = list.getBoundingClientRect().top - list.scrollTop;
  const question = last.previousElementSibling;
  const begin = question?.matches('.ask') ? question : last;
  const from = begin.getBoundingClientRect().top - origin - GAP;
  return Math.min(end, Math.max(0, from, text.getBoundingClientRect().bottom - origin + PEEK - height));
}
