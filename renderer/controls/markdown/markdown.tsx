import './markdown.css';
import { memo } from 'react';
import Markdown, { type Components, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CalmSign } from '../calm-sign';
import { chineseMarkdown } from './chinese-markdown';
import { isTangled, splitMarkdown } from './markdown-blocks';

// A single tilde stands between numbers: 第10~12章，约3~5千字.
const PLUGINS: Options['remarkPlugins'] = [[remarkGfm, { singleTilde: false }], chineseMarkdown];
const COMPONENTS: Components = {
  // The program hands web addresses to the system's browser and opens no other.
  a: ({ node: _, ...props }) => <a {...props} target="_blank" rel="noreferrer" />,
  // Pictures from elsewhere are not loaded.
  img: ({ src, alt }) => (
    <a href={typeof src === 'string' ? src : undefined} target="_blank" rel="noreferrer">
      {alt || '图片'}
    </a>
  ),
  table: ({ node: _, ...props }) => (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table is scrolled with the keyboard.
    <div className="table-scroll" tabIndex={0}>
      <table {...props} />
    </div>
  ),
};

interface MarkdownTextProps {
  content: string;
  /** The text is still growing. Whoever sends it keeps a pace that a page can follow. */
  streaming?: boolean;
}

/** Shows Markdown from outside. Markup in it is shown as text. */
export const MarkdownText = memo(({ content, streaming = false }: MarkdownTextProps) => (
  <div className="markdown">
    {splitMarkdown(content).map((text, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a text grows only at its end.
      <Block key={at} text={text} />
    ))}
    {streaming && <CalmSign className="stream-cursor">▍</CalmSign>}
  </div>
));

const Block = memo(({ text }: { text: string }) =>
  isTangled(text) ? (
    <p>{text}</p>
  ) : (
    <Markdown remarkPlugins={PLUGINS} components={COMPONENTS}>
      {text}
    </Markdown>
  ),
);
