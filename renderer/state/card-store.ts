import { create } from 'zustand';
import type { PushedEvents } from '#shared/events';
import type { BookCard, CardExportRequest, CardExportResult, CardInput } from '#shared/records/cards';
import { answered, newestOnly, onlyForward } from './bridge';
import {
  allocateFloatingPosition,
  clampFloatingPosition,
  type FloatingPosition,
  MAX_FLOATING_CARDS,
} from './floating-cards';
import { samePathHere } from './workspace-path';

/** The type of a card that is dragged between views. */
export const CARD_DND_MIME = 'application/x-quilvane-card';

interface CardFields {
  bookId: string | null;
  bookRoot: string | null;
  cards: BookCard[];
  loading: boolean;
  error: string | null;
  /** In the order they were pinned, `MAX_FLOATING_CARDS` at most. */
  floatingCardIds: string[];
  /** Outlives unpinning, so that a card returns to its place. */
  floatingPositions: Record<string, FloatingPosition>;
}

/**
 * Changes work on the shown book unless they name another. Refused, they answer null or false and
 * `error` tells why; so they do, without an error, when another book came into view meanwhile.
 */
interface CardActions {
  loadCards(bookId: string, bookRoot: string): Promise<void>;
  upsertCard(input: CardInput): Promise<BookCard | null>;
  upsertCardForBook(
    bookId: string | null,
    bookRoot: string | null,
    input: CardInput,
  ): Promise<{ ok: true; card: BookCard } | { ok: false; error: string }>;
  deleteCard(id: string): Promise<boolean>;
  exportCardToMd(card: string | CardExportRequest, targetDir?: string): Promise<CardExportResult | null>;
  applyRemoteCardsChanged(event: Pick<PushedEvents['cards:changed'], 'bookRoot' | 'collection'>): void;
  /** Follows the back end; answers how to stop. */
  initCardsSubscription(): () => void;
  pinFloatingCard(id: string): 'already' | 'limit' | 'pinned';
  unpinFloatingCard(id: string): void;
  toggleFloatingCard(id: string): 'unpinned' | 'limit' | 'pinned';
  setFloatingPosition(id: string, position: FloatingPosition): void;
  clearCards(): void;
}

const EMPTY: CardFields = {
  bookId: null,
  bookRoot: null,
  cards: [],
  loading: false,
  error: null,
  floatingCardIds: [],
  floatingPositions: {},
};

/** The card box of the book that the window shows, and the cards that float over the workbench. */
export const useCardStore = create<CardFields & CardActions>()((set, get) => {
  const newestLoad = newestOnly();
  const forward = onlyForward();

  const isShown = (bookRoot: string) => samePathHere(bookRoot, get().bookRoot);

  const show = (cards: BookCard[]) =>
    set(({ floatingCardIds }) => {
      const exists = new Set(cards.map(({ id }) => id));
      const pinned = floatingCardIds.filter((id) => exists.has(id)).slice(0, MAX_FLOATING_CARDS);
      return { cards, floatingCardIds: pinned, error: null };
    });

  /** The bridge and the shown book as requests name it. */
  function shownBook() {
    const api = globalThis.novelApi?.cards;
    const { bookId, bookRoot } = get();
    return api && bookId && bookRoot ? { api, book: { bookId, bookRoot } } : null;
  }

  return {
    ...EMPTY,

    async loadCards(bookId, bookRoot) {
      const api = globalThis.novelApi?.cards;
      if (!api) return;
      const isNewest = newestLoad();
      const isNewer = forward();
      set({ ...(!isShown(bookRoot) && EMPTY), bookId, bookRoot, loading: true, error: null });
      const answer = await answered(api.list({ bookId, bookRoot }));
      if (!isNewest()) return;
      set({ loading: false });
      if (!answer.ok) set({ error: answer.error });
      else if (isNewer()) show(answer.data.cards);
    },

    async upsertCard(input) {
      const { bookId, bookRoot } = get();
      if (!shownBook()) return null;
      const answer = await get().upsertCardForBook(bookId, bookRoot, input);
      return answer.ok && isShown(bookRoot!) ? answer.card : null;
    },

    async upsertCardForBook(bookId, bookRoot, input) {
      const api = globalThis.novelApi?.cards;
      if (!api || !bookId || !bookRoot) return { ok: false, error: '卡片服务暂不可用' };
      const isNewer = forward();
      const answer = await answered(api.upsert({ bookId, bookRoot, input }));
      if (!answer.ok) {
        if (isShown(bookRoot)) set({ error: answer.error });
        return answer;
      }
      if (isShown(bookRoot) && isNewer()) show(answer.data.collection.cards);
      return { ok: true, card: answer.data.card };
    },

    async deleteCard(id) {
      const shown = shownBook();
      if (!shown) return false;
      const isNewer = forward();
      const answer = await answered(shown.api.delete({ ...shown.book, id }));
      if (!isShown(shown.book.bookRoot)) return false;
      if (!answer.ok) {
        set({ error: answer.error });
        return false;
      }
      if (isNewer()) show(answer.data.collection.cards);
      const { [id]: _, ...floatingPositions } = get().floatingPositions;
      set({ floatingPositions });
      return answer.data.deleted;
    },

    async exportCardToMd(card, targetDir) {
      const shown = shownBook();
      if (!shown) return null;
      const request = typeof card === 'string' ? { cardId: card, targetDir } : card;
      const isNewer = forward();
      const answer = await answered(shown.api.exportToMd({ ...shown.book, ...request }));
      if (!isShown(shown.book.bookRoot)) return null;
      if (!answer.ok) {
        set({ error: answer.error });
        return null;
      }
      set({ error: null });
      if (answer.data.collection && isNewer()) show(answer.data.collection.cards);
      return answer.data;
    },

    applyRemoteCardsChanged({ bookRoot, collection }) {
      if (isShown(bookRoot) && forward()()) show(collection.cards);
    },

    initCardsSubscription: () => globalThis.novelApi?.onCardsChanged(get().applyRemoteCardsChanged) ?? (() => {}),

    pinFloatingCard(id) {
      const { floatingCardIds: pinned, floatingPositions: positions } = get();
      if (pinned.includes(id)) return 'already';
      if (pinned.length >= MAX_FLOATING_CARDS) return 'limit';
      get().setFloatingPosition(id, positions[id] ?? allocateFloatingPosition(pinned, positions));
      set({ floatingCardIds: [...pinned, id] });
      return 'pinned';
    },

    unpinFloatingCard: (id) =>
      set(({ floatingCardIds }) => ({ floatingCardIds: floatingCardIds.filter((pinned) => pinned !== id) })),

    toggleFloatingCard(id) {
      const pinned = get().pinFloatingCard(id);
      if (pinned !== 'already') return pinned;
      get().unpinFloatingCard(id);
      return 'unpinned';
    },

    setFloatingPosition: (id, position) =>
      set(({ floatingPositions }) => ({
        floatingPositions: { ...floatingPositions, [id]: clampFloatingPosition(position) },
      })),

    clearCards() {
      newestLoad();
      set(EMPTY);
    },
  };
});
