import { type FocusEvent, type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { BookCard } from '#shared/records/cards';
import { useRevocableDraft } from '../state/card-draft';
import { handleStopInlineEdit } from './card-actions';
import { showWholeCard } from './focus-requests';

/**
 * The text of a card while it is written on the board. It is saved however the writing ends; only `cancel` brings the
 * former text back.
 */
export function useStickyCardInlineEdit(placementId: string, card: BookCard, prefers: 'title' | 'body') {
  const { title, content, draft, error } = useRevocableDraft(card.id);
  const commit = () => void handleStopInlineEdit(placementId, draft.finish());
  const cancel = () => void handleStopInlineEdit(placementId, draft.discard());
  const root = useRef<HTMLDivElement>(null);
  const titleField = useRef<HTMLInputElement>(null);
  const bodyField = useRef<HTMLTextAreaElement>(null);

  const pressed = useEffectEvent(({ target }: MouseEvent) => {
    if (!root.current?.contains(target as Node)) commit();
  });
  useEffect(() => {
    window.addEventListener('mousedown', pressed, true);
    return () => window.removeEventListener('mousedown', pressed, true);
  }, []);

  // Marked, a title that could not be saved would be gone with the next key.
  const [beginsInTitle] = useState(() => !error && (prefers === 'title' || isFreshCard(card)));
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      showWholeCard(root.current!);
      const field = bodyField.current;
      // Whoever comes here from the title later goes on behind the text, too.
      field?.setSelectionRange(field.value.length, field.value.length);
      if (beginsInTitle) titleField.current?.select();
      else field?.focus();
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
        if (!root.current?.contains(document.activeElement)) commit();
      });
    },
    /** No key reaches the canvas or the shortcuts of the window. */
    onKeyDown(event: KeyboardEvent) {
      event.stopPropagation();
      if (event.key === 'Escape') cancel();
      else if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) commit();
      else if (isOnward(event) && event.target === titleField.current) bodyField.current?.focus();
      else return;
      event.preventDefault();
    },
  };

  return { title, content, draft, commit, cancel, container, titleField, bodyField };
}

/** From the title to the text. The buttons between them would take a space for a press. */
const isOnward = ({ key, shiftKey }: KeyboardEvent) => key === 'Enter' || (key === 'Tab' && !shiftKey);

/** A card that was just made begins with its title. */
const isFreshCard = ({ origin, content, title }: BookCard) =>
  origin.kind === 'manual' && !content.trim() && title.startsWith('新剧情卡 ');
