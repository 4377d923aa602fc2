import { readFileSync, statSync } from 'node:fs';
import { win32 } from 'node:path';
import { attempt } from '../attempt';
import { type Environment, isExecutableFile, isWindows, resolveCommandBinary } from './executables';

interface SpawnCommand {
  command: string;
  args: string[];
  env: Environment;
}

const BATCH_FILE = /\.(cmd|bat)$/i;

/**
 * How the batch files of package managers name the program that they start. `%dp0%` is their own folder. Of several it is
 * the last: that of npx names a script before it which only finds a folder.
 */
const SHIM_TARGETS = [
  /"%dp0%\\([^"]*\.(?:js|mjs|cjs))"/gi,
  /"%~dp0\\([^"]*\.(?:js|mjs|cjs))"/gi,
  /%~dp0([^\s"]*\.(?:js|mjs|cjs))/gi,
  // CodeBuddy's script has no ending. Only a batch file whose script Node.js runs names `node.exe` before it.
  /\\node\.exe".*"%~?dp0%?\\([^"]*)" %\*/gis,
  /"%dp0%\\([^"]*\.exe)"/gi,
  /"%~dp0\\([^"]*\.exe)"/gi,
];

/** The script or program that a batch file of Windows only passes its arguments to. */
function parseWindowsCmdShimTarget(cmdFilePath: string): string | null {
  const text = attempt(() => readFileSync(cmdFilePath, 'utf8')) ?? '';
  const targets = SHIM_TARGETS.flatMap((pattern) => [...text.matchAll(pattern)].at(-1)?.[1] ?? []).map((target) =>
    win32.resolve(win32.dirname(cmdFilePath), `./${target.replaceAll('\\', '/')}`),
  );
  return targets.find((target) => attempt(() => statSync(target))?.isFile()) ?? null;
}

/**
 * What to start for a command. Windows runs batch files only through its shell, which would interpret the
 * arguments, so the program behind the batch file is started instead.
 */
export function resolveSpawnCommand(
  command: string,
  args: readonly string[],
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): SpawnCommand {
  if (!isWindows(platform) || !BATCH_FILE.test(command)) return { command, args: [...args], env };

  const sibling = command.replace(BATCH_FILE, '.exe');
  if (isExecutableFile(sibling, platform)) return { command: sibling, args: [...args], env };

  const target = parseWindowsCmdShimTarget(command);
  if (!target) {
    throw new Error(
      `Windows 批处理包装脚本 ${command} 无法解析底层可执行入口（出于安全限制禁止 shell:true 直接运行 .cmd/.bat），请改用对应的 .exe 可执行文件路径或官方原生安装包。`,
    );
  }
  if (/\.exe$/i.test(target)) return { command: target, args: [...args], env };
  const node = resolveCommandBinary('node', env, platform);
  // Without an installed Node.js the one that runs this back end does.
  const runtime = node && /\.exe$/i.test(node) ? node : process.execPath;
  return { command: runtime, args: [target, ...args], env };
}
