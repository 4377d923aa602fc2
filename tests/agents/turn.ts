import type { AcpConnection, CliExpansionInput, CliTurnInput } from '../../main/agents';
import type { CliInstance, CliProbeResult } from '../../shared/records/agents';
import type { ToolStep } from '../../shared/records/assistant';
import type { CustomCliConfig } from '../../shared/records/settings';
import { temporaryFolder } from '../temporary-folder';

/** A tool as the registry lists it when its program was found. */
export function instanceOf(id: string, commandPath: string, customConfig?: CustomCliConfig): CliInstance {
  const found = { command: id, commandPath, available: true, supportsExpansion: true, customConfig };
  const probe: CliProbeResult = { cliId: id, status: 'ready', available: true, models: [], commandPath, message: '' };
  return { id, name: id, description: '', source: 'preset', protocol: 'acp-stdio', ...found, probe };
}

/** The input of a turn, and all that its caller hears. */
export function turnOf(instance: CliInstance, given: Partial<CliTurnInput> = {}) {
  const heard = { text: '', thought: '', steps: [] as ToolStep[], retired: 0 };
  const kept: { client?: AcpConnection; sessionId?: string } = {};
  const input: CliTurnInput = {
    instance,
    modelId: '__cli_default__',
    systemPrompt: 'Help the writer.',
    historyMessages: [{ role: 'assistant', content: 'Earlier answer' }],
    priorContext: 'Long ago',
    userPrompt: '继续写',
    cwd: temporaryFolder(),
    bookRoot: null,
    mcpUrl: 'http://127.0.0.1:1/mcp',
    mcpToken: 'secret-token',
    mcpTools: [],
    signal: new AbortController().signal,
    onAcpClientCreated: async (client, sessionId) => void Object.assign(kept, { client, sessionId }),
    onAcpClientRetired: () => {
      heard.retired += 1;
    },
    onDelta: (text) => {
      heard.text += text;
    },
    onTakenBack: (text) => {
      heard.text = heard.text.slice(0, -text.length);
    },
    onThought: (text) => {
      heard.thought += text;
    },
    onToolStep: (step) => heard.steps.push(step),
    onPermissionRequest: async () => ({ outcome: 'cancelled' }),
    ...given,
  };
  return { input, heard, kept };
}

/** The input of an expansion, and its text piece by piece. */
export function expansionOf(instance: CliInstance, given: Partial<CliExpansionInput> = {}) {
  const chunks: string[] = [];
  const input: CliExpansionInput = {
    instance,
    modelId: '__cli_default__',
    systemPrompt: 'Fill the gap.',
    userPayloadJson: '{"task":"雨夜"}',
    scratchCwd: temporaryFolder(),
    signal: new AbortController().signal,
    onChunk: (text) => chunks.push(text),
    ...given,
  };
  return { input, chunks };
}
