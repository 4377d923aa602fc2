import type { KbDocContent } from '#shared/records/knowledge';
import type { NumberedParagraph } from '#shared/records/reference';
import { cutText } from '#shared/text/cut';
import { type ExcerptAttachment, focusMessage, useAssistantDraftStore } from '../state/assistant-draft-store';
import { flashStatus } from '../state/overlay-store';
import { usePanelStore } from '../state/panel-store';

const MAX_NOTE_CHARS = 4000;

/** A piece of a source, with the numbers of its first and its last paragraph. */
export type Excerpt = Omit<ExcerptAttachment, 'id' | 'relPath'>;

export const excerptOfNote = ({ content, paragraphCount }: KbDocContent): Excerpt => ({
  startLine: 1,
  endLine: Math.max(1, paragraphCount),
  text: cutText(content, MAX_NOTE_CHARS),
});

/** Null without paragraphs. */
export const excerptOfParagraphs = (paragraphs: readonly NumberedParagraph[]): Excerpt | null =>
  paragraphs.length === 0
    ? null
    : {
        startLine: paragraphs[0]!.ordinal,
        endLine: paragraphs.at(-1)!.ordinal,
        text: paragraphs.map(({ text }) => text).join('\n'),
      };

/** Adds the excerpt to the next question and shows the dock, in which that is written. */
export function quoteToAssistant(source: string, excerpt: Excerpt, done: string): void {
  useAssistantDraftStore.getState().addAttachment({ relPath: source, ...excerpt });
  const { rightSidebarOpen, toggleRightSidebar } = usePanelStore.getState();
  if (!rightSidebarOpen) toggleRightSidebar();
  flashStatus(done);
  // The question must not replace what is selected in a chapter.
  focusMessage();
}

/** Tells the writer whether an excerpt was copied. */
export const flashCopied = (isCopied: boolean, done: string): void => flashStatus(isCopied ? done : '剪贴板写入失败');
