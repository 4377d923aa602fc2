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
import type { McpGrant, McpHttpServer } from './mcp/server';
import type { AssistantSessionStore } from './threads';

/** The live record of one book's assistant, or of the one without a book. */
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
  agent: KeptAgent | null;
  /** The book is busy as long as it has one. Whoever works for a turn sees here whether it is still the running one. */
  turn: RunningTurn | null;
  /** While a thread, the mode or the permission is being changed. */
  mutating: boolean;
  lastError: { code: string; message: string } | null;
  sessionManuscriptWriteAllowed: boolean;
}

/** The agent that stays between turns. */
export interface KeptAgent {
  client: AcpConnection;
  sessionId: string;
  /** Everything that it was told at its start. */
  launchFingerprint: string;
  /** With this it reaches the book's tools. */
  grant: McpGrant;
  /** It still knows what it has read in earlier turns, and not what the writer has changed since. */
  textsRead: RunningTurn['textsRead'];
  /** When its last turn began, in milliseconds. */
  askedAt: number;
}

/** From the writer's message, which may be a command, until the answer is stored. */
export interface RunningTurn {
  bookKey: string;
  requestId: string;
  controller: AbortController;
  /** What the model may do with tools. Null until it is asked, and again as soon as it has answered. */
  rights: { writeManuscript: boolean; skillIds: readonly string[] } | null;
  /** The path of the document that was open when the turn began, as the page gave it. */
  documentPath?: string;
  /** The documents that the model has read, with the text that it knows, by path. */
  textsRead: Map<string, string>;
  begunAt: number;
  activity: string;
  partial: string;
  partialThought: string;
  toolSteps: ToolStep[];
  fileChanges: FileChange[];
  kbCitations: KbCitation[];
  /** By the prompt's id, oldest first. */
  permissions: Map<string, PendingPermission>;
  /** The window shows another book, and comes back for it when the turn has ended. */
  pendingScopeSync: boolean;
}

interface PendingPermission {
  prompt: PermissionPrompt;
  options: PermissionOption[];
  resolve(outcome: AcpPermissionOutcome): void;
}

export type Emit = (event: AssistantEvent) => void;
