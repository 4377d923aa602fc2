import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { endpointRoot } from '#shared/endpoint-root';
import { atomicWriteJson } from '../files';
import type { ResolvedConnection } from '../models';

export interface IsolatedOpencodeInput extends Omit<ResolvedConnection, 'id' | 'name' | 'apiKeyOptional'> {
  /** The server with the book's tools, and the token for it. Only for chats. */
  mcpUrl?: string;
  mcpToken?: string;
  /** "chat" when it is missing. */
  mode?: 'chat' | 'expansion';
  /** That of the installed OpenCode, if it is known. Only for chats. */
  version?: string;
  /** The only folder that the tool may read. Only for chats. */
  readOnlySkillsDir?: string;
  /** Where the tool keeps its files, instead of a folder of the application that stays. */
  sandboxRootOverride?: string;
}

export interface IsolatedOpencode {
  configDir: string;
  configPath: string;
  /** To be laid over the environment of OpenCode. Only these hold the key and the token, no file does. */
  envVars: Record<string, string>;
}

export function isolateOpencode(userDataDir: string, input: IsolatedOpencodeInput): IsolatedOpencode {
  const { mode = 'chat', sandboxRootOverride, hasApiKey, apiKey, mcpToken } = input;
  const root = sandboxRootOverride ? resolve(sandboxRootOverride) : join(userDataDir, 'opencode-sandbox', mode);
  const folder = (name: string) => {
    const path = join(root, name);
    mkdirSync(path, { recursive: true });
    return path;
  };
  const home = folder('home');
  const configDir = folder('config');
  const data = folder('data');
  const state = folder('state');
  const cache = folder('cache');
  const configPath = join(configDir, 'opencode.json');
  const config = opencodeConfig({ ...input, mode });
  atomicWriteJson(configPath, config);
  return {
    configDir,
    configPath,
    envVars: {
      HOME: home,
      USERPROFILE: home,
      XDG_CONFIG_HOME: configDir,
      APPDATA: configDir,
      XDG_DATA_HOME: data,
      LOCALAPPDATA: data,
      XDG_STATE_HOME: state,
      XDG_CACHE_HOME: cache,
      OPENCODE_PURE: '1',
      OPENCODE_DISABLE_PROJECT_CONFIG: '1',
      OPENCODE_DISABLE_AUTOUPDATE: '1',
      OPENCODE_CONFIG: configPath,
      OPENCODE_CONFIG_DIR: configDir,
      OPENCODE_CONFIG_CONTENT: JSON.stringify(config),
      OPENCODE_PERMISSION: JSON.stringify(config.permission),
      ...(hasApiKey && apiKey && { QUILVANE_PROVIDER_KEY: apiKey }),
      ...(mcpToken && { QUILVANE_MCP_TOKEN: mcpToken }),
    },
  };
}

/** Earlier versions do not start with this setting. */
const FIRST_WITH_TOOL_OUTPUT = '1.14.25';

function opencodeConfig(input: IsolatedOpencodeInput) {
  const { providerId = 'openai', protocol, baseUrl, model, hasApiKey, mcpUrl, mode, version = '0' } = input;
  const providerKey = `quilvane_${providerId}`;
  const isAnthropic = protocol === 'anthropic';
  // The package for Anthropic expects the version in the address.
  const baseURL = endpointRoot(baseUrl, protocol) + (isAnthropic ? '/v1' : '');
  return {
    $schema: 'https://opencode.ai/config.json',
    model: `${providerKey}/${model}`,
    permission: mode === 'expansion' ? { '*': 'deny' } : chatPermissions(input.readOnlySkillsDir),
    provider: {
      [providerKey]: {
        npm: isAnthropic ? '@ai-sdk/anthropic' : '@ai-sdk/openai-compatible',
        name: `Quilvane (${providerId})`,
        options: { baseURL, ...(hasApiKey && { apiKey: '{env:QUILVANE_PROVIDER_KEY}' }) },
        models: { [model]: { name: model } },
      },
    },
    ...(mode === 'chat' &&
      mcpUrl && {
        mcp: {
          quilvane: {
            type: 'remote',
            url: mcpUrl,
            enabled: true,
            oauth: false,
            headers: { Authorization: 'Bearer {env:QUILVANE_MCP_TOKEN}' },
          },
        },
        // Of a longer answer, such as a long chapter, its model would get nothing. The book's tools have their own limits.
        ...(version.localeCompare(FIRST_WITH_TOOL_OUTPUT, undefined, { numeric: true }) >= 0 && {
          tool_output: { max_lines: 1e9, max_bytes: 1e9 },
        }),
      }),
  };
}

/** Of all rules that fit, the last one holds, so the exceptions stand after the general "deny". */
const chatPermissions = (skillsDir: string | undefined) => ({
  '*': 'deny',
  bash: 'deny',
  edit: 'deny',
  write: 'deny',
  webfetch: 'deny',
  task: 'deny',
  external_directory: 'deny',
  read: { '*': 'deny', ...(skillsDir && readable(resolve(skillsDir))) },
  skill: 'allow',
  'quilvane_*': 'allow',
});

/** For a folder outside of a repository OpenCode looks for the path without the root of the disk. */
function readable(folder: string) {
  const pattern = `${slashed(folder)}/**`;
  return { [pattern]: 'allow', [pattern.replace(/^([a-z]:)?\//i, '')]: 'allow' };
}

const slashed = (path: string) => path.replaceAll('\\', '/').replace(/\/+$/, '');
