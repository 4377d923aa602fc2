import { join } from 'node:path';
import type { IpcRegistry, Sender } from '../main/ipc';
import type { MainWindowManager } from '../main/windows';
import { DraftRecoveryStore } from '../main/workspace/recovery/drafts';
import { registerSessionIpcHandlers } from '../main/workspace/sessions/session-operations';
import { WorkspaceSessionStore } from '../main/workspace/sessions/sessions';
import { draftFollower } from '../main/workspace/start';
import type { Answer, Channel, Sent } from '../shared/bridge';
import type { AppSettings } from '../shared/records/settings';
import type { RenamePair } from '../shared/records/workspace';

type Handlers = Parameters<IpcRegistry['register']>[0];

/**
 * The crash drafts as the back end keeps them: on the disk, and by its own rules of who is offered which. All that
 * simulated days know of how drafts are asked for and followed is here.
 */
export class CrashDrafts {
  #handlers: Handlers = {};
  readonly #follower;

  constructor(userData: string, windows: MainWindowManager, vault: string) {
    const drafts = new DraftRecoveryStore(join(userData, 'draft-recovery'));
    this.#follower = draftFollower(drafts);
    const ipc = {
      register: (handlers: Handlers) => {
        this.#handlers = handlers;
      },
    } as IpcRegistry;
    const sessions = new WorkspaceSessionStore(join(userData, 'workspace-sessions.json'));
    const settings = { load: () => ({ primaryVaultPath: vault, recentWorkspaces: [] as object[] }) as AppSettings };
    registerSessionIpcHandlers(ipc, { windows, drafts, sessions, settings });
  }

  /** Answers a request of the group `drafts`. */
  answer<C extends Channel>(channel: C, sent: Sent<C>, sender: Sender): Answer<C> {
    return (this.#handlers[channel] as (sent: Sent<C>, sender: Sender) => Answer<C>)(sent, sender);
  }

  /** What the main window is offered in the open workspace. */
  offered(root: string, mainWindow: Sender): { relPath: string; content: string }[] {
    return this.answer('drafts:listForWorkspace', root, mainWindow);
  }

  /** All that is stored for a book, whether it is offered or not. */
  stored = (root: string) => this.#follower.textsOf!(root);

  saved(root: string, { relPath, draftId }: Sent<'file:write'>, pageId: number): void {
    if (draftId) this.#follower.draftSaved!(draftId, join(root, relPath), pageId);
  }

  renamed(root: string, pair: RenamePair): void {
    this.#follower.renamedInWorkspace!(root, [pair]);
  }

  deleted(root: string, relPath: string): void {
    this.#follower.entryDeleted!(root, relPath);
  }

  bookMoved(from: string, to: string): void {
    this.#follower.bookMoved!(from, to);
  }
}
