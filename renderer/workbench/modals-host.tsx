import { useSettingsStore } from '../state/settings-store';
import { useWorkspaceStore } from '../state/workspace-store';
import {
  CommandPalette,
  CreateDocumentModal,
  DraftRecoveryModal,
  EntityDocModal,
  EvidenceReaderModal,
  ExportBookModal,
  KbReaderModal,
  SettingsModal,
  UnsavedChangesModal,
} from './slots';

/** The dialogs of the main window, each mounted while the stores ask for it. */
export function ModalsHost() {
  const settingsOpen = useSettingsStore((state) => state.modalOpen);
  const shows = useWorkspaceStore;
  return (
    <>
      {shows((state) => state.commandPaletteOpen) && <CommandPalette />}
      {shows((state) => state.createDocModal !== null) && <CreateDocumentModal />}
      {shows((state) => state.unsavedModal !== null) && <UnsavedChangesModal />}
      {shows((state) => state.recoverableDrafts.length > 0) && <DraftRecoveryModal />}
      {settingsOpen && <SettingsModal />}
      {shows((state) => state.evidenceReaderTarget !== null) && <EvidenceReaderModal />}
      {shows((state) => state.kbReaderTarget !== null) && <KbReaderModal />}
      {shows((state) => state.exportModalOpen) && <ExportBookModal />}
      {shows((state) => state.entityModalRelPath !== null) && <EntityDocModal />}
    </>
  );
}
