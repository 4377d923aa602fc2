// Plain JavaScript, because `npm start` asks it before anything is installed or built.
import { accessSync, constants, existsSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

export const NO_BROWSER =
  '没有找到可用的浏览器。请安装 Chrome、Edge、Chromium 或 Brave 中的任意一个（在 Debian 上运行 sudo apt install chromium，在 Ubuntu 上运行 sudo snap install chromium），然后再试一次。装在别处的，用环境变量 QUILVANE_BROWSER 指明它的位置。';

/**
 * The program of an installed browser that can show the application's windows; null when there is none.
 * @returns {string | null}
 */
export function findBrowser() {
  const named = process.env.QUILVANE_BROWSER;
  if (named) return inPath(named).find(isProgram) ?? null;
  const places = usualPlaces();
  // A snap or Flatpak starts slowly and knows little of the desktop, so any other browser is better.
  return (
    places.find((place) => isProgram(place) && !storeOf(place)) ??
    [...places, ...placesOfStores()].find(isProgram) ??
    placesOfDeepin().find(isProgram) ??
    null
  );
}

const CHROMIUM_SNAP = '/snap/bin/chromium';

/**
 * For a browser that came as a snap or Flatpak: the folder into which it may write in any case, for hidden ones, such as
 * that of our data, are closed to it; and the name by which desktops know its windows. Null for any other browser.
 * @param {string} program
 */
export function storeOf(program) {
  // On Ubuntu, the program of this name only starts the snap.
  const started = program.endsWith('/chromium-browser') && existsSync(CHROMIUM_SNAP) ? CHROMIUM_SNAP : program;
  const [, store, name] = /\/(snap|flatpak\/exports)\/bin\/([^/]+)$/.exec(started) ?? [];
  if (!name) return null;
  return store === 'snap'
    ? { folder: join(homedir(), 'snap', name, 'common'), desktopName: `${name}_${name}` }
    : { folder: join(homedir(), '.var/app', name, 'data'), desktopName: name };
}

const LINUX_NAMES = [
  'google-chrome-stable',
  'google-chrome',
  'chromium',
  'chromium-browser',
  'microsoft-edge-stable',
  'microsoft-edge',
  'brave-browser',
  'brave',
];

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
  return LINUX_NAMES.flatMap(inPath);
}

/** Snaps and Flatpaks lie here, in folders that not every shell has on its path. */
function placesOfStores() {
  const flatpaks = ['/var/lib', join(homedir(), '.local/share')].map((folder) => join(folder, 'flatpak/exports/bin'));
  return [
    ...['chromium', 'brave'].flatMap((name) => [`/snap/bin/${name}`, `/var/lib/snapd/snap/bin/${name}`]),
    ...['com.google.Chrome', 'org.chromium.Chromium', 'com.microsoft.Edge', 'com.brave.Browser'].flatMap((name) =>
      flatpaks.map((folder) => join(folder, name)),
    ),
  ];
}

/** What the app store of deepin and UOS has installed is not on the path: only its desktop entries tell where it lies. */
export function placesOfDeepin(apps = '/opt/apps') {
  const starts = new RegExp(`^Exec=(?:env (?:\\S+=\\S* )*)?"?(/\\S*/(?:${LINUX_NAMES.join('|')}))"?(?: |$)`, 'm');
  return filesIn(apps)
    .flatMap((app) => filesIn(join(app, 'entries/applications')))
    .flatMap((entry) => readable(() => (starts.exec(readFileSync(entry, 'utf8')) ?? []).slice(1)));
}

/** @param {string} folder */
const filesIn = (folder) => readable(() => readdirSync(folder).map((name) => join(folder, name)));

/**
 * Nothing for what is missing or closed to us.
 * @param {() => string[]} read
 */
function readable(read) {
  try {
    return read();
  } catch {
    return [];
  }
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
