import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { APP_NAME } from '#shared/app';
import { desktopData } from '../system/folders';
import { storeOf } from './find';
import { FIRST_ADDRESS, windowName } from './profile';

/** Beside the built back end lie the pages, with the icon. */
const ICON = join(fileURLToPath(new URL('..', import.meta.url)), 'dialog/icon.svg');

/**
 * On Wayland, desktops take the name and the icon of a program from its entry among the installed ones. They look for it
 * by a name that the browser makes from the address of its first window, and without an entry would show that name
 * itself. No menu lists this one; a writer who keeps the icon in the dock can start the program by it.
 */
export function writeDesktopEntry(browser: string): void {
  const folder = join(desktopData(), 'applications');
  const maker = /brave|edge/.exec(basename(browser).toLowerCase())?.[0].replace('edge', 'msedge') ?? 'chrome';
  const window = `${maker}-${windowName(FIRST_ADDRESS).replaceAll('/', '_')}-Default`;
  const store = storeOf(browser);
  const file = join(folder, `${store ? `${store.desktopName}.` : ''}${window}.desktop`);
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${APP_NAME}`,
    `Icon=${ICON}`,
    `Exec=${[process.execPath, ...process.argv.slice(1, 2)].map(quoted).join(' ')}`,
    'NoDisplay=true',
    // The windows have the shorter name where the browser shows them through X11. Those of a snap or Flatpak get only an
    // entry whose file begins with the browser's name, so this has to hold theirs.
    `StartupWMClass=${store ? window : 'quilvane'}`,
    '',
  ]
    .join('\n')
    .replaceAll('\\', '\\\\');
  try {
    if (existsSync(file) && readFileSync(file, 'utf8') === entry) return;
    mkdirSync(folder, { recursive: true });
    writeFileSync(file, entry);
  } catch {
    // The windows are the same without it.
  }
}

const quoted = (path: string) => `"${path.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;
