/** Each before its character: Unicode itself knows none for these, or an older form. */
const RADICALS =
  '⺠民⻁虎⻄西⻅见⻆角⻉贝⻋车⻑長⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻬齐⻮齿⻰龙⼾户';

/**
 * Copied text as its reader takes it. Websites have signs without width between the words, word processors have a
 * placeholder for a picture, and a text with the NUL characters of some PDFs could not be saved. In many PDFs, characters
 * such as 人, 长 and 门 are the radicals of dictionaries: they look the same, but no search finds them, and many typefaces
 * lack them.
 */
export const cleanPastedText = (text: string) =>
  text
    .replaceAll('\0', '')
    .replace(/[\u00AD\u200B\uFEFF\uFFFC]/g, '')
    .replace(/[\u2E80-\u2FD5]/g, (radical) => {
      const at = RADICALS.indexOf(radical);
      return at < 0 ? radical.normalize('NFKC') : RADICALS.charAt(at + 1);
    });
