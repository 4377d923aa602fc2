import type { ToolStep } from '#shared/records/assistant';
import type { CliRegistry, HarnessRegistry } from '../agents';
import type { ConnectorService } from '../connectors';
import type { KnowledgeBase, ReferenceShelf } from '../knowledge';
import type { ApiConnectionManager } from '../models';
import type { Remote } from '../remote';
import type { AppSettingsStore } from '../settings';
import type { SkillsManager } from '../skills';
import type { BookTimeMachineService } from '../workspace';

/** What the assistant is given when it starts. */
export interface AssistantServices {
  userData: string;
  settings: Pick<AppSettingsStore, 'load'>;
  connections: Pick<ApiConnectionManager, 'resolveConnection'>;
  vault: {
    get(name: string): Later<string | null | undefined>;
    set(name: string, value: string): Later<unknown>;
    /** Whether it can be read without asking the writer for a password. */
    isOpen(): boolean;
  };
  clis: Pick<CliRegistry, 'getInstance' | 'getDriverForInstance' | 'versionOf'>;
  harnesses: Pick<HarnessRegistry, 'writeIsolatedOpencodeConfig'>;
  skills: Remote<SkillsManager>;
  timeMachine: Pick<BookTimeMachineService, 'recordSnapshot'>;
  referenceShelf: Remote<ReferenceShelf>;
  knowledge: Remote<KnowledgeBase>;
  /** The service itself while it lets a model try out a connector. */
  connectors: ConnectorService | Remote<ConnectorService>;
  /** Given only where another search engine shall be asked than the usual one. */
  webSearch?: { search(query: string, signal?: AbortSignal): Promise<object> };
}

export type Later<T> = T | Promise<T>;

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
  /** The last text was thoughts, and is told once more as such. */
  onTakenBack(text: string): void;
  onToolStep(step: ToolStep): void;
}
