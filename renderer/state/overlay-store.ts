import { create } from 'zustand';
import type { KbCitation } from '#shared/records/assistant';
import type { ReferenceHit } from '#shared/records/reference';
import type { CloseCheckRequest } from '#shared/records/window';
import type { OpenFileBuffer, SaveFailure } from './open-document';

/** The small dialog that any part of the window may open. */
export type PromptDialogRequest =
  | {
      kind: 'input';
      title: string;
      placeholder?: string;
      defaultValue?: string;
      confirmLabel: string;
      onSubmit: (text: string) => unknown;
    }
  | {
      kind: 'confirm';
      title: string;
      message: string;
      confirmLabel: string;
      danger?: boolean;
      onConfirm: () => unknown;
    };

export interface CreateDocRequest {
  category: string;
  targetDirRelPath?: string;
  targetBookId?: string;
  onCreated?: (relPath: string) => void;
}

/** A document of the reference shelf, and the paragraphs that are looked for. */
export type KbReaderTarget = Pick<
  KbCitation,
  'docId' | 'title' | 'mountName' | 'relPath' | 'docKind' | 'paragraphStart' | 'paragraphEnd'
>;

export interface UnsavedModal {
  title: string;
  message: string;
  saveLabel: string;
  discardLabel: string;
  files: Pick<OpenFileBuffer, 'identity' | 'relPath' | 'name'>[];
  /** Why they could not be saved. */
  error: string | null;
  /** Set when the back end waits for the answer whether this window may close. */
  closing?: CloseCheckRequest;
  /** Does what the writer wanted, once the text is saved or given up. */
  proceed(): unknown;
}

interface Overlays {
  promptDialog: PromptDialogRequest | null;
  createDocModal: CreateDocRequest | null;
  unsavedModal: UnsavedModal | null;
  commandPaletteOpen: boolean;
  exportModalOpen: boolean;
  evidenceReaderTarget: ReferenceHit | null;
  kbReaderTarget: KbReaderTarget | null;
  /** This window may close, and waits until the others may too. */
  quittingLocked: boolean;
  statusMessage: string | null;
  errorMessage: string | null;
  /** Why texts are not saved, as far as the writer has closed that message. */
  closedRefusals: readonly SaveFailure[];
}

/** The dialogs over this window, and its messages to the writer. Whoever needs one puts it into its field. */
export const useOverlayStore = create<Overlays>()(() => ({
  promptDialog: null,
  createDocModal: null,
  unsavedModal: null,
  commandPaletteOpen: false,
  exportModalOpen: false,
  evidenceReaderTarget: null,
  kbReaderTarget: null,
  quittingLocked: false,
  statusMessage: null,
  errorMessage: null,
  closedRefusals: [],
}));

/** Shows a message at the top of the window until the writer closes it; null takes it away. */
export const showError = (errorMessage: string | null) => useOverlayStore.setState({ errorMessage });

/** Opens the small dialog. */
export const askWriter = (promptDialog: PromptDialogRequest) => useOverlayStore.setState({ promptDialog });

let statusTimer: ReturnType<typeof setTimeout> | undefined;

/** How long (ms) slow readers need for a character. */
const READING_MS = 160;

/** Shows a short message in the status bar for a few seconds, and a longer one until it can have been read. */
export function flashStatus(statusMessage: string, ms = 3200): void {
  clearTimeout(statusTimer);
  useOverlayStore.setState({ statusMessage });
  const shownMs = Math.max(ms, statusMessage.length * READING_MS);
  statusTimer = setTimeout(() => useOverlayStore.setState({ statusMessage: null }), shownMs);
}

/** The documents that the dialog lists, and its sentence about them. */
export const listUnsaved = (files: UnsavedModal['files']) => ({
  files,
  message:
    files.length === 1 ? `「${files[0]!.name}」尚有未保存的修改。` : `以下 ${files.length} 个文档尚有未保存的修改：`,
});

/** Opens the dialog for unsaved text. If one is open already, that one stays. */
export function askAboutUnsaved(question: Omit<UnsavedModal, 'message' | 'error'>): void {
  useOverlayStore.setState(({ unsavedModal }) => ({
    unsavedModal: unsavedModal ?? { ...question, ...listUnsaved(question.files), error: null },
  }));
}
