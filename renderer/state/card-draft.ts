import { useEffect, useMemo } from 'react';
import { createStore, useStore } from 'zustand';
import type { BookCard } from '#shared/records/cards';
import type { WorkspaceBook } from '#shared/records/workspace';
import { isCardDeleted, useCardStore } from './card-store';
import { HELD_BACK_MS, onLeaving, RETRY_MS } from './held-back-edits';
import { flashStatus } from './overlay-store';
import { samePathHere } from './workspace-path';

type Card = Pick<BookCard, 'id' | 'title' | 'content' | 'color' | 'tags'>;
export type CardEdits = Partial<Omit<Card, 'id'>>;

/** The drafts of this window, one for each card: wherever it is written, it is one text. */
const drafts = new Set<CardDraft>();

onLeaving(async () => {
  const saved = await Promise.all([...drafts].map((draft) => draft.autosave()));
  return !saved.includes(false);
});

const NOTHING = {
  /** What the writer may still discard. */
  typed: {} as CardEdits,
  /** What is to be stored in any case. */
  finished: {} as CardEdits,
  /** Why the last save was refused. */
  error: null as string | null,
};

/**
 * What a writer changes on a card, until it is stored: after a pause, every few seconds without one, and before the
 * window leaves the book. Only the edited fields are sent, because the assistant or another window may change the
 * others meanwhile. What is refused stays, and is sent again with the next save, or after a while.
 */
export class CardDraft {
  readonly state = createStore(() => NOTHING);
  /** It stays with this book, whose folder may get another name. */
  book: { id: string | null; bookRoot: string | null } = { id: null, bookRoot: null };
  /** What the card held before typed edits were stored, and the card as it was stored last. */
  #before: CardEdits = {};
  #stored: CardEdits = {};
  #saving: Promise<boolean> | null = null;
  #pause?: ReturnType<typeof setTimeout>;
  #limit?: ReturnType<typeof setTimeout>;

  constructor(
    /** Returns the card as it is at this moment. A new one has no id yet. */
    readonly now: () => Card,
    readonly store: (edits: CardEdits) => Promise<{ ok: true; card: Card } | { ok: false; error: string }>,
  ) {}

  /** The card as the writer sees it. */
  get fields(): Card {
    const { typed, finished } = this.state.getState();
    return { ...this.now(), ...finished, ...typed };
  }

