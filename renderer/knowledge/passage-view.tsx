/*
 * Renders the loaded part of a long text as numbered paragraphs, with a button at each edge that
 * has more to read. Passage, selection and loading state belong to the `reading` object of
 * `usePagedReading`; kept here is only which number has the keyboard focus. Scrolling and the edge
 * buttons ask `reading` for more, and a click on a paragraph toggles its selection there. The
 * scroll area must carry `reading.scrollArea`, because the hook measures it and finds the first
 * place by `data-ordinal`.
 */
import './reader.css';
import type { Icon } from '@phosphor-icons/react';
import { type KeyboardEvent, type MouseEvent, memo, type ReactNode, type RefObject, useEffect, useState } from 'react';
import { CaretDown } from '#icon/CaretDown';
import { CaretUp } from '#icon/CaretUp';
import type { NumberedParagraph } from '#shared/records/reference';
import { Loading } from '../controls/loading';
import { ErrorNote } from '../controls/notes';
import type { PagedReading, Passage } from './paged-reading';

interface PassageViewProps {
  reading: PagedReading<Passage>;
  /** The paragraphs that were found. */
  found: { start: number; end: number };
  /** Shown until there is something to read. */
  waiting: string;
  /** Shown instead of a passage. */
  children?: ReactNode;
}

/** The text of a reader. Its paragraphs are chosen by a click, or by their numbers with the keyboard. */
export function PassageView({ reading, found, waiting, children }: PassageViewProps) {
  const { passage, selectedOrdinals, loadingEdge } = reading;
  const paragraphs = passage?.paragraphs ?? [];
  const [focused, setFocused] = useState(found.start);
  // Tab reaches just one of the numbers, the arrow keys the others. If the focused ordinal is not
  // loaded, the first paragraph takes its place: with 54 to 73 loaded, 60 is the stop, but 10
  // would give 54.
  const tabStop = paragraphs.find(({ ordinal }) => ordinal === focused) ?? paragraphs[0];
  useScrollingKeys(reading.scrollArea);
  return (
    <div
      ref={reading.scrollArea}
      className="reader-body"
      role="document"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled with the keyboard.
      tabIndex={0}
      onScroll={reading.handleScroll}
      onKeyDown={moveAmongNumbers}
    >
      {reading.loading && <Loading>{waiting}</Loading>}
      <ErrorNote>{reading.error}</ErrorNote>
      {children}
      {passage?.hasMoreBefore && (
        <EdgeButton icon={CaretUp} busy={loadingEdge === 'before'} onClick={reading.loadMoreBefore}>
          加载前文
        </EdgeButton>
      )}
      {paragraphs.map((paragraph, at) => {
        // A title is shown where it differs from that of the paragraph before. The first one
        // loaded has none before it, so it shows its title even in mid-chapter, until earlier
        // paragraphs arrive.
        const { ordinal, chapterTitle = '' } = paragraph;
        return (
          <Paragraph
            key={ordinal}
            paragraph={paragraph}
            heading={chapterTitle === (paragraphs[at - 1]?.chapterTitle ?? '') ? '' : chapterTitle}
            isFound={ordinal >= found.start && ordinal <= found.end}
            isSelected={selectedOrdinals.has(ordinal)}
            isTabStop={paragraph === tabStop}
            onFocus={setFocused}
            onToggle={reading.toggleParagraphSelection}
          />
        );
      })}
      {passage?.hasMoreAfter && (
        <EdgeButton icon={CaretDown} busy={loadingEdge === 'after'} onClick={reading.loadMoreAfter}>
          加载后文
        </EdgeButton>
      )}
    </div>
  );
}

/** At first a button below the text has the focus, and the browser would scroll nothing for it. */
function useScrollingKeys(scrollArea: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const area = scrollArea.current!;
    const dialog = area.closest('dialog');
    // The focus moves during keydown, before the browser scrolls, so the same key press already
    // moves the text. `preventScroll` keeps the focus itself from shifting it.
    const pressed = ({ key, target }: globalThis.KeyboardEvent) => {
      if (/^(Page|Arrow|Home|End)/.test(key) && !area.contains(target as Node)) area.focus({ preventScroll: true });
    };
    dialog?.addEventListener('keydown', pressed);
    return () => dialog?.removeEventListener('keydown', pressed);
  }, [scrollArea]);
}

interface ParagraphProps {
  paragraph: NumberedParagraph;
  heading: string;
  isFound: boolean;
  isSelected: boolean;
  isTabStop: boolean;
  onFocus(ordinal: number): void;
  onToggle(ordinal: number): void;
}

/**
 * The callbacks take the ordinal, so all paragraphs share the same ones and `memo` can skip those
 * whose props did not change when a page is added.
 */
const Paragraph = memo(function Paragraph({ paragraph: { ordinal, text }, heading, ...props }: ParagraphProps) {
  const { isFound, isSelected } = props;
  // A text that repeats its chapter title becomes the heading itself, instead of standing below a
  // second copy.
  const isHeading = text === heading;
  const Row = isHeading ? 'h3' : 'p';
  // The number has no click handler of its own: its click, also one by Enter or Space, bubbles up
  // to the row. It counts even while words are marked elsewhere.
  const clicked = ({ target }: MouseEvent) => {
    // A drag that marks words to copy them ends like a click.
    const isDrag = getSelection()?.type === 'Range' && !(target instanceof HTMLButtonElement);
    if (!isDrag) props.onToggle(ordinal);
  };
  return (
    <>
      {heading && !isHeading && <h3>{heading}</h3>}
      <Row
        data-ordinal={ordinal}
        className={`para ${isSelected ? 'is-chosen' : isFound ? 'is-found' : ''}`}
        title="点击可选中或取消选中该段用于引用"
        onClick={clicked}
      >
        <button
          type="button"
          aria-pressed={isSelected}
          tabIndex={props.isTabStop ? 0 : -1}
          onFocus={() => props.onFocus(ordinal)}
        >
          #{ordinal}
        </button>
        <span>{isFound && !isSelected ? <mark>{text}</mark> : text}</span>
      </Row>
    </>
  );
});

interface EdgeButtonProps {
  icon: Icon;
  busy: boolean;
  onClick(): void;
  children: string;
}

/**
 * Being disabled while busy prevents a second request from the same edge.
 */
const EdgeButton = ({ icon: Icon, busy, onClick, children: label }: EdgeButtonProps) => (
  <button type="button" className="edge" data-repeats disabled={busy} aria-busy={busy} onClick={onClick}>
    {!busy && <Icon className="icon" />}
    {busy ? `${label}中…` : label}
  </button>
);

function moveAmongNumbers(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const numbers = [...event.currentTarget.querySelectorAll<HTMLElement>('.para button')];
  const at = numbers.indexOf(event.target as HTMLElement);
  // With the focus on the text itself, `at` is -1 and the arrow keys go on scrolling.
  if (!step || at < 0) return;
  event.preventDefault();
  // Past either end there is no number, and the focus stays. Otherwise focusing also makes this
  // number the new tab stop, through `onFocus`.
  numbers[at + step]?.focus();
}
