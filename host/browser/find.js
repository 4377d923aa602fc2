// Plain JavaScript, because `npm start` asks it before anything is installed or built.
import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

export const NO_BROWSER =
  '没有找到可用的浏览器。请安装 Chrome、Edge、Chromium 或 Brave 中的任意一个（在 Debian 上运行 sudo apt install chromium），然后再试一次。装在别处的，用环境变量 QUILVANE_BROWSER 指明它的位置。';

/**
 * The program of an installed browser that can show the application's windows; null when there is none.
 * @returns {string | null}
 */
export function findBrowser() {
  const named = process.env.QUILVANE_BROWSER;
  return (named ? inPath(named) : usualPlaces()).find(isProgram) ?? null;
}

function usualPlaces() {
  const { env, platform } = process;
  if (platform === 'win32') {
    const roots = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter((root) => root !== undefined);
    return [
      'Google/Chrome/Application/chrome.exe',
      'Microsoft/Edge/Application/msedge.exe',
      'Chromium/Application/chrome.exe',
      'BraveSoftware/Brave-Browser/Application/brave.exe',
    ].flatMap((program) => roots.map((root) => join(root, program)));
  }
  if (platform === 'darwin') {
    return ['Google Chrome', 'Microsoft Edge', 'Chromium', 'Brave Browser'].flatMap((name) =>
      ['/', homedir()].map((root) => join(root, 'Applications', `${name}.app`, 'Contents/MacOS', name)),
    );
  }
  return [
    'google-chrome-stable',
    'google-chrome',
    'chromium',
    'chromium-browser',
    'microsoft-edge-stable',
    'microsoft-edge',
    'brave-browser',
    'brave',
  ].flatMap(inPath);
}

/** @param {string} program */
function inPath(program) {
  if (/[\\/]/.test(program)) return [program];
  return (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, program));
}

/** @param {string} path */
function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
