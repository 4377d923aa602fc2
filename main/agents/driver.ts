import type { CliInstance, CliProbeResult } from '#shared/records/agents';
import type { PermissionOption, ToolStep } from '#shared/records/assistant';
import type { ReasoningEffortLevel } from '#shared/records/settings';

/** Runs one kind of agent tool. Whatever protocol the tool speaks, callers see only this. */
export interface CliDriver {
  /** Asks the tool whether it works, whether the writer is logged in, and for its models. Never rejects. */
  probe(instance: CliInstance, signal?: AbortSignal): Promise<CliProbeResult>;
  /**
   * Runs one turn of the assistant. When `text` or `thought` comes back empty, what was streamed counts. A failure
   * rejects with the message that the writer sees.
   */
  runChatTurn(input: CliTurnInput): Promise<CliTurnResult>;
  /** Writes one passage without tools and without a memory. */
  runExpansion(input: CliExpansionInput): Promise<CliExpansionResult>;
}

interface CliRunInput {
  instance: CliInstance;
  /** `CLI_DEFAULT_MODEL_ID` leaves the choice to the tool. */
  modelId: string;
  reasoningEffort?: ReasoningEffortLevel;
  systemPrompt: string;
  signal: AbortSignal;
  /** From `writeIsolatedOpencodeConfig`, and only for OpenCode. */
  opencodeEnvVars?: Record<string, string>;
}

export interface CliTurnInput extends CliRunInput {
  userPrompt: string;
  /** Together with the history, for a tool that does not know the conversation yet. */
  priorContext?: string;
  historyMessages: readonly CliHistoryMessage[];
  /** The folder in which the tool works: that of the assistant's session, not the book. */
  cwd: string;
  /** Null for the assistant that works without a book. */
  bookRoot: string | null;
  /** The server through which the tool reaches the book, and the token that it shows there. */
  mcpUrl: string;
  mcpToken: string;
  /** The names of the tools that the server has. Nobody is asked whether the tool may use them. */
  mcpTools: readonly string[];
  /** The agent of an earlier turn, when it can go on. */
  existingClient?: AcpConnection;
  /**
   * A new agent runs, and serves later turns too. The caller keeps it and closes it when it is no longer needed. The agent
   * is asked when the promise resolves.
   */
  onAcpClientCreated(client: AcpConnection, sessionId: string): Promise<void>;
  /** The agent that the caller keeps was closed. */
  onAcpClientRetired(): void;
  onDelta(text: string): void;
  /** The tool begins anew with what it has said last. */
  onTakenBack(text: string): void;
  onThought(text: string): void;
  /** A step whose id is known already replaces the earlier one. */
  onToolStep(step: ToolStep): void;
  /** Decides what the manuscript guard left open. When it fails, the agent is told that the request is cancelled. */
  onPermissionRequest(request: AcpPermissionRequest): Promise<AcpPermissionOutcome>;
}

export interface CliExpansionInput extends CliRunInput {
  /** The request for the passage as JSON. */
  userPayloadJson: string;
  /** An empty folder for this run. The caller deletes it afterwards. */
  scratchCwd: string;
  /** An empty text says that the tool is still at work. */
  onChunk(text: string): void;
}

export interface CliTurnResult {
  text: string;
  thought: string;
}

export interface CliExpansionResult {
  text: string;
  /** The model that was asked for; absent when the tool chose. */
  model?: string;
  /** The id of the tool. */
  provider: string;
}

export interface CliHistoryMessage {
  role: 'user' | 'assistant';
  content: string;
}

/** A running agent that speaks the Agent Client Protocol, as its keeper sees it. */
export interface AcpConnection {
  readonly isRunning: boolean;
  /** Whether it says that it can use the book's tools. Auggie can without saying so, and waits for them by itself. */
  readonly usesServers: boolean;
  /** Asks the agent to stop its answer. */
  cancel(sessionId: string): void;
  /** Ends the agent and all that it has started. */
  close(): Promise<void>;
}

/** What an agent wants to do, as it says so itself. It may send other types than these. */
export interface AcpPermissionRequest {
  sessionId?: string;
  toolCall?: AcpToolCall;
  options?: PermissionOption[];
}

export interface AcpToolCall {
  toolCallId?: string;
  name?: string;
  kind?: string;
  title?: string;
  locations?: { path: string }[];
  rawInput?: unknown;
  /** What the agent shows of the call, such as a question to the writer or a changed text. */
  content?: unknown;
  /** What the protocol does not provide for. */
  _meta?: { toolName?: unknown } | null;
}

export type AcpPermissionOutcome = { outcome: 'selected'; optionId: string } | { outcome: 'cancelled' };
