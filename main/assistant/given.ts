import type { CliInstance } from '#shared/records/agents';
import type { PermissionOption, ToolStep } from '#shared/records/assistant';
import type { KbConnectorSettings, KbConnectorStatus } from '#shared/records/connectors';
import type {
  KbDocContent,
  KbDocFilter,
  KbDocRange,
  KbMountStatus,
  KbSearchResult,
  KbTree,
} from '#shared/records/knowledge';
import type {
  ReferenceRange,
  ReferenceRangeRequest,
  ReferenceSearchRequest,
  ReferenceSearchResult,
} from '#shared/records/reference';
import type { ApiProtocol, ReasoningEffortLevel } from '#shared/records/settings';
import type { SkillsOverview } from '#shared/records/skills';
import type { TimeMachineSnapshot } from '#shared/records/time-machine';
import type { AppSettingsStore } from '../settings';

/**
 * What the assistant is given when it starts. Services that may be missing are null; then the assistant works
 * without them. Those that may live in a worker answer now or later, so every call is awaited.
 */
export interface AssistantServices {
  userData: string;
  settings: Pick<AppSettingsStore, 'load'>;
  connections: ConnectionResolver;
  /** Keeps small secrets. Null when it could not be opened. */
  vault: SecretStore | null;
  clis: CliRegistry;
  harnesses: HarnessRegistry;
  skills: SkillsManager | null;
  timeMachine: TimeMachine | null;
  referenceShelf: ReferenceShelf | null;
  knowledge: KnowledgeBase | null;
  connectors: ConnectorStore | null;
  /** Given only where another search engine shall be asked than the usual one. */
  webSearch?: { search(query: string, signal?: AbortSignal): Promise<object> };
}

export type Later<T> = T | Promise<T>;

export interface SecretStore {
  get(name: string): Later<string | null | undefined>;
  set(name: string, value: string): Later<unknown>;
}

/** Without an id the connection of the assistant's target is resolved. Never fails for a missing one. */
export interface ConnectionResolver {
  resolveConnection(connectionId?: string, model?: string): ResolvedConnection;
}

export interface ResolvedConnection {
  id?: string;
  name?: string;
  protocol: ApiProtocol;
  baseUrl: string;
  model: string;
  apiKey: string;
  hasApiKey: boolean;
  apiKeyOptional?: boolean;
  preset?: { id: string; name: string; apiKeyOptional?: boolean };
}

export interface TimeMachine {
  recordSnapshot(input: {
    bookRoot: string;
    relPath: string;
    content: string;
    trigger: 'ai_before_write';
  }): TimeMachineSnapshot | null;
}

export interface SkillsManager {
  listSkills(bookKey?: string | null): Later<SkillsOverview>;
  getEnabledSkillIds(bookKey?: string | null): Later<string[]>;
  readEnabledSkillFile(
    enabledSkillIds: readonly string[],
    skillId: string,
    relFilePath?: string,
  ): Later<SkillFileContent>;
  /** Copies the skills into the folder in which agents work. */
  syncWorkspaceSkills(sessionCwd: string, enabledSkillIds: readonly string[]): Later<string[]>;
  computeSkillDirectoryHash(skillPath: string): Later<string>;
  /** Whether the agent only wants to read the copies of skills in its folder. */
  isSkillToolCallAutoApproved(sessionCwd: string, toolCall: AcpPermissionRequest['toolCall']): boolean;
}

export interface SkillFileContent {
  skillId: string;
  filePath: string;
  files: string[];
  content: string;
}

type Scope = { bookKey: string | null; enforceBookScope: true };

export interface KnowledgeBase {
  listMounts(bookKey: string | null): Later<KbMountStatus[]>;
  listTree(filter: KbDocFilter): Later<KbTree>;
  search(query: string, filter: KbDocFilter): Later<KbSearchResult>;
  readDoc(docId: string, scope: Scope): Later<KbDocContent>;
  readRange(
    docId: string,
    start: number | undefined,
    end: number | undefined,
    before: number | undefined,
    after: number | undefined,
    scope: Scope,
  ): Later<KbDocRange>;
}

export interface ReferenceShelf {
  search(request: ReferenceSearchRequest): Later<ReferenceSearchResult>;
  getResult(job: { jobId: string }): Later<ReferenceSearchResult>;
  getCard(card: { workId?: string; cardId: string }): Later<unknown>;
  readRange(range: ReferenceRangeRequest): Later<ReferenceRange>;
}

