import { accessSync, constants, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import { attempt } from '../attempt';

/** Environment variables by name, such as `process.env`. */
export type Environment = Readonly<Record<string, string | undefined>>;

/** A platform can be given for tests, so paths follow its rules and not those of the running system. */
const pathsOf = (platform: NodeJS.Platform) => (platform === 'win32' ? win32 : posix);

export const isWindows = (platform: NodeJS.Platform) => platform === 'win32';

export const homeFolder = (env: Environment): string => env.HOME || env.USERPROFILE || homedir();

/** The folders of the search path, and after them those in which agent tools install themselves. */
export function collectCliSearchDirs(env: Environment, platform: NodeJS.Platform): string[] {
  const { delimiter, join } = pathsOf(platform);
  const home = homeFolder(env);
  const listed = (env.PATH ?? env.Path ?? '').split(delimiter).map((folder) => folder.trim());
  const usual = isWindows(platform)
    ? [
        join(env.APPDATA || join(home, 'AppData', 'Roaming'), 'npm'),
        ...['Programs/opencode', 'agy/bin', 'Programs/agy/bin', 'Programs/OpenAI/Codex/bin'].map((folder) =>
          join(env.LOCALAPPDATA || join(home, 'AppData', 'Local'), folder),
        ),
        ...['.opencode/bin', '.local/bin'].map((folder) => join(home, folder)),
      ]
    : [
        ...['.local/bin', '.opencode/bin', '.npm-global/bin', '.bun/bin'].map((folder) => join(home, folder)),
        '/opt/homebrew/bin',
        '/usr/local/bin',
      ];
  return [...new Set([...listed.filter(Boolean), ...usual])];
}

/** The names under which a command may lie in a folder. */
function binaryCandidatesForName(name: string, platform: NodeJS.Platform): string[] {
  if (!isWindows(platform) || /\.(exe|cmd|bat)$/i.test(name)) return [name];
  return [`${name}.exe`, `${name}.cmd`, `${name}.bat`, name];
}

export function isExecutableFile(path: string, platform: NodeJS.Platform): boolean {
  if (!attempt(() => statSync(path))?.isFile()) return false;
  return isWindows(platform) || attempt(() => accessSync(path, constants.X_OK) ?? true) === true;
}

/** Finds the program that a command means: a path is taken as it is, a bare name is searched for. */
export function resolveCommandBinary(
  command: string,
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): string | null {
  const name = command.trim();
  if (!name) return null;
  const { isAbsolute, join, resolve } = pathsOf(platform);
  const names = binaryCandidatesForName(name, platform);
  const candidates =
    isAbsolute(name) || /[\\/]/.test(name)
      ? [...names, name]
      : collectCliSearchDirs(env, platform).flatMap((folder) => names.map((candidate) => join(folder, candidate)));
  const found = candidates.find((candidate) => isExecutableFile(candidate, platform));
  return found === undefined ? null : resolve(found);
}

/** A command with other names, and a variable that names its program instead of all of them. */
export interface NamedProgram {
  command: string;
  fallbackCommands?: readonly string[];
  envOverrideKey?: string;
}

export function locateProgram(
  { command, fallbackCommands = [], envOverrideKey }: NamedProgram,
  env: Environment,
  platform: NodeJS.Platform,
): string | null {
  const override = envOverrideKey && env[envOverrideKey]?.trim();
  if (override) return resolveCommandBinary(override, env, platform);
  for (const name of [command, ...fallbackCommands]) {
    const path = resolveCommandBinary(name, env, platform);
    if (path) return path;
  }
  return null;
}
