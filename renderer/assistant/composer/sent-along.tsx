/*
 * Draws the chips above the message and the buttons for quick actions, both driven by the excerpts
 * in the draft store. The open document comes from the workspace store, while the switch that
 * includes it belongs to the parent, which also needs it for sending. Removing an excerpt or
 * applying an action goes straight to the draft store, and the chips and buttons follow from its
 * new state. Either part draws nothing when it has nothing to offer.
 */
import { FileText } from '#icon/FileText';
import { Quotes } from '#icon/Quotes';
import { Trash } from '#icon/Trash';
import { X } from '#icon/X';
import { fileNameOf, stripDocExtension } from '#shared/document-file';
import { IconButton } from '../../controls/icon-button';
import { type ExcerptAttachment, sourceFor, useAssistantDraftStore } from '../../state/assistant-draft-store';
import { useEditorPrefsStore } from '../../state/editor-prefs';
import { activeBook, useWorkspaceStore } from '../../state/workspace-store';

/**
 * The parent owns this switch; the chip only shows it and asks for the opposite value.
 */
interface AttachmentChipsProps {
  includeActiveDoc: boolean;
  onIncludeActiveDoc(include: boolean): void;
}

/** What goes along with the message: the open document and the quoted excerpts. */
export function AttachmentChips({ includeActiveDoc, onIncludeActiveDoc }: AttachmentChipsProps) {
  const attachments = useAssistantDraftStore((state) => state.attachments);
  const book = useWorkspaceStore(activeBook);
  // Gives a path only for a document that is open, loaded and free of errors, so no chip promises
  // content that isn't there. Returning the path rather than the buffer means that typing in the
  // document doesn't redraw the chips.
  const relPath = useWorkspaceStore(({ activeRelPath, openFiles }) => {
    const buffer = activeRelPath && openFiles[activeRelPath];
    return buffer && !buffer.loading && !buffer.error ? activeRelPath : null;
  });
  // Reduced to a boolean for the same reason: only the step between saved and unsaved draws anew.
  const isUnsaved = useWorkspaceStore((state) => relPath !== null && state.openFiles[relPath]?.dirty === true);
  const { removeAttachment, clearAttachments } = useAssistantDraftStore.getState();
  // Must stay below the hooks, which React needs in the same order on each render.
  if (!relPath && attachments.length === 0) return null;
  return (
    <div className="composer-with">
      {relPath && (
        <button
          type="button"
          className="chip is-small"
          aria-pressed={includeActiveDoc}
          title={
            includeActiveDoc ? '发送时将附带当前正在编辑的章节内容（点击关闭）' : '已暂停附带当前文档内容（点击开启）'
          }
          onClick={() => onIncludeActiveDoc(!includeActiveDoc)}
        >
          <FileText className="icon" />
          <span className="cut is-path">
            <bdi>{stripDocExtension(relPath)}</bdi>
          </span>
          {isUnsaved && ' · 未保存'}
        </button>
      )}
      {attachments.map((attachment) => (
        <span
          key={attachment.id}
          className="chip is-small"
          title={`${sourceFor(book, attachment)} (${linesOf(attachment)})\n${attachment.text}`}
        >
          <Quotes className="icon" />
          <span className="cut">{fileNameOf(attachment.relPath)}</span> · {linesOf(attachment)}
          <button
            type="button"
            title="移除选区附件"
            aria-label="移除选区附件"
            onClick={() => removeAttachment(attachment.id)}
          >
            <X className="icon" weight="bold" />
          </button>
        </span>
      ))}
      {attachments.length > 1 && <IconButton icon={Trash} title="清空全部选区附件" onClick={clearAttachments} />}
    </div>
  );
}

const linesOf = ({ startLine, endLine }: ExcerptAttachment) =>
  `L${startLine}${endLine > startLine ? `-${endLine}` : ''}`;

/** The writer's own prompts, offered as soon as there is something to apply them to. */
export function QuickActions({ onApplied }: { onApplied(): void }) {
  // Selects whether there are excerpts, not the list, so a second or third one doesn't redraw the
  // buttons.
  const isOffered = useAssistantDraftStore((state) => state.attachments.length > 0);
  const actions = useEditorPrefsStore((prefs) => prefs.selectionQuickActions);
  if (!isOffered || actions.length === 0) return null;
  return (
    <div className="composer-quick">
      {actions.map((action) => (
        <button
          key={action.id}
          type="button"
          className="tool"
          title={action.prompt}
          onClick={() => {
            // The action is applied before the callback, with which the composer moves the focus
            // to the message.
            useAssistantDraftStore.getState().applyQuickAction(action);
            onApplied();
          }}
        >
          {action.label}
        </button>
      ))}
    </div>
  );
}
