import type { AssistantSendPayload } from '#shared/records/assistant';
import { sourceFor, useAssistantDraftStore } from '../../state/assistant-draft-store';
import { useAssistantStore } from '../../state/assistant-store';
import { useSettingsStore } from '../../state/settings-store';
import { activeBook, useWorkspaceStore } from '../../state/workspace-store';
import { isCommand } from '../composer/triggers';
import { buildActiveDocumentPayload } from './active-document';
import { flushPendingDocsBeforeAssistantSend } from './flush-documents';

interface SubmitOptions {
  includeActiveDoc: boolean;
  /** Resolves when an input method has chosen its word. A field that changes before breaks it off. */
  untilComposed?(): Promise<unknown> | null;
}

let isSubmitting = false;

/**
 * Sends the draft. It leaves the composer as soon as the conversation shows it, so that the next question can be typed
 * while the answer is written. Resolves then, to true; to false when nothing was sent and the draft has stayed.
 */
export async function submitDraft({ includeActiveDoc, untilComposed }: SubmitOptions): Promise<boolean> {
  const { draftPrompt, mentions, attachments } = useAssistantDraftStore.getState();
  const { runtime, send } = useAssistantStore.getState();
  // Some input methods type “／”.
  const text = draftPrompt.trim().replace(/^／/, '/');
  if (!text || runtime?.busy || isSubmitting) return false;
  isSubmitting = true;
  try {
    const { activeRelPath, ...workspace } = useWorkspaceStore.getState();
    const { settings } = useSettingsStore.getState();
    const book = activeBook(workspace);
    const usedMentions = mentions.filter((path) => text.includes(`@${path}`));
    const isSaved = await flushPendingDocsBeforeAssistantSend({
      activeBookId: book?.id ?? null,
      activeRelPath,
      includeActiveDoc,
      usedMentions,
      manuscriptWriteEnabled: runtime?.manuscriptEditPermission.enabled ?? false,
    });
    if (!isSaved) return false;
    const activeDocument = includeActiveDoc ? buildActiveDocumentPayload(activeRelPath) : null;
    const payload: AssistantSendPayload = {
      ...(book && { bookId: book.id, bookRoot: book.bookRoot, bookTitle: book.title }),
      text,
      mentions: usedMentions,
      attachments: attachments.map((excerpt) => {
        const { startLine, endLine, text } = excerpt;
        return { relPath: sourceFor(book, excerpt), startLine, endLine, text };
      }),
      kbPriorityEnabled: settings?.kbPriorityEnabled !== false,
      ...(activeDocument && { activeDocument }),
    };
    const isTaken = await untilTaken(text, () => send(payload));
    // Commands have no use for excerpts, which wait for the next question.
    const sent = isCommand(text) ? [] : attachments;
    const leave = () => useAssistantDraftStore.getState().removeSent(draftPrompt, sent);
    if (isTaken) void Promise.resolve(untilComposed?.()).then(leave);
    return isTaken;
  } finally {
    isSubmitting = false;
  }
}

/**
 * Resolves to true when the conversation has a new question with this text, long before it is answered. A command may be
 * answered without one. Resolves to false when the back end has not taken the message.
 */
async function untilTaken(text: string, send: () => Promise<boolean>): Promise<boolean> {
  const messages = () => useAssistantStore.getState().runtime?.activeThread.messages ?? [];
  const known = new Set(messages().map(({ id }) => id));
  const isShown = () =>
    messages().some(({ id, role, text: shown }) => role === 'user' && shown === text && !known.has(id));
  let unsubscribe = () => {};
  const shown = new Promise<true>((resolve) => {
    unsubscribe = useAssistantStore.subscribe(() => isShown() && resolve(true));
  });
  const answered = send().then((isAnswered) => isAnswered && (text.startsWith('/') || isShown()));
  const isTaken = await Promise.race([shown, answered]);
  unsubscribe();
  return isTaken;
}
