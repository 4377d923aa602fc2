import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { BookCard, CardInput } from '#shared/records/cards';
import { useCardStore } from '../state/card-store';
import { onLeaving } from '../state/held-back-edits';
import { samePathHere } from '../state/workspace-path';
import { useWorkspaceStore } from '../state/workspace-store';
import { parseTagsInput } from './card-tags';

const fieldsOf = ({ title, content, color, tags }: BookCard) => ({ title, content, color, tags: tags.join(' ') });
type Fields = ReturnType<typeof fieldsOf>;

/**
 * The fields of a card while they are edited. Only what was edited is saved, because the assistant or another window
 * may change the rest meanwhile. When the form disappears in any other way than by `discard`, it is saved, too.
 */
export function useCardForm(card: BookCard, initialDraft?: Pick<Fields, 'title' | 'content'>) {
  const [before] = useState(() => fieldsOf(card));
  const [fields, setFields] = useState<Fields>({ ...before, ...initialDraft });
  const [book] = useState(useCardStore.getState);
  const isDone = useRef(false);

  const now = fieldsOf(card);
  const isEdited = (field: keyof Fields) => fields[field] !== before[field] && fields[field] !== now[field];
  const edits: Partial<CardInput> = {
    ...(isEdited('title') && { title: fields.title.trim() || card.title.trim() || '未命名卡片' }),
    ...(isEdited('content') && { content: fields.content }),
    ...(isEdited('color') && { color: fields.color }),
    ...(isEdited('tags') && { tags: parseTagsInput(fields.tags) }),
  };
  const hasEdits = Object.keys(edits).length > 0;

  /** Returns why it failed, or null. */
  async function save(): Promise<string | null> {
    if (!hasEdits) return null;
    const input = { id: card.id, ...edits, mustExist: true };
    const saved = await useCardStore.getState().upsertCardForBook(book.bookId, book.bookRoot, input);
    isDone.current = saved.ok;
    return saved.ok ? null : saved.error;
  }

  const saveRest = useEffectEvent(async () => {
    const { cards, bookRoot } = useCardStore.getState();
    const isDeleted = samePathHere(bookRoot, book.bookRoot) && !cards.some(({ id }) => id === card.id);
    if (isDone.current || isDeleted) return;
    const error = await save();
    if (error) useWorkspaceStore.getState().flashStatus(error);
  });
  useEffect(() => {
    const forget = onLeaving(saveRest);
    return () => {
      forget();
      void saveRest();
    };
  }, []);

  return {
    fields,
    hasEdits,
    title: edits.title ?? card.title,
    content: edits.content ?? card.content,
    edit: (change: Partial<Fields>) => setFields((fields) => ({ ...fields, ...change })),
    save,
    discard() {
      isDone.current = true;
    },
  };
}
