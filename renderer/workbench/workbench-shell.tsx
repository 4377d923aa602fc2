import './workbench-shell.css';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { WarningCircle } from '#icon/WarningCircle';
import { X } from '#icon/X';
import { BookshelfHomeView } from '../books/home-view';
import { useEditorPrefsStore } from '../state/editor-prefs';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { useActiveBookContextSync } from './book-context';
import { FaultBarrier } from './fault-barrier';
import { FocusModeHud } from './focus-hud';
import { useWorkbenchGlobalShortcuts } from './global-shortcuts';
import { MainArea } from './main-area';
import { WorkbenchModalsHost } from './modals-host';
import { pagePlatform } from './platform';
import { useWorkbenchSessionPersistence } from './session-persistence';
import { TopHeaderBar } from './top-header-bar';
import { useWorkbenchIpcSubscriptions } from './window-events';

/** The page of the main window. */
export function WorkbenchShell() {
  const hasWorkspace = useWorkspaceStore((state) => state.snapshot !== null);
  const isHome = useWorkspaceStore((state) => state.viewMode === 'home') || !hasWorkspace;
  const focusMode = useWorkspaceStore((state) => state.focusMode);
  const book = useWorkspaceStore(activeBook);
  const searchInput = useRef<HTMLInputElement>(null);

  useActiveBookContextSync(book?.id ?? null, book?.bookRoot ?? null, book?.title ?? null);
  useWorkbenchIpcSubscriptions();
  useWorkbenchSessionPersistence();
  useWorkbenchGlobalShortcuts(searchInput);
  useStoredPreferences();

  return (
    <div className={`window is-platform-${pagePlatform()} ${focusMode && !isHome ? 'is-focus-mode' : ''}`}>
      {(!focusMode || isHome) && <TopHeaderBar />}
      <ErrorBanner />
      {isHome && (
        <FaultBarrier>
          <BookshelfHomeView />
        </FaultBarrier>
      )}
      {hasWorkspace && <MainArea isHome={isHome} focusMode={focusMode} searchInput={searchInput} />}
      {focusMode && !isHome && <FocusModeHud activeBook={book} />}
      <WorkbenchModalsHost />
      <QuitLock />
    </div>
  );
}

/** The editors follow the stored preferences. */
function useStoredPreferences(): void {
  const expansionPrefs = useWorkspaceStore((state) => state.settings?.expansionPrefs);
  useEffect(() => {
    if (expansionPrefs) useEditorPrefsStore.getState().syncFromAppSettings(expansionPrefs);
  }, [expansionPrefs]);
}

function ErrorBanner() {
  const message = useWorkspaceStore((state) => state.errorMessage);
  return (
    message && (
      <div className="banner is-error window-banner" role="alert">
        <WarningCircle className="icon" />
        <span>{message}</span>
        <button
          type="button"
          className="tool"
          title="关闭错误提示"
          aria-label="关闭错误提示"
          onClick={useWorkspaceStore.getState().clearError}
        >
          <X className="icon" />
        </button>
      </div>
    )
  );
}

/** This window may close; until the others have agreed, nothing more is written into it. */
function QuitLock() {
  const locked = useWorkspaceStore((state) => state.quittingLocked);
  return locked && <LockDialog />;
}

function LockDialog() {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const element = dialog.current!;
    element.showModal();
    return () => element.close();
  }, []);
  return (
    <dialog
      ref={dialog}
      className="quit-lock"
      aria-label="退出"
      onCancel={(event) => event.preventDefault()}
      onKeyDown={(event) => event.preventDefault()}
    >
      <p role="status">
        <i className="spinner" />
        正在等待其他窗口确认退出…
      </p>
    </dialog>
  );
}
