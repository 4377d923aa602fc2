import { useEffect, useMemo } from 'react';
import { createStore, useStore } from 'zustand';
import type { BookCard } from '#shared/records/cards';
import { isCardDeleted, useCardStore } from './card-store';
import { HELD_BACK_MS, onLeaving } from './held-back-edits';
import { flashStatus } from './overlay-store';
import { samePathHere } from './workspace-path';

type Card = Pick<BookCard, 'id' | 'title' | 'content' | 'color' | 'tags'>;
export type CardEdits = Partial<Omit<Card, 'id'>>;

/** The drafts with edits that are not stored yet. Whoever opens such a card again goes on with them. */
const unsaved = new Set<CardDraft>();

onLeaving(async () => {
  const saved = await Promise.all([...unsaved].map((draft) => draft.autosave()));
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
 * others meanwhile. What is refused stays, and is sent again with the next save.
 */
export class CardDraft {
  readonly state = createStore(() => NOTHING);
  /** What the card held before typed edits were stored. */
  #former: CardEdits = {};
  #saving: Promise<boolean> | null = null;
  #pause?: ReturnType<typeof setTimeout>;
  #limit?: ReturnType<typeof setTimeout>;

  constructor(
    readonly key: string,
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
    this.#put({ typed: { ...this.state.getState().typed, ...edits } });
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
    this.#former = {};
    this.#put({ typed: {}, finished: { ...this.state.getState().finished, ...edits } });
    return this.#save();
  }

  #put(change: Partial<typeof NOTHING>): void {
    unsaved.add(this);
    this.state.setState(change);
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
    this.#former = { ...unlike({ ...card, ...finished }, typed), ...this.#former };
    const answer = isEmpty(edits) ? { ok: true as const, card } : await this.store(edits);
    const now = this.state.getState();
    if (!answer.ok) {
      this.state.setState({ typed: { ...now.finished, ...now.typed }, finished: {}, error: answer.error });
      return false;
    }
    if (now.typed === typed && now.finished === finished) unsaved.delete(this);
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

/** The draft of a card of the current book, or without an id of a new one. It stays with that book. */
export function draftOf(id = ''): CardDraft {
  const { bookId, bookRoot, upsertCardForBook } = useCardStore.getState();
  const key = `${bookRoot}\n${id}`;
  const begun = [...unsaved].find((draft) => draft.key === key);
  if (begun) return begun;

  let card: Card = { id, title: '', content: '', color: 'yellow', tags: [] };
  function now() {
    const { bookRoot: inView, cards } = useCardStore.getState();
    if (samePathHere(inView, bookRoot)) card = cards.find((each) => each.id === card.id) ?? card;
    return card;
  }
  async function store(edits: CardEdits) {
    const { id } = card;
    // Words for a deleted card have nowhere to go.
    if (id && isCardDeleted(bookRoot, id)) return { ok: true as const, card: { ...card, ...edits } };
    const input = id ? { id, ...edits, mustExist: true } : { title: '灵感便签', ...edits };
    const stored = await upsertCardForBook(bookId, bookRoot, input);
    if (stored.ok) card = stored.card;
    else flashStatus(stored.error);
    return stored;
  }
  return new CardDraft(key, now, store);
}

/** The fields of a card as the writer sees them. They are saved when the component disappears. */
export function useCardDraft(id?: string) {
  const bookRoot = useCardStore((state) => state.bookRoot);
  const draft = useMemo(() => draftOf(id), [bookRoot, id]);
  // The fields that nobody writes in show what comes from elsewhere.
  useCardStore(draft.now);
  const { error } = useStore(draft.state);
  useEffect(() => () => void draft.autosave(), [draft]);
  return { ...draft.fields, draft, error };
}
