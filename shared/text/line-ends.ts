/** The text with one kind of line break, and without the invisible mark with which some programs begin their files. */
export const normalizeLineEnds = (text: string) => text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n');