export interface ConnectorStore {
  listConnectors(bookKey: string | null): Later<KbConnectorStatus[]>;
  /** The guides to the connectors that are enabled for the book, as a block of a prompt; empty without any. */
  buildKbConnectorProfilesPrompt(bookKey: string | null, maxChars?: number): Later<string>;

  getConnector(id: string): Later<KbConnectorRecord | null>;
  /** Null also for one that is switched off in this book. */
  getEnabledConnectorForBook(id: string, bookKey: string | null): Later<KbConnectorRecord | null>;
  getAuthToken(id: string): Later<string | null>;

  /** Local folders and databases, which are only read. */
  exploreConnectorDir(connector: KbConnectorRecord, subPath?: string, maxEntries?: number): Later<object>;
  grepConnectorFiles(
    connector: KbConnectorRecord,
    query: string,
    options: { regex: boolean; subPath?: string; maxMatches?: number },
  ): Later<{
    connectorId: string;
    query: string;
    matches: { relPath: string; line: number; text: string }[];
    scannedFiles: number;
    truncated: boolean;
  }>;
  readConnectorFileSlice(
    connector: KbConnectorRecord,
    relPath: string,
    startLine?: number,
    lineCount?: number,
  ): Later<{ relPath: string; content: string }>;
  inspectSqliteDatabase(connector: KbConnectorRecord, relPath?: string): Later<object>;
  querySqliteReadOnly(
    connector: KbConnectorRecord,
    sql: string,
    options: { relPath?: string; limit?: number },
  ): Later<{ relPath: string; rows: unknown[] }>;

  /** Asks a server. Its answer comes fenced as outside data. */
  queryExternalKbConnector(
    connector: KbConnectorRecord,
    request: {
      toolName?: string;
      query?: string;
      arguments?: Record<string, unknown>;
      authToken: string | null;
      signal?: AbortSignal;
    },
  ): Later<object>;
  /** Fences a text as outside data, which a model must not take for instructions. */
  wrapKbExternalData(source: string, content: string): string;
}

/** A connector without its secrets. */
export type KbConnectorRecord = Pick<KbConnectorStatus, 'id' | 'name' | 'kind'> & KbConnectorSettings;

export interface CliRegistry {
  getInstance(id: string, forceRefresh?: boolean): Later<CliInstance | null>;
  getDriverForInstance(id: string): Later<CliDriver>;
}

export interface CliDriver {
  runChatTurn(input: CliTurnInput): Promise<TurnAnswer>;
}

export interface HarnessRegistry {
  writeIsolatedOpencodeConfig(input: {
    providerId: string;
    protocol: 'openai' | 'anthropic';
    baseUrl: string;
    model: string;
    hasApiKey: boolean;
    apiKey: string;
    mcpUrl: string;
    mcpToken: string;
    mode: 'chat';
    readOnlySkillsDir: string;
  }): Later<{ configDir: string; configPath: string; envVars: Record<string, string> }>;
}

/** The running process of an agent that speaks the Agent Client Protocol. */
export interface AcpClient {
  close(): Promise<unknown>;
  cancel(sessionId: string): unknown;
}

export interface HistoryMessage {
  role: 'user' | 'assistant';
  content: string;
}

/** What a model or agent answers in one turn: all of its text, and all of its thoughts. */
export interface TurnAnswer {
  text: string;
  thought: string;
}

/** What is told while the answer is still being written. A step with a known id replaces the earlier one. */
export interface StreamCallbacks {
  onDelta(piece: string): void;
  onThought(piece: string): void;
  onToolStep(step: ToolStep): void;
}

export interface CliTurnInput extends StreamCallbacks {
  instance: CliInstance;
  modelId: string;
  reasoningEffort?: ReasoningEffortLevel;
  systemPrompt: string;
  historyMessages: HistoryMessage[];
  userPrompt: string;
  cwd: string;
  bookRoot: string | null;
  mcpUrl: string;
  mcpToken: string;
  signal: AbortSignal;
  existingClient?: AcpClient | null;
  existingSessionId?: string | null;
  onAcpClientCreated(client: AcpClient, sessionId: string): void;
  onAcpClientRetired(): void;
  onPermissionRequest(request: AcpPermissionRequest): Promise<PermissionOutcome>;
  opencodeEnvVars?: Record<string, string>;
}

export interface AcpPermissionRequest {
  toolCall: {
    name?: string;
    kind?: string;
    title?: string;
    locations?: { path: string }[];
    rawInput?: unknown;
  };
  options: PermissionOption[];
}

export type PermissionOutcome = { outcome: 'selected'; optionId: string } | { outcome: 'cancelled' };
