import { join } from 'node:path';
import type { CliInstance } from '#shared/records/agents';
import { CLI_DEFAULT_MODEL_ID, type ReasoningEffortLevel } from '#shared/records/settings';
import type { ResolvedConnection } from '../../models';
import type { BookEntry, Emit } from '../entry';
import { closeEntryAcpClient, forgetAcpClient, showActivity } from '../entry-state';
import type { AssistantServices, HistoryMessage, StreamCallbacks, TurnAnswer } from '../given';
import { type CreateToolContext, ensureEntryMcpServer, issueExternalCliMcpGrant } from '../mcp';
import { evaluateAcpPermission } from './agent-permission';

export interface ExternalCliTurn extends StreamCallbacks {
  services: AssistantServices;
  entry: BookEntry;
  emit: Emit;
  createToolContext: CreateToolContext;
  cliInstanceId: string;
  channelLabel: string;
  requestedModelId: string;
  reasoningEffort?: ReasoningEffortLevel;
  systemPrompt: string;
  historyMessages: HistoryMessage[];
  userPrompt: string;
  kbPriorityEnabled: boolean;
  activeKbStamp: string;
  kbPolicyHash: string;
  activeModeId: string;
  activeModeSignature: string;
  effectiveSkillsSignature: string;
  manuscriptWriteEnabled: boolean;
  signal: AbortSignal;
}

/**
 * Runs one turn through an agent CLI. An agent that speaks the Agent Client Protocol stays for later turns, as long as
 * everything it was told at its start still holds.
 */
export async function executeExternalCliTurn(turn: ExternalCliTurn): Promise<TurnAnswer> {
  const { services, entry, signal, emit } = turn;
  const instance = await findInstance(turn);
  const modelId = turn.requestedModelId.trim() || CLI_DEFAULT_MODEL_ID;
  const connection =
    instance.id === 'opencode-system'
      ? await services.connections.resolveConnection(undefined, modelId === CLI_DEFAULT_MODEL_ID ? undefined : modelId)
      : undefined;
  const fingerprint = launchFingerprint(turn, instance, modelId, connection);
  // The token of an agent that has died goes with it, so the next agent must not be given the same.
  const canStay = entry.acpClient?.isRunning && entry.acpLaunchFingerprint === fingerprint;
  if (entry.acpClient && !canStay) await closeEntryAcpClient(entry);
  const { url, server } = await ensureEntryMcpServer({ entry, emit });
  const canReuseAcp =
    entry.acpClient !== null && entry.acpHarnessId === instance.id && entry.acpLaunchFingerprint === fingerprint;
  const { token, revokeTurnGrant } = issueExternalCliMcpGrant({
    entry,
    server,
    isAcpPersistent: instance.protocol === 'acp-stdio',
    canReuseAcp,
    signal,
    createToolContext: turn.createToolContext,
  });
  try {
    const opencodeEnvVars = connection && (await configureOpencode(turn, connection, url, token));
    const driver = await services.clis.getDriverForInstance(instance.id);
    const thread = entry.store.getActiveThread();
    showActivity(entry, emit, `正在通过 ${instance.name} 生成…`);
    const { text, thought } = await driver.runChatTurn({
      instance,
      modelId,
      reasoningEffort: turn.reasoningEffort,
      systemPrompt: turn.systemPrompt,
      historyMessages: turn.historyMessages,
      userPrompt: turn.userPrompt,
      cwd: entry.store.sessionDir,
      bookRoot: entry.bookRoot,
      mcpUrl: url,
      mcpToken: token,
      signal,
      existingClient: canReuseAcp ? entry.acpClient : null,
      existingSessionId: canReuseAcp ? entry.acpSessionId : null,
      opencodeEnvVars,
      onAcpClientCreated(client, sessionId) {
        Object.assign(entry, {
          acpClient: client,
          acpSessionId: sessionId,
          acpHarnessId: instance.id,
          acpLaunchFingerprint: fingerprint,
        });
        thread.acpSessionId = sessionId;
        entry.store.saveThread(thread);
      },
      onAcpClientRetired: () => forgetAcpClient(entry),
      onDelta: turn.onDelta,
      onThought: turn.onThought,
      onToolStep: turn.onToolStep,
      onPermissionRequest: (request) => evaluateAcpPermission(entry, request, emit),
    });
    return { text: text || entry.partial, thought: thought || entry.partialThought };
  } finally {
    revokeTurnGrant?.();
  }
}

async function findInstance({
  services: { clis },
  cliInstanceId,
  channelLabel,
}: ExternalCliTurn): Promise<CliInstance> {
  const id = cliInstanceId.trim() || 'agy';
  for (const forceRefresh of [false, true]) {
    const instance = await clis.getInstance(id, forceRefresh);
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
const launchFingerprint = (
  turn: ExternalCliTurn,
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
    reasoningEffort: turn.reasoningEffort ?? 'default',
    cwd: turn.entry.store.sessionDir,
    kbPriorityEnabled: turn.kbPriorityEnabled,
    activeKbStamp: turn.activeKbStamp,
    kbPolicyHash: turn.kbPolicyHash,
    activeModeId: turn.activeModeId || 'free',
    activeModeSignature: turn.activeModeSignature,
    effectiveSkillsSignature: turn.effectiveSkillsSignature,
    manuscriptWriteEnabled: turn.manuscriptWriteEnabled,
    ...(connection && {
      opencodeBaseUrl: connection.baseUrl,
      opencodeProtocol: connection.protocol,
      opencodeModel: connection.model,
      opencodeHasApiKey: connection.hasApiKey,
    }),
  });

/** OpenCode gets a configuration of its own, with the writer's connection and nothing to read but the skills. */
async function configureOpencode(
  { services: { harnesses }, entry }: ExternalCliTurn,
  { preset, protocol, baseUrl, model, hasApiKey, apiKey }: ResolvedConnection,
  mcpUrl: string,
  mcpToken: string,
): Promise<Record<string, string>> {
  const { envVars } = await harnesses.writeIsolatedOpencodeConfig({
    providerId: preset?.id ?? 'openai',
    protocol: protocol === 'anthropic' ? 'anthropic' : 'openai',
    baseUrl,
    model,
    hasApiKey,
    apiKey,
    mcpUrl,
    mcpToken,
    mode: 'chat',
    readOnlySkillsDir: join(entry.store.sessionDir, '.agents', 'skills'),
  });
  return envVars;
}
