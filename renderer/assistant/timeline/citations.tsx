import { Books } from '#icon/Books';
import type { KbCitation } from '#shared/records/assistant';
import { useOverlayStore } from '../../state/overlay-store';

interface CitationsProps {
  of?: readonly KbCitation[];
  label: string;
  /** The accessible name of the row. */
  name: string;
  /** The tooltips say which paragraphs were used. */
  withParagraphs?: boolean;
}

/** The documents of the knowledge base on which an answer rests. Each opens at the place that was used. */
export function Citations({ of: citations = [], label, name, withParagraphs = false }: CitationsProps) {
  if (citations.length === 0) return null;
  return (
    <section className="citations" aria-label={name}>
      {label}
      {citations.map((citation) => (
        <button
          key={`${citation.docId}:${citation.paragraphStart}-${citation.paragraphEnd}`}
          type="button"
          className="citation"
          title={tooltip(citation, withParagraphs)}
          onClick={() => useOverlayStore.setState({ kbReaderTarget: citation })}
        >
          <Books className="icon" />
          <span className="cut">{citation.title}</span>
          <small className="cut">{citation.mountName}</small>
        </button>
      ))}
    </section>
  );
}

function tooltip({ mountName, relPath, source, ...citation }: KbCitation, withParagraphs: boolean): string {
  const evidence = source === 'tool_read' ? '已精读证据' : '预检索线索';
  const more = withParagraphs ? `#${citation.paragraphStart}-${citation.paragraphEnd} · 点击打开只读精读` : '点击精读';
  return `${mountName}/${relPath}（${evidence} · ${more}）`;
}
