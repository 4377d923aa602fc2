import type {
  AssistantEvent,
  FileChange,
  KbCitation,
  PermissionOption,
  PermissionPrompt,
  ToolStep,
} from '#shared/records/assistant';
import type { AcpConnection, AcpPermissionOutcome } from '../agents';
import type { VaultBookAdapter } from '../book';
import type { CheckpointLedger } from './checkpoints';
import type { McpHttpServer } from './mcp/server';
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
