import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { type Bounds, type Size, titleBarHeight } from './placement';

/** What the browser is told in its own settings, because no argument says it: it offers nothing and keeps nothing. */
const SETTINGS = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false },
};

/**
 * How the address of the blank page begins with which a window of this size opens. The browser keeps the bounds of
 * windows by their addresses up to a question mark, so that each opens in its own. It also names the window so until the
 * page is there.
 */
export const blankAddress = ({ width, height }: Size) => `data:text/html;size=${width}x${height}`;

/** The window with which the browser starts has the same in every size: desktops know the program by it. */
export const FIRST_ADDRESS = 'data:text/html;quilvane';

/** What the browser makes of the address of a window. It keeps the bounds under that name, and desktops get it too. */
export const windowName = (address: string) => address.replace('data:', '_');

/**
 * Makes the folder of the browser's own data ready for a start. Only this program's browser ever works in it. The first
 * window and others of these sizes then open in them at once, and not in the browser's usual one.
 */
export function prepareProfile(folder: string, first: Bounds, sizes: readonly Size[]): void {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  dropStrangeLock(join(folder, 'SingletonLock'));
  const windows = [first, ...sizes].map((size): [string, Bounds] => [blankAddress(size), size]);
  const bounds = [[FIRST_ADDRESS, first] as const, ...windows].map(([address, size]) => {
    const { width, height, left = 10, top = titleBarHeight() } = size;
    return [windowName(address), { left, top, right: left + width, bottom: top + height, maximized: false }];
  });
  settle(join(folder, 'Default', 'Preferences'), { browser: { app_window_placement: Object.fromEntries(bounds) } });
}

/** Puts our settings among those that the browser has written, and has no page enlarged any more. */
function settle(file: string, bounds: Group): void {
  const { text, found } = read(file);
  const settings = merge(merge(found, SETTINGS), bounds);
  if (isGroup(settings.partition)) {
    const { per_host_zoom_levels: _, ...partition } = settings.partition;
    settings.partition = partition;
  }
  const next = JSON.stringify(settings);
  if (next === text) return;
  try {
    writeFileSync(`${file}.new`, next, { mode: 0o600 });
    renameSync(`${file}.new`, file);
  } catch {
    // The browser then works with the settings that it has.
  }
}

type Group = Record<string, unknown>;

const isGroup = (value: unknown): value is Group =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The browser starts anew with a file that it cannot read, and so do we. */
function read(file: string): { text: string; found: Group } {
  try {
    const text = readFileSync(file, 'utf8');
    const found: unknown = JSON.parse(text);
    return { text, found: isGroup(found) ? found : {} };
  } catch {
    return { text: '', found: {} };
  }
}

function merge(into: Group, from: Group): Group {
  const merged = { ...into };
  for (const [name, value] of Object.entries(from)) {
    const old = merged[name];
    merged[name] = isGroup(value) ? merge(isGroup(old) ? old : {}, value) : value;
  }
  return merged;
}

/**
 * A crash leaves the browser's lock behind. It sees through that by itself, but not when the computer
 * has got another name since: then it would ask the person about a strange computer, or not start at all.
 */
function dropStrangeLock(lock: string): void {
  try {
    const [, computer] = /^(.*)-\d+$/.exec(readlinkSync(lock)) ?? [];
    if (computer !== hostname()) rmSync(lock);
  } catch {
    // There is no lock.
  }
}
