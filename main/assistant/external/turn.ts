import { statSync } from 'node:fs';
import { join } from 'node:path';
import { AGENTS_FILENAME } from '#shared/book-folder';
import type { CliInstance } from '#shared/records/agents';
import { CLI_DEFAULT_MODEL_ID, type ReasoningEffortLevel } from '#shared/records/settings';
import { attempt } from '../../attempt';
import type { ResolvedConnection } from '../../models';
import { waitAwake } from '../../time-limit';
import type { BookEntry, Emit, KeptAgent, RunningTurn } from '../entry';
import { closeAgent, forgetAgent, showActivity } from '../entry-state';
import type { AssistantServices, HistoryMessage, StreamCallbacks, TurnAnswer } from '../given';
import { type CreateToolContext, ensureEntryMcpServer, grantForAgent, grantForTurn, type McpGrant } from '../mcp';
import { BOOK_MCP_TOOLS } from '../tools';
import { evaluateAcpPermission } from './agent-permission';

export interface ExternalCliTurn extends StreamCallbacks {
  services: AssistantServices;
  entry: BookEntry;
  turn: RunningTurn;
  emit: Emit;
  createToolContext: CreateToolContext;
  cliInstanceId: string;
  channelLabel: string;
  requestedModelId: string;
  reasoningEffort?: ReasoningEffortLevel;
  systemPrompt: string;
  historyMessages: HistoryMessage[];
  userPrompt: string;
  /** For an agent that does not know the conversation yet. */
  priorContext: string;
  /** The documents of the book that `userPrompt` shows, with the text that it shows, by path. */
  textsShown: ReadonlyMap<string, string>;
  /** Of the mode, the skills and the knowledge that an agent is told of at its start. */
  signatures: readonly string[];
  manuscriptWriteEnabled: boolean;
}

/**
 * Runs one turn through an agent CLI. An agent that speaks the Agent Client Protocol stays for later turns, as long as
 * everything it was told at its start still holds.
 */
export async function executeExternalCliTurn(asked: ExternalCliTurn): Promise<TurnAnswer> {
  const { services, entry, turn, emit, createToolContext } = asked;
  const instance = findInstance(asked);
  const modelId = asked.requestedModelId.trim() || CLI_DEFAULT_MODEL_ID;
  const connection =
    instance.id === 'opencode-system' ? await services.connections.resolveConnection({ modelId }) : undefined;
  const launchFingerprint = fingerprintOf(asked, instance, modelId, connection);
  // The token of an agent that has died goes with it, so the next agent must not be given the same.
  const canStay = entry.agent?.client.isRunning && entry.agent.launchFingerprint === launchFingerprint;
  if (!canStay) await closeAgent(entry);
  const { url, server } = await ensureEntryMcpServer(entry, emit);
  const { agent } = entry;
  const userPrompt = agent ? goOnWith(agent, asked) : asked.userPrompt;
  const newGrant = instance.protocol === 'acp-stdio' ? grantForAgent : grantForTurn;
  const grant = agent?.grant ?? newGrant(server, entry, createToolContext);
  try {
    const opencodeEnvVars = connection && (await configureOpencode(asked, instance, connection, url, grant.token));
    const driver = services.clis.getDriverForInstance(instance.id);
    const thread = entry.store.getActiveThread();
    showActivity(turn, emit, `正在通过 ${instance.name} 生成…`);
    const { text, thought } = await driver.runChatTurn({
      instance,
      modelId,
      reasoningEffort: asked.reasoningEffort,
      systemPrompt: asked.systemPrompt,
      historyMessages: asked.historyMessages,
      priorContext: asked.priorContext,
      userPrompt,
      cwd: entry.store.sessionDir,
      bookRoot: entry.bookRoot,
      mcpUrl: url,
      mcpToken: grant.token,
      mcpTools: BOOK_MCP_TOOLS.map(({ name }) => name),
      signal: turn.controller.signal,
      existingClient: agent?.client,
      opencodeEnvVars,
      async onAcpClientCreated(client, sessionId) {
        const { textsRead, begunAt: askedAt } = turn;
        entry.agent = { client, sessionId, launchFingerprint, grant, textsRead, askedAt };
        thread.acpSessionId = sessionId;
        entry.store.saveThread(thread);
        if (client.usesServers) await toolsKnown(grant, turn.controller.signal);
      },
      onAcpClientRetired: () => forgetAgent(entry),
      onDelta: asked.onDelta,
      onTakenBack: asked.onTakenBack,
      onThought: asked.onThought,
      onToolStep: asked.onToolStep,
      onPermissionRequest: (request) => evaluateAcpPermission(entry, turn, request, emit),
    });
    return { text: text || turn.partial, thought: thought || turn.partialThought };
  } finally {
    if (entry.agent?.grant !== grant) grant.revoke();
  }
}

