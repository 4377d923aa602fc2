import './markdown.css';
import { memo } from 'react';
import Markdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';

const PLUGINS = [remarkGfm];
const COMPONENTS: Components = {
  // The program hands web addresses to the system's browser and opens no other.
  a: ({ node: _, ...props }) => <a {...props} target="_blank" rel="noreferrer" />,
  table: ({ node: _, ...props }) => (
    <div className="table-scroll">
      <table {...props} />
    </div>
  ),
};

/** Shows Markdown from outside. Markup in it is shown as text. */
export const AssistantMarkdown = memo(({ content, streaming = false }: { content: string; streaming?: boolean }) => (
  <div className="markdown">
    <Markdown remarkPlugins={PLUGINS} components={COMPONENTS}>
      {content}
    </Markdown>
    {streaming && (
      <span className="stream-cursor" aria-hidden="true">
        ▍
      </span>
    )}
  </div>
));
