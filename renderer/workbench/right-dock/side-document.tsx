import { useEffect } from 'react';
import { useWorkspaceStore } from '../../state/workspace-store';
import { NovelEditorPane } from '../slots';

/** A document beside or above the text. It is the one that a tab shows too, and is loaded when none has it open. */
export function SideDocument({ relPath }: { relPath: string }) {
  const isOpen = useWorkspaceStore((state) => relPath in state.openFiles);
  useEffect(() => {
    if (!isOpen) void useWorkspaceStore.getState().openFile(relPath, false, { activate: false });
  }, [relPath, isOpen]);
  return <NovelEditorPane relPath={relPath} isSecondary />;
}
