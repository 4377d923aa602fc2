import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { BookCard, CardInput } from '#shared/records/cards';
import { isCardDeleted, useCardStore } from '../state/card-store';
import { HELD_BACK_MS, onLeaving } from '../state/held-back-edits';
import { useWorkspaceStore } from '../state/workspace-store';
import { parseTagsInput } from './card-tags';

const fieldsOf = ({ title, content, color, tags }: BookCard) => ({ title, content, color, tags: tags.join(' ') });
type Fields = ReturnType<typeof fieldsOf>;

/**
 * The fields of a card while they are edited. Only what was edited is saved, because the assistant or another window
 * may change the rest meanwhile. When the form disappears in any other way than by `discard`, it is saved, too. Its texts
 * are also saved every few seconds, which `discard` takes back.
 */
export function useCardForm(card: BookCard, initialDraft?: Pick<Fields, 'title' | 'content'>) {
  const [before] = useState(() => fieldsOf(card));
  const [fields, setFields] = useState<Fields>({ ...before, ...initialDraft });
  const [book] = useState(useCardStore.getState);
  /** The fields as they were saved or discarded. Whoever goes on writing makes others. */
  const done = useRef<Fields | null>(null);
  /** What the card held before its texts were saved by themselves. */
  const [former, setFormer] = useState<Partial<Pick<Fields, 'title' | 'content'>>>({});

  const now = fieldsOf(card);
  const isEdited = (field: keyof Fields) =>
    fields[field] !== now[field] && (fields[field] !== before[field] || field in former);
  const edits: Partial<CardInput> = {
    ...(isEdited('title') && { title: fields.title.trim() || card.title.trim() || '未命名卡片' }),
    ...(isEdited('content') && { content: fields.content }),
    ...(isEdited('color') && { color: fields.color }),
    ...(isEdited('tags') && { tags: parseTagsInput(fields.tags) }),
  };
  const isUnsaved = Object.keys(edits).length > 0;
  const store = (change: Partial<CardInput>) =>
    book.upsertCardForBook(book.bookId, book.bookRoot, { id: card.id, ...change, mustExist: true });

  /** Returns why it failed, or null. */
  async function save(): Promise<string | null> {
    if (isUnsaved) {
      const saved = await store(edits);
      if (!saved.ok) return saved.error;
      done.current = fields;
    }
    setFormer({});
    return null;
  }

  const saveRest = useEffectEvent(async () => {
    if (done.current === fields || isCardDeleted(book.bookRoot, card.id)) return true;
    const error = await save();
    if (error) useWorkspaceStore.getState().flashStatus(error);
    return error === null;
  });
  useEffect(() => {
    const forget = onLeaving(saveRest);
    return () => {
      forget();
      void saveRest();
    };
  }, []);

  const saveTexts = useEffectEvent(() => {
    const { title, content } = edits;
    if (done.current === fields || (title === undefined && content === undefined)) return;
    setFormer({
      ...(title !== undefined && { title: now.title }),
      ...(content !== undefined && { content: now.content }),
      ...former,
    });
    void store({ title, content });
  });
  useEffect(() => {
    if (!isUnsaved) return;
    const timer = setInterval(saveTexts, HELD_BACK_MS);
    return () => clearInterval(timer);
  }, [isUnsaved]);

  return {
    fields,
    hasEdits: isUnsaved || Object.keys(former).length > 0,
    title: edits.title ?? card.title,
    content: edits.content ?? card.content,
    edit: (change: Partial<Fields>) => setFields((fields) => ({ ...fields, ...change })),
    save,
    discard() {
      done.current = fields;
      if (Object.keys(former).length > 0) void store(former);
    },
  };
}
