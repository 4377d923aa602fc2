import type { Link, Parents, PhrasingContent, Root, RootContent } from 'mdast';
import type { Code, Construct, Extension, Token, TokenizeContext } from 'micromark-util-types';
import { LITERAL_SIGNS_RE, PHRASE_END_RE } from '#shared/text/clean-text';

const ASTERISK = 42;
const UNDERSCORE = 95;

interface Parser {
  data(): { micromarkExtensions?: Extension[] };
}

/**
 * Mends what goes wrong because Markdown expects spaces between words and blank lines between paragraphs. To be used as
 * a plugin of its parser.
 */
export function chineseMarkdown(this: unknown) {
  const data = (this as Parser).data();
  data.micromarkExtensions ??= [];
  data.micromarkExtensions.push({ text: { [ASTERISK]: emphasis, [UNDERSCORE]: emphasis } });
  return (tree: Root, source: unknown) => {
    tree.children = tree.children.map((node) => withoutFalseTarget(node, String(source)));
    mend(tree);
  };
}

function mend(parent: Parents): void {
  parent.children = (parent.children as PhrasingContent[]).flatMap((node): PhrasingContent[] => {
    if (node.type === 'text') return linesOf(node.value);
    if (node.type === 'link' && isBareAddress(node)) return addressesOf(node);
    if ('children' in node) mend(node);
    return [node];
  }) as never;
}

/** The lines of a dialogue or a poem stand below each other. */
const linesOf = (text: string): PhrasingContent[] =>
  text
    .split('\n')
    .flatMap((value, at): PhrasingContent[] => [
      ...(at > 0 ? [{ type: 'break' } as const] : []),
      ...(value ? [{ type: 'text', value } as const] : []),
    ]);

const ADDRESS = /((?:https?:\/\/|www\.)[^\u2014-\u2026\u3001-\u303f\uff01-\uff60]+)/i;

const isBareAddress = ({ url, children: [shown] }: Link) =>
  shown?.type === 'text' && (url === shown.value || url === `http://${shown.value}`);

/** An address ends at a Chinese punctuation mark. What follows would belong to it up to the next space. */
const addressesOf = (link: Link): PhrasingContent[] =>
  (link.children[0] as { value: string }).value.split(ADDRESS).flatMap((value, at): PhrasingContent[] => {
    const text = { type: 'text', value } as const;
    if (at % 2 === 0) return value ? [text] : [];
    return [{ ...link, url: /^www/i.test(value) ? `http://${value}` : value, children: [text] }];
  });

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
    let token: Token;
    const noted = { ...effects, exit: (type: Token['type']) => (token = effects.exit(type)) };
    const done = (next: Code) => {
      const signs = this.sliceSerialize(token);
      const [before, after] = [previous, next].map((code) => (isBlank(code) ? ' ' : String.fromCharCode(code!)));
      if (signs.startsWith('*') && (isChinese(previous) || isChinese(next))) {
        token._open ||= !PHRASE_END_RE.test(after!);
        token._close ||= !isBlank(previous);
      }
      if (LITERAL_SIGNS_RE.test(before + signs + after)) token._open = token._close = false;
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