  /** Whether there is anything to discard. */
  get isEdited(): boolean {
    return !isEmpty({ ...unlike(this.state.getState().typed, this.now()), ...this.#former });
  }

  /** The card is saved `pause` ms after the last key, and no later than `HELD_BACK_MS` after the first. */
  type(edits: CardEdits, pause = HELD_BACK_MS): void {
    this.state.setState(({ typed }) => ({ typed: { ...typed, ...edits } }));
    clearTimeout(this.#pause);
    this.#pause = setTimeout(this.autosave, pause);
    this.#limit ??= setTimeout(this.autosave, HELD_BACK_MS);
  }

  /** A new card is made only when the writer asks for it. */
  autosave = async (): Promise<boolean> => !this.now().id || this.#save();

  /** Saves what was typed until now, which cannot be discarded any more. Resolves to whether it is stored. */
  finish = (): Promise<boolean> => this.#end(this.state.getState().typed);

  /** Brings back what the card held before, also where that was written over already. */
  discard = (): Promise<boolean> => this.#end(this.#former);

  #end(edits: CardEdits): Promise<boolean> {
    this.#before = {};
    this.state.setState(({ finished }) => ({ typed: {}, finished: { ...finished, ...edits }, error: null }));
    return this.#save();
  }

  /** What can be brought back: not what somebody else has written over since. */
  get #former(): CardEdits {
    const changed = this.#saving ? {} : unlike(this.#stored, this.now());
    return Object.fromEntries(Object.entries(this.#before).filter(([name]) => !(name in changed)));
  }

  async #save(): Promise<boolean> {
    clearTimeout(this.#pause);
    clearTimeout(this.#limit);
    this.#limit = undefined;
    if (this.#saving && !(await this.#saving)) return false;
    this.#saving ??= this.#send().finally(() => {
      this.#saving = null;
    });
    return this.#saving;
  }

  async #send(): Promise<boolean> {
    const card = this.now();
    const { typed, finished } = this.state.getState();
    const { title, ...others } = { ...finished, ...typed };
    const edits = unlike({ ...others, title: title?.trim() || card.title }, card);
    this.#before = { ...unlike({ ...card, ...finished }, typed), ...this.#former };
    const answer = isEmpty(edits) ? { ok: true as const, card } : await this.store(edits);
    const now = this.state.getState();
    if (!answer.ok) {
      this.state.setState({ typed: { ...now.finished, ...now.typed }, finished: {}, error: answer.error });
      // What was typed meanwhile is sent sooner.
      if (!this.#limit) this.#pause = setTimeout(this.autosave, RETRY_MS);
      return false;
    }
    this.#stored = answer.card;
    const rest = now.finished === finished ? {} : unlike(now.finished, answer.card);
    // A blank at the end of a title is not stored, but the writer may be about to go on after it.
    this.state.setState({ typed: unlike(now.typed, { ...answer.card, ...rest }), finished: rest, error: null });
    return true;
  }
}

const isEmpty = (edits: CardEdits) => Object.keys(edits).length === 0;

/** The fields that have another value in `others`. */
const unlike = (fields: CardEdits, others: CardEdits): CardEdits =>
  Object.fromEntries(
    Object.entries(fields).filter(
      ([name, value]) => name in others && JSON.stringify(value) !== JSON.stringify(others[name as keyof CardEdits]),
    ),
  );

/** Cards, and what is being written on them, follow the folder of their book. Without `to` it was deleted. */
export function moveCards(from: string, to?: WorkspaceBook): void {
  for (const draft of drafts) {
    if (!samePathHere(draft.book.bookRoot, from)) continue;
    if (to) draft.book = to;
    else draft.state.setState(NOTHING);
  }
  // An open form stays as it is. If it closed and opened again, it would take the keys from the text.
  const isShown = samePathHere(useCardStore.getState().bookRoot, from);
  if (to && isShown) useCardStore.setState({ bookId: to.id, bookRoot: to.bookRoot });
}

/** The draft of a card of the current book, or without an id of a new one. */
export function draftOf(id = ''): CardDraft {
  const { bookId, bookRoot, upsertCardForBook } = useCardStore.getState();
  // The draft of a new card goes on as that of the card that it has become.
  const begun = [...drafts].find(({ book, now }) => book.bookRoot === bookRoot && now().id === id);
  if (begun) return begun;

  let card: Card = { id, title: '', content: '', color: 'yellow', tags: [] };
  function now() {
    const { bookId, bookRoot, cards } = useCardStore.getState();
    if (!samePathHere(bookRoot, draft.book.bookRoot)) return card;
    // A book that is opened from its own folder has another id than in the folder around it.
    draft.book = { id: bookId, bookRoot };
    card = cards.find((each) => each.id === card.id) ?? card;
    return card;
  }
  async function store(edits: CardEdits) {
    const { id } = card;
    const { book } = draft;
    // Words for a deleted card have nowhere to go.
    if (id && isCardDeleted(book.bookRoot, id)) return { ok: true as const, card: { ...card, ...edits } };
    const input = id ? { id, ...edits, mustExist: true } : { title: '灵感便签', ...edits };
    const stored = await upsertCardForBook(book.id, book.bookRoot, input);
    if (stored.ok) card = stored.card;
    // The writer is told once, not at each further try.
    else if (stored.error !== draft.state.getState().error) flashStatus(stored.error);
    return stored;
  }
  const draft = new CardDraft(now, store);
  draft.book = { id: bookId, bookRoot };
  drafts.add(draft);
  return draft;
}

/** The fields of a card as the writer sees them. They are saved when the component disappears. */
export function useCardDraft(id?: string) {
  const bookRoot = useCardStore((state) => state.bookRoot);
  const draft = useMemo(() => draftOf(id), [bookRoot, id]);
  // The fields that nobody writes in show what comes from elsewhere.
  useCardStore(draft.now);
  const { error } = useStore(draft.state);
  useEffect(() => {
    // The writer may go on with the card in another window.
    window.addEventListener('blur', draft.autosave);
    return () => {
      window.removeEventListener('blur', draft.autosave);
      void draft.autosave();
    };
  }, [draft]);
  return { ...draft.fields, draft, error };
}

/** The same for a place in which the writer can cancel: that takes back what was written there, not before. */
export function useRevocableDraft(id: string) {
  const card = useCardDraft(id);
  useEffect(() => void card.draft.finish(), [card.draft]);
  return card;
}
