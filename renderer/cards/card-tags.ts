const MAX_TAGS = 12;

/** Reads what was typed into a card's field for tags: words between blanks or commas, each once. */
export const parseTagsInput = (text: string): string[] =>
  [...new Set(text.split(/[,，\s]+/).filter(Boolean))].slice(0, MAX_TAGS);
