import { frontMatterEnd } from '#shared/text/front-matter';
import { isParagraphLine } from '#shared/text/paragraph-line';

/**
 * Returns a function that sets the paragraphs of a passage apart as the chapter around its gap does: by a blank line
 * or none, and with the indent of the line where the passage begins. Models write blank lines whatever the chapter
 * looks like. The passage may still be growing.
 */
export function paragraphsAsIn({ text, from }: { text: string; from: number }): (passage: string) => string {
  const indent = /^\s*/.exec(text.slice(text.lastIndexOf('\n', from - 1) + 1, from))![0];
  let withBlankLine = 0;
  let without = 0;
  replaceBetweenParagraphs(text.slice(frontMatterEnd(text)).trimEnd(), (between) => {
    if (BLANK_LINE_RE.test(between)) withBlankLine++;
    else without++;
    return between;
  });
  return (passage) => {
    let breaks: string | undefined;
    if (without > withBlankLine) breaks = '\n';
    // Beside blank lines, lines that stand together are verses or a letter.
    else if (withBlankLine > without && !BLANK_LINE_RE.test(passage.trimStart())) breaks = '\n\n';
    return replaceBetweenParagraphs(
      passage,
      (between) => breaks ?? between.slice(0, between.lastIndexOf('\n') + 1),
      indent,
    );
  };
}

const BLANK_LINE_RE = /\n\s*\n/;
/** The breaks and blanks before a line, and the line. */
const LINE_RE = /(\s*)(\S.*|$)/g;

/**
 * Replaces the breaks and blanks between paragraphs that follow each other, and puts the indent behind them. Those
 * around headings, lists, code and the like stay, but a paragraph there that has no indent gets it too.
 */
function replaceBetweenParagraphs(text: string, replace: (between: string) => string, indent = ''): string {
  let isCode = false;
  let followsParagraph = false;
  return text.replace(LINE_RE, (_, between: string, line: string, at: number) => {
    if (line.startsWith('```')) isCode = !isCode;
    const isParagraph = !isCode && isParagraphLine(line);
    let before = between;
    if (isParagraph && followsParagraph && between.includes('\n')) before = replace(between) + indent;
    else if (isParagraph && at > 0 && between.endsWith('\n')) before += indent;
    followsParagraph = isParagraph;
    return before + line;
  });
}
