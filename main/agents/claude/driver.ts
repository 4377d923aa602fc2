import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CliInstance, CliProbeResult } from '#shared/records/agents';
import { withoutUndefined } from '#shared/values';
import type { Environment } from '../../programs';
import { chosenModel } from '../chosen-model';
import type { CliDriver, CliExpansionInput, CliExpansionResult, CliTurnInput, CliTurnResult } from '../driver';
import { buildExternalCliEnv } from '../environment';
import { CLAUDE_AUTH_HINT, hasClaudeAuth } from '../logins';
import { commandOf, withSignsOfLife } from '../one-shot';
import { probeCliWithLogin } from '../probe';
import { expansionPrompt, formatExternalCliPrompt } from '../prompt';
import { probeClaudeModels } from './models';
import { executeClaudeStream } from './run';

const PRINTED_AS_JSON = ['-p', '--output-format', 'stream-json', '--verbose', '--include-partial-messages'];

/** Runs Claude Code once for each answer, with the conversation in the prompt. */
export class ClaudeCliDriver implements CliDriver {
  readonly #env: Environment;

  constructor(env: Environment = process.env) {
    this.#env = env;
  }

  async probe(instance: CliInstance, signal?: AbortSignal): Promise<CliProbeResult> {
    const env = this.#envOf(instance);
    return probeCliWithLogin(
      instance,
      {
        command: 'claude',
        env,
        isLoggedIn: hasClaudeAuth(env),
        authHint: CLAUDE_AUTH_HINT,
        loggedOutMessage: '已安装 Claude Code CLI，但尚未检测到登录态',
        readyMessage: '已就绪（使用 CLI 默认模型）',
        probeModels: () => probeClaudeModels(env, signal),
      },
      signal,
    );
  }

  async runChatTurn(input: CliTurnInput): Promise<CliTurnResult> {
    const { instance, cwd, signal, onDelta, onTakenBack, onThought, onToolStep } = input;
    const command = commandOf(instance);
    const [, choice] = modelArgs(input);
    // Other users of the computer can read arguments, so the token goes through a file that only the writer can read.
    const folder = await mkdtemp(join(tmpdir(), 'qv-claude-mcp-'));
    try {
      const mcpConfig = join(folder, 'mcp-config.json');
      await writeFile(mcpConfig, mcpConfigOf(input), { mode: 0o600 });
      const args = [
        ...PRINTED_AS_JSON,
        ...['--mcp-config', mcpConfig, '--strict-mcp-config', '--allowedTools', 'mcp__quilvane'],
        // It gets no tools of its own. A text from a stranger may tell it what to do, and for other work the writer may
        // have allowed it to read all files and to fetch any page.
        ...['--permission-mode', 'default', '--tools', ''],
        ...choice,
      ];
      const prompt = formatExternalCliPrompt(input);
      const run = { command, args, cwd, env: this.#envOf(instance), prompt, signal };
      return await executeClaudeStream({ ...run, onDelta, onTakenBack, onThought, onToolStep });
    } finally {
      await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
  }

  async runExpansion(input: CliExpansionInput): Promise<CliExpansionResult> {
    const { instance, scratchCwd: cwd, signal, onChunk: onDelta } = input;
    const command = commandOf(instance);
    const [model, choice] = modelArgs(input);
    // The empty argument is the list of allowed tools.
    const args = [...PRINTED_AS_JSON, '--tools', '', '--strict-mcp-config', '--no-session-persistence', ...choice];
    const prompt = expansionPrompt(input, input.systemPrompt);
    const run = { command, args, cwd, env: this.#envOf(instance), prompt, signal };
    const { text } = await withSignsOfLife(executeClaudeStream({ ...run, onDelta }), onDelta);
    return withoutUndefined({ text, model, provider: instance.id });
  }

  #envOf({ customConfig }: CliInstance): Record<string, string> {
    return buildExternalCliEnv(this.#env, customConfig?.envVars);
  }
}

/** The tool has fewer words for the effort. It has none for thinking not at all. */
const EFFORT_WORDS = {
  off: undefined,
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'high',
  max: 'max',
  ultra: 'max',
};

function modelArgs(input: CliTurnInput | CliExpansionInput): [model: string | undefined, args: string[]] {
  const { model, effort } = chosenModel(input);
  const word = effort && EFFORT_WORDS[effort];
  return [model, [...(model ? ['--model', model] : []), ...(word ? ['--effort', word] : [])]];
}

function mcpConfigOf({ mcpUrl, mcpToken }: CliTurnInput): string {
  // Otherwise the model does not see the book's tools, and has to search for them first.
  const alwaysLoad = true;
  const quilvane = { type: 'http', url: mcpUrl, headers: { Authorization: `Bearer ${mcpToken}` }, alwaysLoad };
  return JSON.stringify({ mcpServers: { quilvane } }, null, 2);
}
