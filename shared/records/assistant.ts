import type { DiffLine } from '../text/line-diff';
import type { KbDocKind } from './knowledge';
import type { ReferenceSearchResult } from './reference';
import type { ChannelTarget, CliProtocol, HarnessId, ProviderId } from './settings';

/** The book id and the book key of the assistant without a book. */
export const GLOBAL_BOOK_KEY = '__global__';

/** The book that a call is about. Without a root and an id it is the assistant without a book. */
export interface AssistantScope {
  bookId?: string;
  bookRoot?: string | null;
  bookTitle?: string;
}

/** All there is to show of one book's assistant; each holds its own copies. */
export interface BookRuntimeState {
  bookKey: string;
  bookId: string;
  bookRoot: string | null;
  bookTitle: string;
  activeThreadId: string;
  threads: ThreadMeta[];
  activeThread: ThreadRecord;
  busy: boolean;
  requestId: string | null;
  /** One line on what the running turn does now. */
  activity: string;
  /** The whole text and thought of the running turn so far. */
  partial: string;
  partialThought: string;
  liveToolSteps: ToolStep[];
  liveFileChanges: FileChange[];
  permissions: PermissionPrompt[];
  activeHarness: HarnessId;
  resolvedHarness: Exclude<HarnessId, 'auto'> | 'custom-cli';
  activeProviderId: ProviderId;
  activeModel: string;
  activeTarget: ChannelTarget;
  activeChannelLabel: string;
  /** Compared with the thread's last one to notice a change of channel or model. */
  currentTargetSignature: string;
  currentTargetLabel: string;
  activeCliProtocol?: CliProtocol;
  activeKbCount: number;
  activeModeId: string;
  modes?: ModeSpec[];
  manuscriptEditPermission: ManuscriptEditPermissionState;
  lastError: { code: string; message: string } | null;
  /** Another book was asked for while this one's turn runs. */
  pendingScopeSync: boolean;
}

export interface ManuscriptEditPermissionState {
  enabled: boolean;
  sessionAllowed: boolean;
  bookAllowed: boolean;
}

export interface ThreadMeta {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  messageCount: number;
  modelId?: string;
}

export interface ThreadRecord {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  modeId: string;
  modelId?: string;
  lastTargetSignature?: string;
  lastTargetLabel?: string;
  acpSessionId: string | null;
  /** What the last compaction left of earlier messages. */
  compactedSummary: string;
  /** Oldest first. */
  messages: AssistantMessage[];
}

export interface AssistantMessage {
  id: string;
  /** "system" answers a command, "compact" sums up what stood before it, "handoff" marks a change of model. */
  kind: 'chat' | 'system' | 'compact' | 'handoff';
  role: 'user' | 'assistant' | 'system';
  text: string;
  createdAt: string;
  mentions?: string[];
  attachments?: { filePath: string; startLine: number; endLine: number; preview: string }[];
  thought?: string;
  toolSteps?: ToolStep[];
  fileChanges?: FileChange[];
  kbCitations?: KbCitation[];
  referenceSearch?: ReferenceSearchResult;
  handoffMeta?: { fromLabel: string; toLabel: string; omittedCount: number; handoffSummary: string };
}

/** One file that the assistant wrote. */
export interface FileChange {
  changeId: string;
  /** From the book's root. */
  relPath: string;
  existedBefore: boolean;
  addedLines: number;
  removedLines: number;
  diffLines: DiffLine[];
  undone: boolean;
  summary: string;
}

export interface ToolStep {
  id: string;
  tool: string;
  /** For the writer. */
  label: string;
  targetPath?: string;
  status: 'running' | 'done' | 'error';
  durationMs?: number;
  /** Why the step failed. */
  detail?: string;
}

export interface KbCitation {
  docId: string;
  mountId: string;
  mountName: string;
  relPath: string;
  title: string;
  docKind: KbDocKind;
  snippet: string;
  paragraphStart: number;
  paragraphEnd: number;
  /** Offered to the model beforehand, or read by it. */
  source: 'auto_retrieved' | 'tool_read';
  docSha256?: string;
}

/** An agent CLI waits for the writer's leave. */
export interface PermissionPrompt {
  id: string;
  title: string;
  toolName?: string;
  targetPath?: string;
  inputPreview?: string;
  options: PermissionOption[];
}

export interface PermissionOption {
  optionId: string;
  name: string;
  /** The agent's own word, such as "allow_once" or "reject_once". */
  kind: string;
}

export interface AssistantSendPayload extends AssistantScope {
  text: string;
  requestId?: string;
  threadId?: string;
  modeId?: string;
  /** Paths from the book's root. */
  mentions?: string[];
  attachments?: { relPath: string; startLine: number; endLine: number; text: string }[];
  kbPriorityEnabled?: boolean;
  activeDocument?: ActiveDocumentPayload;
}

/** The document in the editor, or the part of it around the cursor. */
export interface ActiveDocumentPayload {
  relPath: string;
  content: string;
  /** Counts from the first line of `content`, which is line `startLine` of the document. */
  cursorLine?: number;
  startLine?: number;
  dirty: boolean;
}

export const VALID_ICONS = [
  'sparkle',
  'compass',
  'tree',
  'users',
  'stethoscope',
  'feather',
  'book',
  'sliders',
] as const;

/** A role of the assistant for one stage of the work. */
export interface ModeSpec {
  id: string;
  name: string;
  icon: (typeof VALID_ICONS)[number];
  description: string;
  roleDirective: string;
  boundSkillIds: string[];
  starterPrompts: string[];
  builtIn: boolean;
}

/** Without an id a new mode is made; what is absent of a built-in mode stays as it is. */
export type SaveModePayload = Pick<ModeSpec, 'name' | 'icon' | 'roleDirective'> &
  Partial<Pick<ModeSpec, 'id' | 'description' | 'boundSkillIds' | 'starterPrompts'>>;

/** `partial`, `steps` and the other live fields carry all there is so far, not the latest piece. */
export type AssistantEvent = { bookKey: string } & (
  | { type: 'snapshot' | 'done'; state: BookRuntimeState }
  | { type: 'delta'; requestId: string; delta: string; partial: string }
  | { type: 'thought'; requestId: string; delta: string; partialThought: string }
  | { type: 'tool_step'; requestId: string; activity: string; steps: ToolStep[] }
  | { type: 'file_change'; requestId: string; fileChanges: FileChange[] }
  | { type: 'permission'; permissions: PermissionPrompt[] }
  | { type: 'error'; requestId: string; error: string; code: string; state?: BookRuntimeState }
);
