/*
 * Shows a foldable list of note cards from the knowledge base, where the writer picks those to
 * send along with an expansion prompt. The choice itself belongs to the parent: cards come in as a
 * prop, and a click hands a whole new list to onChange. The search text and the results live below
 * the fold and are thrown away when it closes. Typed text passes through a delayed effect that
 * asks the bridge, and answers that come after the text or the book has changed are dropped.
 */
import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { CaretDown } from '#icon/CaretDown';
import { CaretRight } from '#icon/CaretRight';
import { Check } from '#icon/Check';
import { Plus } from '#icon/Plus';
import { SearchField } from '../../controls/fields/search-field';
import { api } from '../../state/bridge';
import { type ExpansionKbCard, MAX_KB_CARDS } from './generation';

const TYPING_PAUSE_MS = 180;

interface ExpansionKbSectionProps {
  /** The book whose knowledge folders are searched; null for a document outside any book. */
  bookKey: string | null;
  cards: readonly ExpansionKbCard[];
  onChange(cards: readonly ExpansionKbCard[]): void;
  /** Opens the place where knowledge folders are added. */
  onOpenSettings(): void;
}

/** Notes about how to write, from the knowledge base, that go along with the prompt. */
export function ExpansionKbSection({ bookKey, cards, onChange, onOpenSettings }: ExpansionKbSectionProps) {
  // Cards chosen earlier open the section at first. The count is read only on mount, so removing
  // the last card later doesn't fold it.
  const [open, setOpen] = useState(cards.length > 0);
  const Caret = open ? CaretDown : CaretRight;
  const without = (docId: string) => cards.filter((card) => card.docId !== docId);
  return (
    <section className="materials">
      <button
        type="button"
        className="fold"
        aria-expanded={open}
        onClick={({ currentTarget }) => {
          // The new state must be in the DOM before the scrolling, or the browser would measure
          // the section at its old height.
          flushSync(() => setOpen(!open));
          currentTarget.parentElement!.scrollIntoView({ block: 'nearest' });
        }}
      >
        <Caret className="icon" weight="bold" />
        附加知识库写作技巧/文风卡（可选，最多 3 张）
        {cards.length > 0 && (
          <span className="badge">
            已选 {cards.length}/{MAX_KB_CARDS}
          </span>
        )}
      </button>
      {open && cards.length > 0 && (
        <div className="chips">
          {cards.map(({ docId, title }) => (
            <button
              key={docId}
              type="button"
              className="chip"
              aria-pressed
              title="点击取消附加此知识库卡片"
              onClick={() => onChange(without(docId))}
            >
              <Check className="icon" weight="bold" />
              <small>技巧卡</small>
              <span className="cut">{title}</span>
            </button>
          ))}
        </div>
      )}
      {open && (
        <Notes
          bookKey={bookKey}
          cards={cards}
          onOpenSettings={onOpenSettings}
          onToggle={({ docId, title, mountName }) => {
            // The lengths tell whether the card was picked. With A and B picked, toggling B leaves
            // one of two, so the shorter list is the result; toggling C leaves both, so C is
            // appended. Only three fields are copied, which keeps search data out of the choice.
            const others = without(docId);
            onChange(others.length < cards.length ? others : [...cards, { docId, title, mountName }]);
          }}
        />
      )}
    </section>
  );
}

interface NotesProps extends Omit<ExpansionKbSectionProps, 'onChange'> {
  onToggle(card: ExpansionKbCard): void;
}

function Notes({ bookKey, cards, onToggle, onOpenSettings }: NotesProps) {
  const [query, setQuery] = useState('');
  // Trimmed here, so that a space typed at either end doesn't start another search.
  const { notes, loading } = useNotes(bookKey, query.trim());
  return (
    <>
      <SearchField
        value={query}
        placeholder="检索已启用知识库中的技巧卡 / 文风卡…"
        aria-label="检索技巧卡与文风卡"
        clearLabel="清空搜索"
        onChange={setQuery}
      />
      <div className="picker-list">
        {loading ? (
          <p className="field-note">正在检索知识库卡片…</p>
        ) : (
          notes.length === 0 && (
            <p className="field-note">
              当前无匹配的技巧/文风卡片（请确认已
              <button type="button" className="text-link" onClick={onOpenSettings}>
                在设置中挂载本地知识库文件夹
              </button>
              ）。
            </p>
          )
        )}
        {!loading &&
          notes.map((note) => {
            // At the limit only the unpicked notes are disabled; a picked one must stay clickable,
            // to make room.
            const isPicked = cards.some(({ docId }) => docId === note.docId);
            return (
              <button
                key={note.docId}
                type="button"
                className="menu-item"
                aria-pressed={isPicked}
                disabled={!isPicked && cards.length >= MAX_KB_CARDS}
                onClick={() => onToggle(note)}
              >
                {isPicked ? <Check className="icon" weight="bold" /> : <Plus className="icon" weight="bold" />}
                {note.title}
                <span className="cut">
                  {note.mountName}/{note.relPath}
                </span>
              </button>
            );
          })}
      </div>
    </>
  );
}

/** All notes, or those that match the words as soon as the writer stops typing. */
function useNotes(bookKey: string | null, query: string) {
  const [notes, setNotes] = useState<readonly (ExpansionKbCard & { relPath: string })[]>([]);
  // True from the start, or the first render would say that nothing matches before anything was
  // asked.
  const [loading, setLoading] = useState(true);
  useEffect(() => {
    // Belongs to one run of the effect. The cleanup clears a timer that is still waiting, and this
    // flag stops an answer that is already on its way from replacing newer results.
    let isWanted = true;
    setLoading(true);
    const timer = setTimeout(
      async () => {
        const found = await findNotes(bookKey, query);
        if (!isWanted) return;
        if (found) setNotes(found);
        setLoading(false);
      },
      query ? TYPING_PAUSE_MS : 0,
    );
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [bookKey, query]);
  return { notes, loading };
}

async function findNotes(bookKey: string | null, query: string) {
  if (query) {
    // Keyed by docId, the Map keeps the place of a note's first hit but the data of its last: hits
    // A1, B1, A2 become A2, B1. A failed answer returns false, which the caller can tell from an
    // empty list.
    const answer = await api.kb.search({ query, bookKey, docKind: 'note', limit: 20 });
    // A note has a hit for each passage that matches.
    return answer.ok && [...new Map(answer.data.hits.map((hit) => [hit.docId, hit])).values()];
  }
  const answer = await api.kb.listTree({ bookKey, docKind: 'note', limit: 60 });
  return answer.ok && answer.data.docs;
}
