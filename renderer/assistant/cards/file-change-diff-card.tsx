import './cards.css';
import { useMemo, useRef, useState } from 'react';
import { ArrowCounterClockwise } from '#icon/ArrowCounterClockwise';
import { CaretDown } from '#icon/CaretDown';
import { CaretRight } from '#icon/CaretRight';
import { FileText } from '#icon/FileText';
import { BOARD_CONFIG_FILENAME, BOOK_CONFIG_DIR, CARDS_CONFIG_FILENAME } from '#shared/book-folder';
import type { FileChange } from '#shared/records/assistant';
import { DiffLines } from '../../controls/diff-lines';
import { IconButton } from '../../controls/icon-button';
import { useAssistantStore } from '../../state/assistant-store';
import { newestOnly } from '../../state/bridge';
import { usePanelStore } from '../../state/panel-store';
import { saveWholeDocument, useWorkspaceStore } from '../../state/workspace-store';
import { buildInlineDiffRows } from './inline-diff';

interface FileChangeDiffCardProps {
  change: FileChange;
  /** An answer is being written, so that nothing can be taken back. */
  busy?: boolean;
}

/** A file that the assistant has written: what changed in it, and the way back. */
export function FileChangeDiffCard({ change, busy = false }: FileChangeDiffCardProps) {
  const { changeId, relPath, addedLines, removedLines, diffLines, undone, summary } = change;
  const panel = PANELS[relPath];
  // The records behind a panel say less to a writer than the summary. Unfolded, those of a few cards hide the answer.
  const [expanded, setExpanded] = useState(!undone && !panel);
  /** How many later changes of the file would be taken back too. The writer is asked about them. */
  const [confirmLaterCount, setConfirmLaterCount] = useState<number | null>(null);
  const [undoing, setUndoing] = useState(false);
  const [newestCount] = useState(newestOnly);
  /** Takes the focus from the buttons that go away. */
  const toggle = useRef<HTMLButtonElement>(null);
  // Comparing the lines takes a moment. So it waits until somebody looks, and is done once: a change stays as it is,
  // though it comes anew with each state of the assistant.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  const rows = useMemo(() => (expanded ? buildInlineDiffRows(diffLines) : []), [expanded, changeId]);

  function closeQuestion(): void {
    // A press leaves the caret where the writer goes on. Another panel may have taken the dock meanwhile.
    if (toggle.current?.closest('.change:focus-within')) toggle.current.focus();
    setConfirmLaterCount(null);
  }

  async function undo(includeLater: boolean): Promise<void> {
    closeQuestion();
    setUndoing(true);
    // What was typed since must be in the file, which then counts as changed by hand and stays as it is.
    await saveTyped(relPath);
    await useAssistantStore.getState().undoCheckpoint(changeId, includeLater);
    // What was typed while the assistant changed the file belongs to the text from before.
    await saveTyped(relPath);
    setUndoing(false);
  }

  async function askAndUndo(): Promise<void> {
    // A double click asks twice, and takes back once.
    const isNewest = newestCount();
    const later = await useAssistantStore.getState().countLaterChanges(changeId);
    if (!isNewest()) return;
    if (later > 0) setConfirmLaterCount(later);
    else await undo(false);
  }

  return (
    <section className={`change ${undone ? 'is-undone' : ''}`} aria-label={`文件改动 ${relPath}`}>
      <header className="change-head">
        <IconButton
          ref={toggle}
          icon={expanded ? CaretDown : CaretRight}
          weight="bold"
          title={expanded ? '折叠差异' : '展开差异'}
          aria-expanded={expanded}
          onClick={() => setExpanded(!expanded)}
        />
        <FileText className="icon" />
        <button
          type="button"
          className={`change-path cut ${panel ? '' : 'is-path'}`}
          title={panel?.title ?? `在主编辑器中打开 ${relPath}`}
          onClick={panel?.open ?? (() => open(relPath))}
        >
          <bdi>{(panel && summary) || relPath}</bdi>
        </button>
        <b className="change-added">+{addedLines}</b>
        <b className="change-removed">-{removedLines}</b>
        {undone ? (
          <span className="tag is-plain">已撤回</span>
        ) : (
          <button
            type="button"
            className="tool"
            title="撤回此次文件修改"
            disabled={busy || undoing}
            onClick={() => void askAndUndo()}
          >
            <ArrowCounterClockwise className="icon" />
            {undoing ? '撤回中…' : '撤回'}
          </button>
        )}
      </header>
      {confirmLaterCount !== null && (
        <div className="change-ask" role="alert">
          <span>
            该文件在此之后还有 <b>{confirmLaterCount}</b> 次修改，将按逆序一并撤回？
          </span>
          <button type="button" className="button is-danger" onClick={() => void undo(true)}>
            确认逆序撤回
          </button>
          <button type="button" className="button" onClick={closeQuestion}>
            取消
          </button>
        </div>
      )}
      {rows.length > 0 && <DiffLines rows={rows} label={`${relPath} 的差异`} />}
    </section>
  );
}

/** Where the writer sees the files that are no documents. */
const PANELS: Record<string, { title: string; open(): void }> = {
  [`${BOOK_CONFIG_DIR}/${BOARD_CONFIG_FILENAME}`]: {
    title: '打开白板',
    open: () => usePanelStore.setState({ bottomDrawerOpen: true }),
  },
  [`${BOOK_CONFIG_DIR}/${CARDS_CONFIG_FILENAME}`]: {
    title: '打开卡片盒',
    open: () => usePanelStore.getState().openRightRailTab('cards'),
  },
};

function open(relPath: string): void {
  const { snapshot, jumpToDocumentLocation } = useWorkspaceStore.getState();
  if (snapshot) void jumpToDocumentLocation(inWorkspace(relPath), {});
}

async function saveTyped(relPath: string): Promise<void> {
  const path = inWorkspace(relPath);
  const document = useWorkspaceStore.getState().openFiles[path];
  if (document?.dirty || document?.saving) await saveWholeDocument(path);
}

/** While an answer is written, another book may be open than the one whose file this is. */
function inWorkspace(relPath: string): string {
  const isVault = useWorkspaceStore.getState().snapshot?.mode === 'vault';
  return isVault ? `${useAssistantStore.getState().runtime?.bookId}/${relPath}` : relPath;
}
