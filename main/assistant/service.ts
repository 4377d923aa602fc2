import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import {
  type AssistantScope,
  type AssistantSendPayload,
  type BookRuntimeState,
  type FileChange,
  GLOBAL_BOOK_KEY,
  type ModeSpec,
  type SaveModePayload,
} from '#shared/records/assistant';
import type { RenamePair } from '#shared/records/workspace';
import { trimmedText } from '#shared/values';
import { SandboxError } from '../errors';
import type { WriteSnapshot } from '../files';
import { followUp } from '../follow-up';
import type { MainWindowManager } from '../windows';
import { announceChange } from './book-changes';
import { resolveIntegrityKey } from './checkpoints';
import { handleAssistantSlashCommand } from './commands';
import { BookEntries, SESSION_LOST } from './entries';
import type { BookEntry, Emit, RunningTurn } from './entry';
import { beginTurn, closeAgent, settlePermissions } from './entry-state';
import type { AssistantServices } from './given';
import { applyEntryManuscriptPermission, ManuscriptPermissionStore } from './manuscript-permission';
import { buildEntryToolExecutionContext, type CreateToolContext } from './mcp';
import { AssistantModeStore } from './modes';
import { inRounds } from './rounds';
import { prepareRuntimeState, promptsOf } from './runtime-state';
import { executeAssistantTurn } from './turn';

const MAX_MESSAGE_CHARS = 16_000;

interface AssistantOptions {
  services: AssistantServices;
  windows: MainWindowManager;
  /** Returns the book that the scope names, if the assistant may work on it now. */
  authorize(scope: AssistantScope): AssistantScope | null;
}

interface Signed {
  integrityKey: Buffer;
  /** To be awaited before something may be signed. */
  keepKey(): Promise<void>;
  permissions: ManuscriptPermissionStore;
  isMakeshift?: boolean;
}

/**
 * The writing assistant: one conversation partner for each book, and one without a book. For each of them either one
 * answer is written at a time, or one change is made to its conversations. Different books don't wait for each other.
 */
export class AssistantService {
  readonly #entries: BookEntries;
  readonly #modes: AssistantModeStore;
  readonly #permissionsPath: string;
  #signed: Promise<Signed> | null = null;
  /** The book that the main window shows. */
  #activeBookKey = GLOBAL_BOOK_KEY;

  constructor(private readonly options: AssistantOptions) {
    const { userData } = options.services;
    this.#entries = new BookEntries(userData);
    this.#modes = new AssistantModeStore(join(userData, 'assistant-modes.json'));
    this.#permissionsPath = join(userData, 'manuscript-permissions.json');
  }

  emit: Emit = (event) => this.options.windows.mainWindow?.send('assistant:event', event);

  async getState(scope: AssistantScope): Promise<BookRuntimeState> {
    const entry = await this.#resolve(scope);
    this.#activeBookKey = entry.bookKey;
    return this.#stateOf(entry);
  }

  /** While another book is being answered that one stays active, and the window is told to come back for this one. */
  async setBookScope(scope: AssistantScope): Promise<BookRuntimeState> {
    const entry = await this.#resolve(scope);
    const active = this.#entries.get(this.#activeBookKey);
    if (active?.turn) active.turn.pendingScopeSync = active !== entry;
    if (active?.turn?.pendingScopeSync) return this.#showState(active);
    this.#activeBookKey = entry.bookKey;
    return this.#stateOf(entry);
  }

