import type { ToolStep } from '#shared/records/assistant';
import type { ReasoningEffortLevel } from '#shared/records/settings';
import type { ResolvedConnection } from '../connections';

/** One tool as a model gets it. */
export interface EngineTool {
  name: string;
  description: string;
  /** A JSON schema. Arguments that do not fit are refused, and the tool does not run. */
  inputSchema: object;
  /** False when the tool changes something. */
  readOnlyHint?: boolean;
}

/**
 * Tools and what runs them. The area that owns the tools makes one such table; `Context` is what they need to know
 * of the turn that calls them.
 */
export interface EngineToolTable<Context> {
  /** In the order in which the model gets them. */
  readonly tools: readonly EngineTool[];
  /** What the writer sees while a tool runs. `targetPath` is the book's file that it is about. */
  getToolDisplayMeta(name: string, args: Record<string, unknown>): { label: string; targetPath?: string };
  /**
   * Resolves to a value that the model gets as JSON. When it throws, the model gets the message, after the error's
   * `code` if it has one, and goes on.
   */
  execute(context: Context, name: string, args: Record<string, unknown>, signal: AbortSignal): unknown;
}

export interface EngineTurnOptions<Context = unknown> {
  connection: ResolvedConnection;
  reasoningEffort?: ReasoningEffortLevel;
  systemPrompt: string;
  /** Oldest first. */
  historyMessages: readonly { role: 'user' | 'assistant'; content: string }[];
  userPrompt: string;
  /** Without a table the model gets no tools. */
  toolTable?: EngineToolTable<Context>;
  /** Handed to the tools as it is. */
  toolContext?: Context;
  /** Only these tools of the table are offered. */
  allowedToolNames?: readonly string[];
  /** How often the model may be asked in this turn; 14 when absent. Tools of its last answer still run. */
  maxToolRounds?: number;
  signal: AbortSignal;
  onDelta?(text: string): void;
  onThought?(text: string): void;
  /** The last text was thoughts, and is told once more as such. */
  onTakenBack?(text: string): void;
  /** Called with "running", and later with "done" or "error" for the same id. Tools run one after the other. */
  onToolStep?(step: ToolStep): void;
}

export interface EngineTurnResult {
  /** Everything that the model has written in this turn, also between its tool calls. */
  text: string;
  thought: string;
  /** The model had no room left for the rest. The text tells the writer so. */
  isCut?: boolean;
}
