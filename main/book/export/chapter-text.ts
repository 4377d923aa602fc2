import { stripDocExtension } from '#shared/document-file';
import type { ExpansionSyntaxOptions } from '#shared/records/expansion';
import type { ExportTitleMode } from '#shared/records/settings';
import { cleanMarkdownForPureCopy } from '#shared/text/clean-text';
import { stripExpansionPrompts } from '#shared/text/expansion-prompts';
import { parseSimpleFrontmatter } from '#shared/text/front-matter';
import { countProseWords } from '#shared/text/net-words';

export interface ParsedChapter {
  title: string;
  /** The bare prose, without blank ones. */
  paragraphs: string[];
  /** Of the prose alone. */
  wordCount: number;
  hasLeadingH1: boolean;
  /** Whether the title stands above the chapter; lists of contents have it in any case. */
  emitHeading: boolean;
}

/** Takes the title out of a chapter, so that it is never written twice, and makes prose of the rest. */
export function parseLeadingH1Chapter(
  raw: string,
  fileName: string,
  titleMode: ExportTitleMode,
  prompts: ExpansionSyntaxOptions,
): ParsedChapter {
  const text = stripLeadingComments(parseSimpleFrontmatter(raw).body);
  const heading = LEADING_H1_RE.exec(text);
  const ownTitle = heading && proseOf(heading[1]!.replace(CLOSING_MARK_RE, ''), prompts);
  const prose = proseOf(heading ? text.slice(heading[0].length) : text, prompts);
  const fileTitle = formatChapterDisplayTitle(fileName);
  return {
    title: titleMode === 'filename_strip_h1' ? fileTitle : ownTitle || fileTitle,
    paragraphs: prose
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean),
    wordCount: countProseWords(prose),
    hasLeadingH1: heading !== null,
    emitHeading: titleMode !== 'body_only' || heading !== null,
  };
}

/** The first line that is not blank, if it is a heading of the first level with a text. */
const LEADING_H1_RE = /^(?:[^\S\n]*\n)* {0,3}#[ \t](?=.*\S)(.*)(?:\n|$)/;
const CLOSING_MARK_RE = /(?<!\s)\s+#+\s*$/;

/** What readers see of a text: prompts vanish in the user's own form and in the one that always counts. */
function proseOf(text: string, prompts: ExpansionSyntaxOptions): string {
  // Single brackets are ordinary punctuation to everybody who did not choose them for prompts, and often to those too.
  const visible = prompts.syntax === 'paren' ? text : stripExpansionPrompts(text, prompts);
  // What is left may begin with a rule, which at the very start of a text would count as front matter.
  return cleanMarkdownForPureCopy(`\n${visible}`);
}

export function formatChapterDisplayTitle(fileName: string): string {
  return stripDocExtension(fileName)
    .trim()
    .replace(/^(第\d+章)_+/, '$1 ');
}

/** Without the comments and blank lines that stand before everything else. */
export function stripLeadingComments(text: string): string {
  return text.replace(/^\s*(?:(?:<!--[\s\S]*?-->|%%[\s\S]*?%%)\s*)+/, '');
}
