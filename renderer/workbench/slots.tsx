/**
 * What the window shows in each of its places, loaded when it is first shown. A component that is
 * ready takes the place of `empty` on its line:
 * `load(() => import('../board/drawer').then((file) => file.BottomBoardDrawer))`.
 */
import { type FC, lazy, type ReactNode, type Ref, Suspense } from 'react';
import type { WorkspaceBook, WorkspaceSnapshot } from '#shared/records/workspace';
import type { NovelEditorPaneProps } from '../editor/editor-pane';
import { FaultBarrier } from './fault-barrier';

/** `waiting` stands in the place until the component is loaded. */
function load<P extends object>(find: () => Promise<FC<P>>, waiting?: ReactNode): FC<P> {
  const Loaded = lazy(async () => ({ default: await find() })) as FC<P>;
  return (props) => (
    <FaultBarrier>
      <Suspense fallback={waiting}>
        <Loaded {...props} />
      </Suspense>
    </FaultBarrier>
  );
}

const empty = () => null;

const loading = (text: string) => (
  <div className="state" role="status">
    <i className="spinner" />
    {text}
  </div>
);

/* Pages of their own */

/** The window of a single document. */
export const PopoutWindow: FC<{ relPath: string }> = empty;

/** The window of a book's board. */
export const PopoutBoardWindow: FC<{
  initialBookId?: string;
  initialBookRoot?: string;
  initialPageId?: string;
}> = empty;

/* Places of the main window */

export interface FilesTreeHandle {
  revealActiveFile(): void;
  collapseAll(): void;
}

/** The tree of the left sidebar. */
export const SidebarFilesTree: FC<{ ref?: Ref<FilesTreeHandle> }> = load(() =>
  import('../books/files-tree').then((file) => file.SidebarFilesTree),
);

/** Takes the tree's place while there is a search text. */
export const SidebarSearchPanel: FC<{ hideHeaderInput?: boolean }> = load(() =>
  import('../books/search-panel').then((file) => file.SidebarSearchPanel),
);

/** The document tabs. */
export const DockWorkspace: FC = load(
  () => import('./dock-workspace').then((file) => file.DockWorkspace),
  loading('正在载入工作台…'),
);

/** The editor in a document's tab. */
export const NovelEditorPane: FC<NovelEditorPaneProps> = load(() =>
  import('../editor/editor-pane').then((file) => file.NovelEditorPane),
);

/** The relation graph, a tab of its own; it waits behind `loading('正在加载人物与设定关系图谱…')`. */
export const EntityGraphPane: FC = empty;

/** The board drawer with the status bar below it. */
export const BottomBoardDrawer: FC = empty;

/** The board's page tabs in the head of the drawer. */
export const BoardPageTabs: FC<{ activePageId?: string; onSelectPage?: (pageId: string) => void }> = empty;

/** The board itself, in the drawer and in its own window. */
export const BoardDrawerPanel: FC<{
  activePageId?: string;
  snapshot: WorkspaceSnapshot | null;
  activeBook: WorkspaceBook | null;
  activeRelPath: string | null;
  isPopout?: boolean;
  isMaximized?: boolean;
}> = empty;

/** The right dock. `collapsed`, it has no width and stays mounted; `overlay` lets it float over the centre. */
export const RightDockShell: FC<{
  overlay: boolean;
  collapsed: boolean;
  effectiveWidth: number;
}> = empty;

/* Dialogs, each mounted while the store asks for it */

export const CommandPalette: FC = empty;

/** A new chapter, outline, character, setting … */
export const CreateDocumentModal: FC = load(() =>
  import('./create-document-modal').then((file) => file.CreateDocumentModal),
);

/** Save, discard or stay. */
export const UnsavedChangesModal: FC = load(() =>
  import('./unsaved-changes-dialog').then((file) => file.UnsavedChangesModal),
);

/** Drafts that outlived a crash. */
export const DraftRecoveryModal: FC = load(() =>
  import('./draft-recovery-modal').then((file) => file.DraftRecoveryModal),
);

/** The settings. */
export const SettingsModal: FC = empty;

/** A passage of a reference work. */
export const EvidenceReaderModal: FC = empty;

/** A document of a mounted knowledge folder. */
export const KbReaderModal: FC = empty;

/** The book as TXT, EPUB or DOCX. */
export const ExportBookModal: FC = empty;

/** A character, a place … beside the chapter that names it. */
export const EntityDocModal: FC = empty;
