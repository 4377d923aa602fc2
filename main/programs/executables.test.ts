import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { collectCliSearchDirs, resolveCommandBinary } from './executables';
import { resolveSpawnCommand } from './spawn-command';

/** The files of a Windows that is played here: paths and contents. Other paths lead to the real disk. */
const windowsFiles = vi.hoisted(() => new Map<string, string>());
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return {
    ...fs,
    statSync: (path: string, ...more: []) =>
      windowsFiles.has(path) ? { isFile: () => true } : fs.statSync(path, ...more),
    readFileSync: (path: string, ...more: []) => windowsFiles.get(path) ?? fs.readFileSync(path, ...more),
  };
});

test('finds a command on the search path and where agent tools install themselves', () => {
  const home = temporaryFolder();
  const program = (path: string, mode = 0o755) => {
    mkdirSync(join(home, path, '..'), { recursive: true });
    writeFileSync(join(home, path), '');
    chmodSync(join(home, path), mode);
    return join(home, path);
  };
  const env = { HOME: home, PATH: ` ${home}/first : :${home}/second:${home}/first` };
  const inBun = program('.bun/bin/agy');
  expect(resolveCommandBinary(' agy ', env, 'linux')).toBe(inBun);
  program('first/agy', 0o644);
  const inSecond = program('second/agy');
  expect(resolveCommandBinary('agy', env, 'linux')).toBe(inSecond);
  expect(resolveCommandBinary(inSecond, {}, 'linux')).toBe(inSecond);
  for (const missing of ['', ' ', 'nothing', `${home}/second`, './agy']) {
    expect(resolveCommandBinary(missing, env, 'linux')).toBeNull();
  }
});

test('on Windows tries every extension in one folder before the next folder', () => {
  const env = { Path: 'C:\\tools;D:\\more', USERPROFILE: 'C:\\Users\\ann' };
  expect(collectCliSearchDirs(env, 'win32')).toEqual([
    'C:\\tools',
    'D:\\more',
    'C:\\Users\\ann\\AppData\\Roaming\\npm',
    'C:\\Users\\ann\\AppData\\Local\\Programs\\opencode',
    'C:\\Users\\ann\\AppData\\Local\\agy\\bin',
    'C:\\Users\\ann\\AppData\\Local\\Programs\\agy\\bin',
    'C:\\Users\\ann\\AppData\\Local\\Programs\\OpenAI\\Codex\\bin',
    'C:\\Users\\ann\\.opencode\\bin',
    'C:\\Users\\ann\\.local\\bin',
  ]);
  for (const path of ['D:\\more\\agy.exe', 'C:\\tools\\agy', 'C:\\tools\\agy.bat']) {
    windowsFiles.set(path, '');
    expect(resolveCommandBinary('agy', env, 'win32')).toBe(path);
  }
  expect(resolveCommandBinary('D:\\more\\agy', {}, 'win32')).toBe('D:\\more\\agy.exe');
});

test('on Windows starts the program behind a batch file, never the batch file', () => {
  const env = { PATH: 'C:\\node' };
  const start = (command: string) => {
    const { command: program, args } = resolveSpawnCommand(command, ['-p', 'a "b" %PATH%'], env, 'win32');
    return [program, ...args.slice(0, -2)];
  };
  windowsFiles.set('C:\\npm\\native.cmd', '').set('C:\\npm\\native.exe', '');
  expect(start('C:\\npm\\native.cmd')).toEqual(['C:\\npm\\native.exe']);

  windowsFiles.set('C:\\npm\\lib\\cli.js', '').set('C:\\npm\\lib\\real.exe', '');
  windowsFiles.set('C:\\npm\\script.CMD', '"%dp0%\\gone.exe" %*\n"%_prog%"  "%dp0%\\lib\\cli.js" %*');
  expect(start('C:\\npm\\script.CMD')).toEqual([process.execPath, 'C:\\npm\\lib\\cli.js']);
  windowsFiles.set('C:\\node\\node.exe', '');
  expect(start('C:\\npm\\script.CMD')).toEqual(['C:\\node\\node.exe', 'C:\\npm\\lib\\cli.js']);
  windowsFiles.set('C:\\npm\\plain.bat', 'node %~dp0lib\\cli.js %*');
  expect(start('C:\\npm\\plain.bat')).toEqual(['C:\\node\\node.exe', 'C:\\npm\\lib\\cli.js']);
  windowsFiles.set('C:\\npm\\other.bat', '@"%~dp0\\lib\\real.exe" %*');
  expect(start('C:\\npm\\other.bat')).toEqual(['C:\\npm\\lib\\real.exe']);
  const shimOf = (prog: string) => `IF EXIST "%dp0%\\${prog}.exe" (\r\n)\r\n"%_prog%"  "%dp0%\\lib\\tool" %*\r\n`;
  const pnpmShimOf = (prog: string) => `@IF EXIST "%~dp0\\${prog}.exe" (\r\n  ${prog}  "%~dp0\\lib\\tool" %*\r\n)`;
  windowsFiles.set('C:\\node\\lib\\tool', '');
  for (const shim of [shimOf, pnpmShimOf]) {
    windowsFiles.set('C:\\node\\tool.cmd', shim('node'));
    expect(start('C:\\node\\tool.cmd')).toEqual(['C:\\node\\node.exe', 'C:\\node\\lib\\tool']);
    windowsFiles.set('C:\\node\\tool.cmd', shim('sh'));
    expect(() => start('C:\\node\\tool.cmd')).toThrow('无法解析');
  }
  windowsFiles.set('C:\\node\\bin\\npm-prefix.js', '').set('C:\\node\\bin\\npx-cli.js', '');
  const npx = ['PREFIX_JS=%~dp0\\bin\\npm-prefix.js', 'CLI_JS=%~dp0\\bin\\npx-cli.js', 'CLI_JS=%%F\\bin\\npx-cli.js'];
  windowsFiles.set('C:\\node\\npx.cmd', npx.map((name) => `SET "${name}"\r\n`).join(''));
  expect(start('C:\\node\\npx.cmd')).toEqual(['C:\\node\\node.exe', 'C:\\node\\bin\\npx-cli.js']);

  windowsFiles.set('C:\\npm\\broken.cmd', 'node "%dp0%\\missing.js"');
  expect(() => start('C:\\npm\\broken.cmd')).toThrow('Windows 批处理包装脚本 C:\\npm\\broken.cmd 无法解析');
  expect(resolveSpawnCommand('/bin/tool.cmd', ['a'], env, 'linux')).toEqual({
    command: '/bin/tool.cmd',
    args: ['a'],
    env,
  });
});
