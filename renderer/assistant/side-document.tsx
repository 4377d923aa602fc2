import { useEffect } from 'react';
import { NovelEditorPane } from '../editor/editor-pane';
import { useWorkspaceStore } from '../state/workspace-store';

/** A document in the dock. It is the one that a tab of the centre shows too, and is loaded when none has it open. */
export function SideDocument({ relPath }: { relPath: string }) {
  const isOpen = useWorkspaceStore((state) => relPath in state.openFiles);
  useEffect(() => {
    if (!isOpen) void useWorkspaceStore.getState().openFile(relPath, false, { activate: false });
  }, [relPath, isOpen]);
  return <NovelEditorPane relPath={relPath} isSecondary />;
}
