import { type FocusEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { BookCard } from '#shared/records/cards';
import { isCardDeleted, useCardStore } from '../state/card-store';
import { HELD_BACK_MS, onLeaving } from '../state/held-back-edits';
import { type CardDraft, shownPage, useStorylineCanvasState } from './canvas-state';
import { flashStatus, handleStartInlineEdit, handleStopInlineEdit, handleUpdateCard } from './card-actions';

/** Texts that could not be saved, by the placement on which they were written. The next edit there goes on with them. */
const unsaved = new Map<string, CardDraft>();

/**
 * The text of a card while it is written on the board. It is saved every few seconds and however the writing ends, in
 * the book in which it was begun; only `cancelAndExit` brings the former text back. When it cannot be saved, the card
 * opens again with it.
 */
export function useStickyCardInlineEdit(placementId: string, card: BookCard, prefers: 'title' | 'body') {
  const [draft, setDraft] = useState(() => unsaved.get(placementId) ?? { title: card.title, content: card.content });
  const root = useRef<HTMLDivElement>(null);
  const titleField = useRef<HTMLInputElement>(null);
  const bodyField = useRef<HTMLTextAreaElement>(null);

  const [edit] = useState(() => {
    const { bookId, bookRoot } = useCardStore.getState();
    let latest = draft;
    /** What the card holds, as far as this edit knows. The card's own text may have been changed elsewhere. */
    let sent: CardDraft = { title: card.title, content: card.content };
    let isCancelled = false;
    let timer: ReturnType<typeof setTimeout> | undefined;

    /**
     * Does nothing when there is nothing new. The writing may go on afterwards. Resolves to false when the text could
     * not be saved.
     */
    async function commit(): Promise<boolean> {
      clearTimeout(timer);
      timer = undefined;
      if (isCancelled) return true;
      unsaved.delete(placementId);
      const written = latest;
      const before = sent;
      const title = written.title.trim() || before.title || '未命名卡片';
      const { content } = written;
      // Other fields may have been changed elsewhere meanwhile, so they are left out.
      const edited = {
        ...(title !== before.title && { title }),
        ...(content !== before.content && { content }),
      };
      if (Object.keys(edited).length === 0) return true;
      if (isCardDeleted(bookRoot, card.id)) return true;
      sent = { title, content };
      const saved = await handleUpdateCard({ bookId, bookRoot }, { id: card.id, ...edited });
      if (saved.ok) return true;
      sent = before;
      unsaved.set(placementId, written);
      flashStatus(saved.error);
      const isFree = useStorylineCanvasState.getState().inlineEditPlacementId === null;
      if (isFree && shownPage()?.placements.some(({ id }) => id === placementId)) handleStartInlineEdit(placementId);
      return false;
    }

    return {
      type(change: Partial<CardDraft>) {
        latest = { ...latest, ...change };
        setDraft(latest);
        timer ??= setTimeout(commit, HELD_BACK_MS);
      },
      commit,
      commitAndExit() {
        void commit();
        handleStopInlineEdit(placementId);
      },
      cancelAndExit() {
        latest = { title: card.title, content: card.content };
        void commit();
        isCancelled = true;
        handleStopInlineEdit(placementId);
      },
      /** What the large editor goes on with. */
      carried: (): CardDraft => ({ title: latest.title.trim() || card.title || '未命名卡片', content: latest.content }),
    };
  });

  useEffect(() => {
    const forget = onLeaving(edit.commit);
    const pressed = ({ target }: MouseEvent) => {
      if (!root.current?.contains(target as Node)) edit.commitAndExit();
    };
    window.addEventListener('mousedown', pressed, true);
    return () => {
      forget();
      window.removeEventListener('mousedown', pressed, true);
      void edit.commit();
    };
  }, [edit]);

  const [beginsInTitle] = useState(() => prefers === 'title' || isFreshCard(card));
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      if (beginsInTitle) return titleField.current?.select();
      const field = bodyField.current;
      field?.focus();
      field?.setSelectionRange(field.value.length, field.value.length);
    });
    return () => cancelAnimationFrame(frame);
  }, [beginsInTitle]);

  const blurCheck = useRef(0);
  useEffect(() => () => cancelAnimationFrame(blurCheck.current), []);

  /** For the element around the fields and their buttons. */
  const container = {
    ref: root,
    onBlur(_: FocusEvent) {
      cancelAnimationFrame(blurCheck.current);
      blurCheck.current = requestAnimationFrame(() => {
        if (!root.current?.contains(document.activeElement)) edit.commitAndExit();
      });
    },
    /** No key reaches the canvas or the shortcuts of the window. */
    onKeyDown(event: KeyboardEvent) {
      event.stopPropagation();
      if (event.nativeEvent.isComposing) return;
      if (event.key === 'Escape') edit.cancelAndExit();
      else if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) edit.commitAndExit();
      else if (isOnward(event) && event.target === titleField.current) bodyField.current?.focus();
      else return;
      event.preventDefault();
    },
  };

  return { draft, ...edit, container, titleField, bodyField };
}

/** From the title to the text. The buttons between them would take a space for a press. */
const isOnward = ({ key, shiftKey }: KeyboardEvent) => key === 'Enter' || (key === 'Tab' && !shiftKey);

/** A card that was just made begins with its title. */
const isFreshCard = ({ origin, content, title }: BookCard) =>
  origin.kind === 'manual' && !content.trim() && title.startsWith('新剧情卡 ');
