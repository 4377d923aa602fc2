import type { KbCitation } from '#shared/records/assistant';
import type { VaultBookAdapter } from '../../book';
import type { WriteSnapshot } from '../../files';
import type { SkillFileContent } from '../../skills';
import type { BeforeWriteInfo } from '../checkpoints';
import type { AssistantServices } from '../given';

/** What a call of a connector tool may use. */
export interface ConnectorToolContext {
  kbConnectorStore: AssistantServices['connectors'];
  kbBookKey: string | null;
  /** Only this connector may be asked, also when it is not enabled in the book. */
  allowedKbConnectorId?: string;
}

/** What a call of any tool may use. */
export interface ToolExecutionContext extends ConnectorToolContext {
  /** Null while no book is open. */
  adapter: VaultBookAdapter | null;
  referenceProvider: AssistantServices['referenceShelf'];
  kbProvider: AssistantServices['knowledge'];
  /** The document that the writer has open. In a vault its path begins with the book's folder. */
  openDocumentPath?: string;
  /** The documents that the model has read, with the text that it knows, by path. */
  textsRead: Map<string, string>;
  /** Whether the writer has named this document in the conversation. */
  isNamed(path: string): boolean;
  /** When the writer asked, in milliseconds. */
  begunAt: number;
  allowManuscriptWrite: boolean;
  isTurnActive(): boolean;
  recordManuscriptSnapshot(chapter: { bookRoot: string; relPath: string; content: string }): unknown;
  stageWriteCheckpoint(info: BeforeWriteInfo, summary: string): { changeId: string };
  abortWriteCheckpoint(changeId: string): void;
  readSkillFile(skillId: string, filePath?: string): SkillFileContent | Promise<SkillFileContent>;
  onKbCitation(citation: KbCitation): void;
  isWebSearchEnabled(): boolean;
  /** Absent means the engine that the program comes with. */
  webSearch?: AssistantServices['webSearch'];
  onWriteSnapshot(snapshot: WriteSnapshot, summary: string, stagedChangeId?: string): { changeId: string };
}
