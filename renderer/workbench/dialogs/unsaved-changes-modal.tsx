import { UnsavedChangesDialog } from '../../controls/dialogs/unsaved-changes-dialog';
import { useOverlayStore } from '../../state/overlay-store';
import { useWorkspaceStore } from '../../state/workspace-store';

/** The dialog of the main window. */
export function UnsavedChangesModal() {
  const modal = useOverlayStore((state) => state.unsavedModal);
  const { resolveUnsavedModal } = useWorkspaceStore.getState();
  return (
    modal && (
      <UnsavedChangesDialog
        open
        {...modal}
        onSaveAll={() => resolveUnsavedModal('save')}
        onDiscardAll={() => resolveUnsavedModal('discard')}
        onCancel={() => resolveUnsavedModal('cancel')}
      />
    )
  );
}