/** How long (ms) an agent has to fetch the list of the book's tools. */
const TOOLS_PATIENCE = 3000;

/** Qwen Code fetches them only after it has begun a conversation. A model that is asked before that doesn't know them. */
const toolsKnown = (grant: McpGrant, stopped: AbortSignal): Promise<void> =>
  new Promise((resolve) => {
    void grant.toolsTold.then(resolve);
    stopped.addEventListener('abort', () => resolve());
    waitAwake(TOOLS_PATIENCE, resolve);
  });

/** Lets an agent that has stayed take part in this turn. Returns the question, and before it what to read anew. */
function goOnWith(agent: KeptAgent, { entry, turn, textsShown, userPrompt }: ExternalCliTurn): string {
  const changed = changedSinceRead(entry, agent).filter((path) => !textsShown.has(path));
  agent.askedAt = turn.begunAt;
  turn.textsRead = agent.textsRead;
  for (const [path, text] of textsShown) {
    // The question may show but an excerpt of what the agent knows as a whole.
    const now = attempt(() => entry.adapter?.readBookFile(path).text);
    if (agent.textsRead.get(path) !== now) agent.textsRead.set(path, text);
  }
  if (changed.length === 0) return userPrompt;
  return `【这些文件在你上次读取之后改动过，请重新读取后再回答：${changed.join('、')}】\n\n${userPrompt}`;
}

/**
 * What an agent remembers of the book, and the writer has changed since its last turn began. Of some documents it knows
 * only a part, so that their text alone does not tell.
 */
const changedSinceRead = ({ adapter, bookRoot }: BookEntry, { textsRead, askedAt }: KeptAgent): string[] =>
  [...new Set([AGENTS_FILENAME, ...textsRead.keys()])].filter((path) => {
    // Clocks are read in whole milliseconds, files have parts of them.
    const changedAt = Math.trunc(attempt(() => statSync(join(bookRoot ?? '', path)).mtimeMs) ?? 0);
    return changedAt > askedAt && attempt(() => adapter?.readBookFile(path).text) !== textsRead.get(path);
  });

function findInstance({ services: { clis }, cliInstanceId, channelLabel }: ExternalCliTurn): CliInstance {
  const id = cliInstanceId.trim() || 'agy';
  for (const forceRefresh of [false, true]) {
    const instance = clis.getInstance(id, forceRefresh);
    if (instance?.available) return instance;
  }
  throw new Error(
    `选定的外部 CLI 通道「${channelLabel}」当前不可用或未安装，请在「设置 → AI 引擎」确认安装或切换其他通道。`,
  );
}

/**
 * Everything that shapes the agent's start and its first prompt. An agent that goes on is sent only what the writer
 * says next, so with any other fingerprint a new one is started.
 */
const fingerprintOf = (
  asked: ExternalCliTurn,
  { id, commandPath, customConfig }: CliInstance,
  modelId: string,
  connection: ResolvedConnection | undefined,
): string =>
  JSON.stringify({
    id,
    commandPath,
    args: customConfig?.args ?? null,
    envVars: customConfig?.envVars ?? null,
    modelId,
    reasoningEffort: asked.reasoningEffort ?? 'default',
    cwd: asked.entry.store.sessionDir,
    signatures: asked.signatures,
    manuscriptWriteEnabled: asked.manuscriptWriteEnabled,
    ...(connection && {
      opencodeBaseUrl: connection.baseUrl,
      opencodeProtocol: connection.protocol,
      opencodeModel: connection.model,
      opencodeHasApiKey: connection.hasApiKey,
    }),
  });

/** OpenCode gets a configuration of its own, with the writer's connection and nothing to read but the skills. */
const configureOpencode = async (
  { services: { clis, harnesses }, entry }: ExternalCliTurn,
  instance: CliInstance,
  connection: ResolvedConnection,
  mcpUrl: string,
  mcpToken: string,
): Promise<Record<string, string>> =>
  harnesses.writeIsolatedOpencodeConfig({
    ...connection,
    mcpUrl,
    mcpToken,
    mode: 'chat',
    version: await clis.versionOf(instance),
    readOnlySkillsDir: join(entry.store.sessionDir, '.agents', 'skills'),
  }).envVars;
