import type { ToolStep } from '#shared/records/assistant';
import type { KbConnectorSettings, KbConnectorStatus } from '#shared/records/connectors';
import type { CliRegistry, HarnessRegistry } from '../agents';
import type { KnowledgeBase, ReferenceShelf } from '../knowledge';
import type { ApiConnectionManager } from '../models';
import type { Remote } from '../remote';
import type { AppSettingsStore } from '../settings';
import type { SkillsManager } from '../skills';
import type { BookTimeMachineService } from '../workspace';

/**
 * What the assistant is given when it starts. Services that may be missing are null; then the assistant works
 * without them.
 */
export interface AssistantServices {
  userData: string;
  settings: Pick<AppSettingsStore, 'load'>;
  connections: Pick<ApiConnectionManager, 'resolveConnection'>;
  vault: SecretStore | null;
  clis: Pick<CliRegistry, 'getInstance' | 'getDriverForInstance'>;
  harnesses: Pick<HarnessRegistry, 'writeIsolatedOpencodeConfig'>;
  skills: Remote<SkillsManager> | null;
  timeMachine: Pick<BookTimeMachineService, 'recordSnapshot'> | null;
  referenceShelf: ReferenceShelf | null;
  knowledge: KnowledgeBase | null;
  connectors: ConnectorStore | null;
  /** Given only where another search engine shall be asked than the usual one. */
  webSearch?: { search(query: string, signal?: AbortSignal): Promise<object> };
}

export interface SecretStore {
  get(name: string): Later<string | null | undefined>;
  set(name: string, value: string): Later<unknown>;
}

export type Later<T> = T | Promise<T>;

interface ConnectorStore {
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
  wrapKbExternalData(source: string, content: string): Later<string>;
}

/** A connector without its secrets. */
export type KbConnectorRecord = Pick<KbConnectorStatus, 'id' | 'name' | 'kind'> & KbConnectorSettings;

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
