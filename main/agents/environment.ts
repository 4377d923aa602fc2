import type { Environment } from '../programs';

/** The keys of providers that only the built-in engine uses, and what the application hands to single tools. */
const STRIPPED_SECRET_ENV_KEYS: readonly string[] = [
  'QUILVANE_PROVIDER_KEY',
  'QUILVANE_MCP_TOKEN',
  'DEEPSEEK_API_KEY',
  'MOONSHOT_API_KEY',
  'SILICONFLOW_API_KEY',
  'DASHSCOPE_API_KEY',
  'ZHIPU_API_KEY',
  'OPENROUTER_API_KEY',
];

const LOOPBACK = ['127.0.0.1', 'localhost', '::1'];

/** What single tools need, also when another tool or the writer's own command starts them. */
const NEEDED = {
  // Otherwise it reads each file of the computer that a chapter or note names behind an "@", unasked.
  CLAUDE_CODE_DISABLE_ATTACHMENTS: '1',
  // In a folder that the writer has not declared as trusted, it connects to no server, reads no skills, or does not start.
  GEMINI_CLI_TRUST_WORKSPACE: 'true',
  // Otherwise its model does not see the book's tools, and has to search for them first.
  CODEBUDDY_DEFER_TOOL_LOADING: 'false',
};

/**
 * The whole environment of an agent tool. It keeps the keys that the tools log in with. An extra variable without a
 * value removes the variable.
 */
export function buildExternalCliEnv(
  baseEnv: Environment,
  extraEnv: Environment = {},
  strippedPrefixes: readonly string[] = [],
): Record<string, string> {
  const isKept = (name: string) =>
    !STRIPPED_SECRET_ENV_KEYS.includes(name) && !strippedPrefixes.some((prefix) => name.startsWith(prefix));
  const kept = Object.entries(baseEnv).filter(([name]) => isKept(name.toUpperCase()));
  const env = Object.fromEntries(
    Object.entries({ ...Object.fromEntries(kept), ...extraEnv }).filter(
      (entry): entry is [string, string] => entry[1] !== undefined,
    ),
  );
  // The tools reach the book through a server on this computer, which no proxy can reach.
  const listed = `${env.NO_PROXY ?? ''},${env.no_proxy ?? ''}`.split(',').map((host) => host.trim());
  const exempt = [...new Set([...listed.filter(Boolean), ...LOOPBACK])].join(',');
  return { ...env, NO_PROXY: exempt, no_proxy: exempt, ...NEEDED };
}
