/*
 * Draws search hits as cards, each with its work, chapter, range and snippet. Its button hands the
 * hit to the overlay store as the target of the evidence reader, and is disabled when the hit has
 * no volume id.
 */
import { BookOpenText } from '#icon/BookOpenText';
import type { ReferenceHit } from '#shared/records/reference';
import { useOverlayStore } from '../../state/overlay-store';

/**
 * Of 12 hits the first 8 are drawn, in the order given.
 */
const SHOWN = 8;

/** Passages of the reference shelf that a search has found. */
export const ReferenceHits = ({ hits = [] }: { hits?: readonly ReferenceHit[] }) =>
  hits.slice(0, SHOWN).map((hit) => (
    <section key={hit.hitId} className="reference-hit">
      <header>
        <b>《{hit.workTitle}》</b>
        <span className="cut" title={hit.chapterTitle}>
          {hit.chapterTitle}
        </span>
        <span className="tag is-plain">
          {hit.source === 'external' ? '外部' : '本地'} · #{hit.startOrdinal}-{hit.endOrdinal}
        </span>
      </header>
      <p>{hit.snippet}</p>
      <button
        type="button"
        className="tool"
        disabled={!hit.volumeId}
        onClick={() => useOverlayStore.setState({ evidenceReaderTarget: hit })}
      >
        <BookOpenText className="icon" />
        精读前后文
      </button>
    </section>
  ));
