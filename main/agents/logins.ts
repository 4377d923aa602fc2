import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainObject, trimmedText } from '#shared/values';
import { attempt } from '../attempt';
import { type Environment, homeFolder } from '../programs';

export const AGY_AUTH_HINT = '请在终端运行 agy 完成登录后重试';
export const CLAUDE_AUTH_HINT = '请在终端运行 claude 完成登录后重试';
export const CODEX_AUTH_HINT = '请在终端运行 codex login 完成登录后重试';

export function hasCodexAuth(env: Environment): boolean {
  if (trimmedText(env.OPENAI_API_KEY) || trimmedText(env.CODEX_API_KEY)) return true;
  return existsSync(join(codexHome(env), 'auth.json'));
}

/** Where Codex keeps the writer's login and configuration. */
export const codexHome = (env: Environment) => trimmedText(env.CODEX_HOME) ?? join(homeFolder(env), '.codex');

export function hasClaudeAuth(env: Environment, platform: NodeJS.Platform = process.platform): boolean {
  if (trimmedText(env.ANTHROPIC_API_KEY) || trimmedText(env.CLAUDE_CODE_OAUTH_TOKEN)) return true;
  // macOS keeps the login in its key chain, which cannot be asked without a dialog.
  if (platform === 'darwin') return true;
  const home = homeFolder(env);
  return existsSync(join(home, '.claude', '.credentials.json')) || namesAccount(join(home, '.claude.json'));
}

let lastRead = { stamp: '', namesAccount: false };

/** The file also holds what the tool remembers of every project, so it is read again only when it has changed. */
function namesAccount(path: string): boolean {
  const found = attempt(() => statSync(path, { bigint: true }));
  if (!found?.isFile()) return false;
  const stamp = `${path} ${found.mtimeNs} ${found.size} ${found.ino}`;
  if (stamp !== lastRead.stamp) {
    const content: unknown = attempt(() => JSON.parse(readFileSync(path, 'utf8')));
    const account = isPlainObject(content) && (content.oauthAccount || content.primaryApiKey);
    const finished = isPlainObject(content) && content.hasCompletedOnboarding === true;
    lastRead = { stamp, namesAccount: Boolean(account || finished) };
  }
  return lastRead.namesAccount;
}
