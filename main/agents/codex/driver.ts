import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'smol-toml';
import type { CliInstance, CliProbeResult } from '#shared/records/agents';
import { withoutUndefined } from '#shared/values';
import { attempt } from '../../attempt';
import type { Environment } from '../../programs';
import { chosenModel } from '../chosen-model';
import type { CliDriver, CliExpansionInput, CliExpansionResult, CliTurnInput, CliTurnResult } from '../driver';
import { buildExternalCliEnv } from '../environment';
import { CODEX_AUTH_HINT, codexHome, hasCodexAuth } from '../logins';
import { commandOf, withSignsOfLife } from '../one-shot';
import { probeCliWithLogin } from '../probe';
import { expansionPrompt, formatExternalCliPrompt } from '../prompt';
import { probeCodexAppServerModels } from './models';
import { executeCodexJsonl } from './run';

/**
 * Here Codex works with the book's tools alone, whatever the writer has allowed it elsewhere. A text from a stranger may
 * tell it what to do, and with the writer's plugins and connected accounts it could read their mail and send it away. A
 * command that was allowed for good would run outside the sandbox. Requests to leave the sandbox are refused unasked.
 */
const CONFINED_RUN = [
  ...['exec', '--json', '--sandbox', 'read-only', '-c', 'approval_policy="never"'],
  ...['shell_tool', 'view_image', 'apps', 'plugins'].flatMap((feature) => ['-c', `features.${feature}=false`]),
  // Otherwise Codex stays for ten seconds after each answer where its statistics server is out of reach, as in China.
  ...['-c', 'analytics.enabled=false'],
];

/** Runs Codex once for each answer, with the conversation in the prompt. */
export class CodexCliDriver implements CliDriver {
  readonly #env: Environment;

  constructor(env: Environment = process.env) {
    this.#env = env;
  }

  async probe(instance: CliInstance, signal?: AbortSignal): Promise<CliProbeResult> {
    const env = this.#envOf(instance);
    return probeCliWithLogin(
      instance,
      {
        command: 'codex',
        env,
        isLoggedIn: hasCodexAuth(env),
        authHint: CODEX_AUTH_HINT,
        loggedOutMessage: '已安装 Codex CLI，但尚未检测到登录态（~/.codex/auth.json）',
        readyMessage: '已就绪（未探测到模型列表，可手动输入模型）',
        probeModels: (commandPath) => probeCodexAppServerModels(commandPath, env, signal),
      },
      signal,
    );
  }

  async runChatTurn(input: CliTurnInput): Promise<CliTurnResult> {
    const { instance, cwd, signal, mcpUrl, mcpToken, onDelta, onThought, onToolStep } = input;
    const env = this.#envOf(instance, { QUILVANE_CODEX_MCP_TOKEN: mcpToken });
    const args = [
      ...[...CONFINED_RUN, ...withoutOwnServers(env), '--skip-git-repo-check'],
      ...['-c', `mcp_servers.quilvane.url=${JSON.stringify(mcpUrl)}`],
      ...['-c', 'mcp_servers.quilvane.bearer_token_env_var="QUILVANE_CODEX_MCP_TOKEN"'],
      // Otherwise Codex wants to ask before each call, and here there is nobody to answer.
      ...['-c', 'mcp_servers.quilvane.default_tools_approval_mode="approve"'],
      // Otherwise it drops the middle of a long chapter.
      ...['-c', 'tool_output_token_limit=100000'],
      ...modelArgs(input)[1],
    ];
    const prompt = formatExternalCliPrompt(input);
    const run = { command: commandOf(instance), args, cwd, env, prompt, signal };
    return executeCodexJsonl({ ...run, onDelta, onThought, onToolStep });
  }

  async runExpansion(input: CliExpansionInput): Promise<CliExpansionResult> {
    const { instance, scratchCwd: cwd, signal, onChunk: onDelta } = input;
    const [model, choice] = modelArgs(input);
    const env = this.#envOf(instance);
    const args = [...CONFINED_RUN, ...withoutOwnServers(env), '--ephemeral', '--skip-git-repo-check', ...choice];
    const prompt = expansionPrompt(input, input.systemPrompt);
    const run = { command: commandOf(instance), args, cwd, env, prompt, signal };
    const { text } = await withSignsOfLife(executeCodexJsonl({ ...run, onDelta }), onDelta);
    return withoutUndefined({ text, model, provider: instance.id });
  }

  #envOf({ customConfig }: CliInstance, extra?: Environment): Record<string, string> {
    return buildExternalCliEnv(this.#env, { ...customConfig?.envVars, ...extra });
  }
}

/**
 * Switches off each of the writer's own MCP servers. An empty table would only be added to theirs. All are in one table,
 * because a path to a key cannot hold a name with a dot.
 */
function withoutOwnServers(env: Environment): string[] {
  const text = attempt(() => readFileSync(join(codexHome(env), 'config.toml'), 'utf8')) ?? '';
  // A number as large as Codex takes it would be refused otherwise.
  const config = parse(text, { integersAsBigInt: true });
  const off = Object.keys(config.mcp_servers ?? {}).map((name) => `${JSON.stringify(name)}={enabled=false}`);
  return off.length > 0 ? ['-c', `mcp_servers={${off}}`] : [];
}

function modelArgs(input: CliTurnInput | CliExpansionInput): [model: string | undefined, args: string[]] {
  const { model, effort } = chosenModel(input);
  const isSent = effort && effort !== 'off';
  return [model, [...(model ? ['-m', model] : []), ...(isSent ? ['-c', `model_reasoning_effort=${effort}`] : [])]];
}