  newThread(scope: AssistantScope, title?: string): Promise<BookRuntimeState> {
    return this.#changeIdle(scope, '新建会话', (entry) => {
      entry.store.createThread({ title });
      entry.sessionManuscriptWriteAllowed = false;
      entry.lastError = null;
    });
  }

  selectThread(scope: AssistantScope, threadId: string): Promise<BookRuntimeState> {
    return this.#changeIdle(scope, '切换会话', (entry) => {
      withdrawAtSwitch(entry, () => entry.store.selectThread(threadId));
      entry.lastError = null;
    });
  }

  deleteThread(scope: AssistantScope, threadId: string): Promise<BookRuntimeState> {
    return this.#changeIdle(scope, '删除会话', (entry) =>
      withdrawAtSwitch(entry, () => entry.store.deleteThread(threadId)),
    );
  }

  async renameThread(scope: AssistantScope, threadId: string, title: string): Promise<BookRuntimeState> {
    const entry = await this.#resolve(scope);
    entry.store.renameThread(threadId, title);
    return this.#showState(entry);
  }

  listModes = (): ModeSpec[] => this.#modes.listModes();

  saveMode(payload: SaveModePayload): ModeSpec {
    const saved = this.#modes.saveMode(payload);
    this.#followModes();
    return saved;
  }

  deleteMode(modeId: string): boolean {
    const isDeleted = this.#modes.deleteCustomMode(modeId);
    if (isDeleted) this.#followModes();
    return isDeleted;
  }

  resetBuiltinMode(modeId?: string): ModeSpec[] {
    const modes = this.#modes.resetBuiltinMode(modeId);
    this.#followModes();
    return modes;
  }

  async setMode(scope: AssistantScope, modeId: string): Promise<BookRuntimeState> {
    const mode = this.#modes.getMode(modeId);
    if (!mode) throw new Error(`找不到指定的创作模式: ${modeId}`);
    return this.#changeIdle(scope, '切换创作模式', ({ store }) => {
      store.getActiveThread().modeId = mode.id;
      store.saveThread();
    });
  }

  setManuscriptEditPermission(
    scope: AssistantScope,
    enabled: boolean,
    permissionScope: 'session' | 'book' = 'session',
  ): Promise<BookRuntimeState> {
    return this.#changeIdle(scope, '调整正文编辑权限', async (entry) => {
      const { permissions, keepKey } = await this.#openSigned();
      await keepKey();
      await applyEntryManuscriptPermission(entry, enabled, permissionScope, permissions);
    });
  }

  async countLaterChanges(scope: AssistantScope, changeId: string): Promise<number> {
    return (await this.#resolve(scope)).ledger.countLaterActiveChanges(changeId);
  }

  async undoCheckpoint(scope: AssistantScope, changeId: string, includeLater: boolean): Promise<BookRuntimeState> {
    const entry = await this.#resolve(scope);
    if (entry.turn) throw new Error('请先停止当前生成的对话，再执行撤回操作');
    if (!entry.adapter) throw new SandboxError('NO_BOOK_SELECTED', '当前未绑定作品目录，无法撤回文件修改');
    const { relPath } = entry.ledger.undoCheckpoint(changeId, includeLater, entry.adapter);
    announceChange(this.options.windows, entry, relPath);
    // It would go on in the belief that its change still stands.
    await closeAgent(entry);
    return this.#showState(entry);
  }

  async stop(scope: AssistantScope): Promise<boolean> {
    const { turn, agent } = await this.#resolve(scope);
    if (!turn) return false;
    turn.controller.abort(new Error('作者已停止本轮输出'));
    if (agent) followUp('stopping an agent', () => agent.client.cancel(agent.sessionId));
    settlePermissions(turn);
    return true;
  }

  async respondPermission(scope: AssistantScope, id: string, optionId: string): Promise<boolean> {
    const { turn } = await this.#resolve(scope);
    const pending = turn?.permissions.get(id);
    if (!turn || !pending) return false;
    const isOffered = pending.options.some((option) => option.optionId === optionId);
    pending.resolve(isOffered ? { outcome: 'selected', optionId } : { outcome: 'cancelled' });
    turn.permissions.delete(id);
    this.emit({ bookKey: turn.bookKey, type: 'permission', permissions: promptsOf(turn) });
    return true;
  }

  /** Resolves when the answer has ended. How it failed stands in the state; only a refused message rejects. */
  async send(payload: AssistantSendPayload): Promise<BookRuntimeState> {
    const { permissions, keepKey } = await this.#openSigned();
    await keepKey();
    const entry = await this.#resolve(payload);
    this.#activeBookKey = entry.bookKey;
    if (entry.turn || entry.mutating) {
      throw new Error('当前作品助手正在生成回复或切换状态，请稍候或点击停止');
    }
    const text = trimmedText(payload.text);
    if (!text || text.length > MAX_MESSAGE_CHARS) throw new Error('请输入 1 至 16000 字的消息内容');
    const requestId = trimmedText(payload.requestId) ?? randomUUID();
    const turn = beginTurn(entry, requestId, payload);
    try {
      const { threadId } = payload;
      if (threadId && threadId !== entry.store.getActiveThread().id) {
        await closeAgent(entry);
        withdrawAtSwitch(entry, () => entry.store.selectThread(threadId));
      }
      const answered = text.startsWith('/') ? await this.#runCommand(entry, turn, text) : null;
      if (answered) {
        entry.turn = null;
        return answered;
      }
    } catch (error) {
      entry.turn = null;
      throw error;
    }
    return executeAssistantTurn({
      services: this.options.services,
      modes: this.#modes,
      permissions,
      entry,
      turn,
      payload,
      text,
      emit: this.emit,
      prepareState: this.#prepareState,
      createToolContext: this.createToolContext,
    });
  }

  createToolContext: CreateToolContext = (entry, limits) =>
    buildEntryToolExecutionContext({
      entry,
      services: this.options.services,
      recordWriteCheckpoint: this.recordWriteCheckpoint,
      limits,
    });

  recordWriteCheckpoint = (
    entry: BookEntry,
    snapshot: WriteSnapshot,
    summary: string,
    stagedChangeId?: string,
  ): FileChange => {
    let fileChange: FileChange;
    try {
      fileChange = entry.ledger.recordCheckpoint(snapshot, summary, stagedChangeId);
    } catch (error) {
      // The disk may have room for the document, but not for the ledger. An announced write is found at the next start.
      const restore = () => entry.adapter?.restoreSnapshot(snapshot);
      if (!stagedChangeId) followUp('taking back a write that the writer could not take back', restore);
      throw error;
    }
    announceChange(this.options.windows, entry, snapshot.relPath);
    if (entry.turn) {
      const { bookKey, requestId, fileChanges } = entry.turn;
      fileChanges.push(fileChange);
      this.emit({ bookKey, type: 'file_change', requestId, fileChanges: [...fileChanges] });
    }
    return fileChange;
  };

  /**
   * To be called when connections, agents, skills, modes or knowledge have changed: idle agents are closed, so that
   * the next turn starts them with what is new, and the window gets the state.
   */
  notifyConfigChanged = inRounds(async () => {
    await Promise.allSettled([...this.#entries.all()].filter(({ turn }) => !turn).map(closeAgent));
    const active = this.#entries.get(this.#activeBookKey);
    if (active) await this.#showState(active);
  });

  /** Ends what was allowed and started for this book, or for all of them. */
  async resetSessionPermissions(bookRoot?: string): Promise<void> {
    const concerned = bookRoot ? [this.#entries.get(bookRoot)] : [...this.#entries.all()];
    await Promise.allSettled(
      concerned.map(async (entry) => {
        if (!entry) return;
        entry.sessionManuscriptWriteAllowed = false;
        entry.mcpServer?.revokeAllGrants();
        entry.turn?.controller.abort(new Error(SESSION_LOST));
        await closeAgent(entry);
      }),
    );
  }

  async clearBookManuscriptPermission(bookRoot: string): Promise<void> {
    await this.resetSessionPermissions(bookRoot);
    // Without the file no book was ever allowed, and the vault need not be opened.
    if (!existsSync(this.#permissionsPath)) return;
    const { permissions } = await this.#openSigned();
    await permissions.setBookAllowed(bookRoot, false);
  }

  async moveBookThreads(oldBookRoot: string, newBookRoot: string): Promise<void> {
    // Where the assistant has never changed anything, the vault need not be opened.
    const { integrityKey } = this.#entries.hasLedger() ? await this.#openSigned() : { integrityKey: Buffer.alloc(0) };
    this.#entries.moveBook(oldBookRoot, newBookRoot, integrityKey);
  }

  async renameDocuments(bookRoot: string, pairs: readonly RenamePair[]): Promise<void> {
    // Where the assistant has changed nothing, the vault need not be opened.
    if (!this.#entries.hasLedger(bookRoot)) return;
    const { integrityKey } = await this.#openSigned();
    this.#entries.renameDocuments(bookRoot, pairs, integrityKey);
    const entry = this.#entries.get(bookRoot);
    if (entry) await this.#showState(entry);
  }

  dispose = (): Promise<void> => this.#entries.close();

  #runCommand(entry: BookEntry, turn: RunningTurn, text: string): Promise<BookRuntimeState | null> {
    const { services } = this.options;
    // The book is still busy, but the window is told how it is when the command has ended.
    const stateAfterwards = async () => ({
      ...(await this.#stateOf(entry)),
      busy: false,
      requestId: null,
      pendingScopeSync: false,
    });
    const tellEnd = async (type: 'done' | 'snapshot' = 'done') => {
      const state = await stateAfterwards();
      this.emit({ bookKey: entry.bookKey, type, state });
      return state;
    };
    return handleAssistantSlashCommand(
      {
        toolContext: () => this.createToolContext(entry),
        recordCheckpoint: (...write) => this.recordWriteCheckpoint(entry, ...write),
        skills: services.skills,
        signal: turn.controller.signal,
        stateAfterwards,
        tellEnd,
        showActivity: (activity) => {
          turn.activity = activity;
          return this.#showState(entry);
        },
        newThread: async () => {
          await closeAgent(entry);
          entry.store.createThread();
          entry.sessionManuscriptWriteAllowed = false;
          return tellEnd('snapshot');
        },
        resolveCompactConnection: () =>
          services.connections.resolveConnection(services.settings.load().assistantTarget),
      },
      entry,
      text,
    );
  }

  /** Makes a change that must not meet an answer or another change. The next turn starts a new agent. */
  async #changeIdle(
    scope: AssistantScope,
    what: string,
    change: (entry: BookEntry) => unknown,
  ): Promise<BookRuntimeState> {
    const entry = await this.#resolve(scope);
    if (entry.turn || entry.mutating) throw new Error(`当前正在生成回复，请等待或停止后再${what}`);
    entry.mutating = true;
    try {
      await closeAgent(entry);
      await change(entry);
      return await this.#showState(entry);
    } finally {
      entry.mutating = false;
    }
  }

  #followModes(): void {
    followUp('notifying the assistant of its modes', () => this.notifyConfigChanged());
  }

  async #resolve(scope: AssistantScope): Promise<BookEntry> {
    const { integrityKey, keepKey } = await this.#openSigned();
    const entry = this.#entries.resolve(this.options.authorize(scope), integrityKey);
    // Records of earlier versions have just been signed.
    if (entry.ledger.getCheckpoints().length > 0) await keepKey();
    return entry;
  }

  /**
   * What the assistant keeps is signed with a key from the vault, which is opened when somebody first needs it. If its
   * keyring was locked then, everything is read anew once that is open.
   */
  async #openSigned(): Promise<Signed> {
    const { vault } = this.options.services;
    const open = async () => {
      const { key: integrityKey, keep: keepKey, isMakeshift } = await resolveIntegrityKey(vault);
      const permissions = await ManuscriptPermissionStore.open(this.#permissionsPath, integrityKey, vault);
      return { integrityKey, keepKey, permissions, isMakeshift };
    };
    this.#signed ??= open();
    const opened = this.#signed;
    const { isMakeshift } = await opened;
    const isBusy = () => [...this.#entries.all()].some(({ turn, mutating }) => turn || mutating);
    if (isMakeshift && this.#signed === opened && !isBusy() && vault.isOpen()) {
      void this.#entries.close();
      this.#signed = open();
    }
    return this.#signed;
  }

  #prepareState = async (entry: BookEntry): Promise<() => BookRuntimeState> => {
    const { permissions } = await this.#openSigned();
    return prepareRuntimeState({ services: this.options.services, modes: this.#modes, permissions }, entry);
  };

  #stateOf = async (entry: BookEntry): Promise<BookRuntimeState> => (await this.#prepareState(entry))();

  async #showState(entry: BookEntry): Promise<BookRuntimeState> {
    const state = await this.#stateOf(entry);
    this.emit({ bookKey: entry.bookKey, type: 'snapshot', state });
    return state;
  }
}

/** What the writer allowed for a conversation does not hold for another one. */
function withdrawAtSwitch(entry: BookEntry, change: () => unknown): void {
  const before = entry.store.getActiveThread();
  change();
  if (entry.store.getActiveThread() !== before) entry.sessionManuscriptWriteAllowed = false;
}
