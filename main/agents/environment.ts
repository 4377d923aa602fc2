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

/** Without an environment of their own, agents get the keys of no provider at all. */
const STRIPPED_DEFAULT_SECRET_ENV_KEYS: readonly string[] = [
  'ANTHROPIC_API_KEY',
  'OPENAI_API_KEY',
  'GEMINI_API_KEY',
  'GOOGLE_API_KEY',
  'DEEPSEEK_API_KEY',
  'OPENROUTER_API_KEY',
  'ZHIPU_API_KEY',
  'DASHSCOPE_API_KEY',
  'MOONSHOT_API_KEY',
  'SILICONFLOW_API_KEY',
  'QUILVANE_MCP_TOKEN',
];

const LOOPBACK = ['127.0.0.1', 'localhost', '::1'];

/**
 * The whole environment of an agent tool. It keeps the keys that the tools log in with. An extra variable without a
 * value removes the variable.
 */
export function buildExternalCliEnv(
  baseEnv: Environment = process.env,
  extraEnv: Environment = {},
  stripPrefixes: readonly string[] = [],
): Record<string, string> {
  const isSecret = (name: string) => STRIPPED_SECRET_ENV_KEYS.includes(name.toUpperCase());
  return composed(baseEnv, (name) => isSecret(name) || startsWithAny(name, stripPrefixes), extraEnv);
}

/** The environment of an agent whose starter did not compose one. */
export function buildAcpChildEnv(
  baseEnv: Environment,
  extraEnv: Environment = {},
  stripEnvPrefixes: readonly string[] = [],
): Record<string, string> {
  const isSecret = (name: string) => STRIPPED_DEFAULT_SECRET_ENV_KEYS.includes(name);
  return composed(baseEnv, (name) => isSecret(name) || startsWithAny(name, stripEnvPrefixes), extraEnv);
}

function composed(base: Environment, isRemoved: (name: string) => boolean, extra: Environment): Record<string, string> {
  const kept = Object.entries(base).filter(([name]) => !isRemoved(name));
  const env = Object.fromEntries(
    Object.entries({ ...Object.fromEntries(kept), ...extra }).filter(
      (entry): entry is [string, string] => entry[1] !== undefined,
    ),
  );
  // The tools reach the book through a server on this computer, which no proxy can reach.
  const listed = `${env.NO_PROXY ?? ''},${env.no_proxy ?? ''}`.split(',').map((host) => host.trim());
  const exempt = [...new Set([...listed.filter(Boolean), ...LOOPBACK])].join(',');
  return { ...env, NO_PROXY: exempt, no_proxy: exempt };
}

const startsWithAny = (name: string, prefixes: readonly string[]) =>
  prefixes.some((prefix) => prefix !== '' && name.toLowerCase().startsWith(prefix.toLowerCase()));
