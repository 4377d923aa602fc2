import './entity-doc-modal.css';
import { useEffect } from 'react';
import { FileText } from '#icon/FileText';
import { SidebarSimple } from '#icon/SidebarSimple';
import { documentTitle, stripDocExtension } from '#shared/document-file';
import { ModalShell } from '../../controls/modal-shell';
import { useWorkspaceStore } from '../../state/workspace-store';
import { NovelEditorPane } from '../slots';

/** A character, a setting or an outline to look up and edit above the chapter; it edits the same text as a tab of the document. */
export function EntityDocModal() {
  const relPath = useWorkspaceStore((state) => state.entityModalRelPath);
  const isOpen = useWorkspaceStore((state) => relPath !== null && relPath in state.openFiles);
  const { openFile, closeEntityDocModal, dockEntityDocToSidebar } = useWorkspaceStore.getState();

  useEffect(() => {
    if (relPath && !isOpen) void openFile(relPath, false, { activate: false });
  }, [relPath, isOpen, openFile]);

  if (!relPath) return null;
  return (
    <ModalShell
      open
      onClose={closeEntityDocModal}
      size="lg"
      icon={<FileText className="icon" />}
      title={documentTitle(relPath)}
      subtitle={stripDocExtension(relPath)}
      headerExtra={
        <button
          type="button"
          className="button is-primary"
          title="将此大纲/人物/设定收拢停靠到右侧栏，边写边看"
          onClick={() => dockEntityDocToSidebar(relPath)}
        >
          <SidebarSimple className="icon is-flipped" />
          收到侧栏
        </button>
      }
      className="entity-doc"
    >
      <NovelEditorPane relPath={relPath} isSecondary />
    </ModalShell>
  );
}
