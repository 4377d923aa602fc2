import type { Root, RootContent } from 'mdast';
import type { Code, Construct, Extension, Token, TokenizeContext } from 'micromark-util-types';

const ASTERISK = 42;

interface Parser {
  data(): { micromarkExtensions?: Extension[] };
}

/** Mends what goes wrong because Markdown expects spaces between words. To be used as a plugin of its parser. */
export function chineseMarkdown(this: unknown) {
  const data = (this as Parser).data();
  data.micromarkExtensions ??= [];
  data.micromarkExtensions.push({ text: { [ASTERISK]: emphasis } });
  return (tree: Root, source: unknown) => {
    tree.children = tree.children.map((node) => withoutFalseTarget(node, String(source)));
  };
}

/** A line like `[旁白]: 夜色如墨。` would count as the target of a link, which is not shown. */
function withoutFalseTarget(node: RootContent, source: string): RootContent {
  if (node.type !== 'definition' || URL.canParse(node.url)) return node;
  const { start, end } = node.position!;
  return { type: 'paragraph', children: [{ type: 'text', value: source.slice(start.offset, end.offset) }] };
}

/**
 * Lets `**注意：**别上塔` be bold. Asterisks between a punctuation mark and a word would count as neither the beginning
 * nor the end of anything.
 */
const emphasis: Construct = {
  name: 'chineseEmphasis',
  tokenize(effects, ok, nok) {
    const { previous } = this;
    let asterisks: Token;
    const noted = { ...effects, exit: (type: Token['type']) => (asterisks = effects.exit(type)) };
    const done = (next: Code) => {
      if (isChinese(previous) || isChinese(next)) {
        asterisks._open ||= !isBlank(next);
        asterisks._close ||= !isBlank(previous);
      }
      return ok(next);
    };
    return standard(this).tokenize.call(this, noted, done, nok);
  },
  resolveAll: (events, context) => standard(context).resolveAll!(events, context),
};

/** What Markdown itself makes of asterisks. */
const standard = ({ parser }: TokenizeContext): Construct =>
  [parser.constructs.text![ASTERISK]!].flat().find(({ name }) => name === 'attention')!;

/** The codes below zero are ends of lines. */
const isBlank = (code: Code) => code === null || code < 0 || /\s/.test(String.fromCharCode(code));

const isChinese = (code: Code) =>
  code !== null && code > 0 && /[\p{Ideographic}\u3001-\u303f\uff01-\uff60]/u.test(String.fromCharCode(code));
