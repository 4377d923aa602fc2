import type {
  AssistantEvent,
  FileChange,
  KbCitation,
  PermissionOption,
  PermissionPrompt,
  ToolStep,
} from '#shared/records/assistant';
import type { ReasoningEffortLevel } from '#shared/records/settings';
import type { AcpConnection, AcpPermissionOutcome } from '../agents';
import type { VaultBookAdapter } from '../book';
import type { WriteSnapshot } from '../files';
import type { SkillFileContent } from '../skills';
import type { BeforeWriteInfo, CheckpointLedger } from './checkpoints';
import type { AssistantServices, HistoryMessage, StreamCallbacks } from './given';
import type { AssistantSessionStore } from './threads';

/**
 * The live record of one book's assistant, or of the one without a book. Whoever works for a book gets it, so the
 * turn token and the thread id tell whether the turn that somebody belongs to is still the running one.
 */
export interface BookEntry {
  /** The real path of the book, or `GLOBAL_BOOK_KEY`. */
  bookKey: string;
  bookId: string;
  bookRoot: string | null;
  bookTitle: string;
  adapter: VaultBookAdapter | null;
  store: AssistantSessionStore;
  ledger: CheckpointLedger;

  /** Started for the first turn of an agent CLI. */
  mcpServer: McpHttpServer | null;
  /** The agent that stays between turns, with what it was started with. */
  acpClient: AcpConnection | null;
  acpSessionId: string | null;
  acpHarnessId: string | null;
  acpLaunchFingerprint: string | null;
  acpMcpGrantToken: string | null;
  acpMcpGrantRevoke: (() => void) | null;

  /** From the writer's message until the answer is stored. */
  busy: boolean;
  /** While a thread, the mode or the permission is being changed. */
  mutating: boolean;
  requestId: string | null;
  turnController: AbortController | null;
  activeTurnToken: symbol | null;
  activeTurnThreadId: string | null;
  activeTurnAllowManuscriptWrite: boolean;
  activeTurnEffectiveSkillIds: string[];
  /** The path of the document that was open when the turn began, as the page gave it. */
  activeTurnDocumentPath?: string;
  /** The documents that the model has read in this turn, with the text that it knows, by path. */
  activeTurnTextsRead: Map<string, string>;
  activity: string;
  partial: string;
  partialThought: string;
  liveToolSteps: ToolStep[];
  liveFileChanges: FileChange[];
  liveKbCitations: KbCitation[];
  /** By the prompt's id, oldest first. */
  pendingPermissions: Map<string, PendingPermission>;
  lastError: { code: string; message: string } | null;
  pendingScopeSync: boolean;
  sessionManuscriptWriteAllowed: boolean;
}

interface PendingPermission {
  prompt: PermissionPrompt;
  options: PermissionOption[];
  resolve(outcome: AcpPermissionOutcome): void;
}

export type Emit = (event: AssistantEvent) => void;

/** The remembered books whose chapters the assistant may change. */
export interface ManuscriptPermissionStore {
  isBookAllowed(bookRoot: string): boolean;
  /** Rejects with `PERMISSION_EPOCH_WRITE_FAILED` when the vault doesn't take part; then nothing is changed. */
  setBookAllowed(bookRoot: string, allowed: boolean): Promise<void>;
}

/**
 * The server through which agents reach the book's tools. It listens only on this computer, and answers only those who
 * show the token of a grant.
 */
export interface McpHttpServer {
  /** Resolves to the server's address. Starts it only once; after a failure it can be tried again. */
  start(): Promise<string>;
  issueGrant(grant: McpGrant): { token: string; revoke(): void };
  revokeAllGrants(): void;
  /** Also ends all grants. */
  close(): Promise<void>;
}

/** What the holder of a token may use. Both are asked anew for each call. */
export interface McpGrant {
  getContext(): ToolExecutionContext;
  getSignal(): AbortSignal | undefined;
}

/** What a tool call may use. An absent field is a feature that is not available. */
export interface ToolExecutionContext {
  adapter?: VaultBookAdapter | null;
  referenceProvider?: AssistantServices['referenceShelf'];
  kbProvider?: AssistantServices['knowledge'];
  kbConnectorStore?: AssistantServices['connectors'];
  kbBookKey?: string | null;
  /** The document that the writer has open. In a vault its path begins with the book's folder. */
  openDocumentPath?: string;
  textsRead?: BookEntry['activeTurnTextsRead'];
  /** Only this connector may be asked. */
  allowedKbConnectorId?: string;
  allowManuscriptWrite?: boolean;
  isTurnActive?(): boolean;
  recordManuscriptSnapshot?(chapter: { bookRoot: string; relPath: string; content: string }): unknown;
  stageWriteCheckpoint?(info: BeforeWriteInfo, summary: string): { changeId: string };
  abortWriteCheckpoint?(changeId: string): void;
  readSkillFile?(skillId: string, filePath?: string): SkillFileContent | Promise<SkillFileContent>;
  onKbCitation?(citation: KbCitation): void;
  isWebSearchEnabled?(): boolean;
  /** Absent means the engine that the program comes with. */
  webSearch?: AssistantServices['webSearch'];
  onWriteSnapshot?(snapshot: WriteSnapshot, summary: string, stagedChangeId?: string): { changeId: string };
}

export interface ToolContextOverrides {
  /** False forbids writing chapters, whatever the turn allows. */
  allowManuscriptWrite?: false;
  extraTurnActiveCheck?(): boolean;
}

/** What the service does for those who run a turn. */
export interface TurnHooks {
  emit: Emit;
  closeEntryAcp(entry: BookEntry): Promise<void>;
  ensureMcpServer(entry: BookEntry): Promise<{ url: string; server: McpHttpServer }>;
  createToolContext(entry: BookEntry, overrides?: ToolContextOverrides): ToolExecutionContext;
  recordWriteCheckpoint(
    entry: BookEntry,
    snapshot: WriteSnapshot,
    summary: string,
    stagedChangeId?: string,
  ): FileChange;
}

export interface ExternalCliTurn extends TurnHooks, StreamCallbacks {
  services: AssistantServices;
  entry: BookEntry;
  cliInstanceId: string;
  channelLabel: string;
  requestedModelId: string;
  reasoningEffort?: ReasoningEffortLevel;
  systemPrompt: string;
  historyMessages: HistoryMessage[];
  userPrompt: string;
  kbPriorityEnabled: boolean;
  activeKbStamp: string;
  kbPolicyHash: string;
  activeModeId: string;
  activeModeSignature: string;
  effectiveSkillsSignature: string;
  manuscriptWriteEnabled: boolean;
  signal: AbortSignal;
}
