/*
 * Keeps the text of the message in the draft store and, locally, the trigger at the caret and the
 * highlighted row. An edit sets all three; trigger and book then yield the rows of the popup, and
 * the keys go to the popup while it has rows and otherwise to the message. Picking a row types it
 * into the textarea like a keystroke, so it comes back through the same edit path.
 */
import { type KeyboardEvent, type RefObject, useId, useMemo, useState } from 'react';
import { FileText } from '#icon/FileText';
import { AGENTS_FILENAME, CREATION_LOG_FILENAME } from '#shared/book-folder';
import type { WorkspaceBook } from '#shared/records/workspace';
import { useAssistantDraftStore } from '../../state/assistant-draft-store';
import { normalizeBookCacheKey, useEditorPrefsStore } from '../../state/editor-prefs';
import { useWorkspaceStore } from '../../state/workspace-store';
import { ComposerMentionPopup, type PopupRow } from './mention-popup';
import {
  type MentionCandidate,
  mentionCandidates,
  mentionStart,
  slashCandidates,
  type Trigger,
  triggerAt,
} from './triggers';

interface MessageFieldProps {
  ref: RefObject<HTMLTextAreaElement | null>;
  book: WorkspaceBook | null;
  onSubmit(): void;
}

/** The message, with a popup of commands behind "/" and of the book's files behind "@". */
export function MessageField({ ref, book, onSubmit }: MessageFieldProps) {
  const draft = useAssistantDraftStore((state) => state.draftPrompt);
  const [trigger, setTrigger] = useState<Trigger | null>(null);
  const [highlighted, setHighlighted] = useState(0);
  const popupId = useId();
  // The draft can be emptied in the store without passing through `edit`, which leaves the old
  // trigger behind. An empty draft therefore counts as having none.
  const rows = usePopupRows(draft === '' ? null : trigger, book);
  // Keeps the highlight inside a list that has become shorter. Without rows this is -1, so it may
  // be used only after a check of `rows.length`.
  const at = Math.min(highlighted, rows.length - 1);

  function edit(text: string, caret: number): void {
    useAssistantDraftStore.getState().setDraftPrompt(text);
    setTrigger(triggerAt(text, caret));
    setHighlighted(0);
  }

  /** Types the row into the message, so that the writer can undo it. */
  function pick({ text, relPath }: PopupRow): void {
    const field = ref.current!;
    const caret = field.selectionStart;
    // A file replaces the text from the start of its mention up to the caret, and what follows
    // stays. A command starts at 0 and replaces the whole draft.
    const start = relPath ? mentionStart(draft, caret) : 0;
    field.focus();
    // The caret may have left the name that was being typed.
    if (start >= 0) {
      field.setSelectionRange(start, relPath ? caret : draft.length);
      // Fires an input event, so `edit` stores the new text and may set a trigger again. That is
      // why the trigger is cleared only after this.
      document.execCommand('insertText', false, text);
      if (relPath) useAssistantDraftStore.getState().addMention(relPath);
    }
    setTrigger(null);
  }

  // Gives back the action instead of running it, so that the caller suppresses the browser's
  // default only for keys that have one. Shift+Enter has none without a popup or with it, and so
  // breaks the line. Both arrows wrap round: with 3 rows, up from 0 gives (0 - 1 + 3) % 3 = 2.
  function actionOf(event: KeyboardEvent): (() => void) | undefined {
    const isEnter = event.key === 'Enter' && !event.shiftKey;
    if (rows.length > 0) {
      if (event.key === 'ArrowDown') return () => setHighlighted((at + 1) % rows.length);
      if (event.key === 'ArrowUp') return () => setHighlighted((at - 1 + rows.length) % rows.length);
      if (event.key === 'Tab' || isEnter) return () => pick(rows[at]!);
      if (event.key === 'Escape') return () => setTrigger(null);
    }
    return isEnter ? onSubmit : undefined;
  }

  function handleKeyDown(event: KeyboardEvent): void {
    const act = actionOf(event);
    if (!act) return;
    event.preventDefault();
    act();
  }

  return (
    <>
      {trigger && rows.length > 0 && (
        <ComposerMentionPopup
          id={popupId}
          label={trigger.kind === 'slash' ? '斜杠指令菜单' : '引用本书文件'}
          rows={rows}
          highlighted={at}
          onHighlight={setHighlighted}
          onPick={pick}
        />
      )}
      <textarea
        ref={ref}
        data-question
        rows={2}
        placeholder="向创作助手提问…（/ 指令 · @ 引用）"
        aria-label="消息"
        aria-autocomplete="list"
        aria-controls={rows.length > 0 ? popupId : undefined}
        aria-activedescendant={rows.length > 0 ? `${popupId}-${at}` : undefined}
        value={draft}
        onChange={({ target }) => edit(target.value, target.selectionStart)}
        onKeyDown={handleKeyDown}
      />
    </>
  );
}

function usePopupRows(trigger: Trigger | null, book: WorkspaceBook | null): PopupRow[] {
  const activeBookId = useWorkspaceStore((state) => state.activeBookId);
  const notes = useEditorPrefsStore(
    (prefs) => prefs.bookIndexById[normalizeBookCacheKey(book?.id ?? activeBookId, book?.bookRoot)]?.notes,
  );
  // Keeps the same array between renders until trigger or notes change; the popup scrolls to its
  // highlighted row whenever it gets a new one.
  return useMemo(() => {
    if (!trigger) return [];
    if (trigger.kind === 'slash') {
      return slashCandidates(trigger.query).map(({ cmd, desc, needsArg }) => ({
        icon: <i>/</i>,
        name: cmd.slice(1),
        detail: desc,
        text: needsArg ? `${cmd} ` : cmd,
      }));
    }
    // The two fixed files are put in front below, so they are taken out of the notes here. A file
    // listed twice would give two rows with the same text, which the popup uses as their key.
    const others = (notes ?? []).filter(({ bookRelPath }) => !FIRST_FILES.some((file) => file.relPath === bookRelPath));
    const files = [...FIRST_FILES, ...others.map(({ bookRelPath, title }) => ({ relPath: bookRelPath, title }))];
    return mentionCandidates(files, trigger.query).map(({ relPath, title }) => ({
      icon: <FileText className="icon" />,
      name: title,
      detail: relPath,
      text: `@${relPath} `,
      relPath,
    }));
  }, [trigger, notes]);
}

/**
 * Candidates even when the book has no notes in the index yet.
 */
const FIRST_FILES: readonly MentionCandidate[] = [
  { relPath: AGENTS_FILENAME, title: '本书记忆' },
  { relPath: CREATION_LOG_FILENAME, title: '创作日志' },
];
