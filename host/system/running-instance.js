// Plain JavaScript, because `npm start` asks for a running instance before anything is installed or built.
import { createHash } from 'node:crypto';
import { existsSync, openSync, realpathSync } from 'node:fs';
import { createConnection } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { isAbsolute, join } from 'node:path';

export const TAKEN = 'taken';

/** The folder in which this system keeps the settings of the current user's programs. */
export function appDataFolder(platform = process.platform, env = process.env) {
  if (platform === 'darwin') return join(homedir(), 'Library/Application Support');
  if (platform === 'win32') return env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');
  const { XDG_CONFIG_HOME: named } = env;
  // The desktop's standards ignore a relative path here.
  return named && isAbsolute(named) ? named : join(homedir(), '.config');
}

/**
 * On Windows a socket has a name that vanishes with its process. Elsewhere it is a file, and lies where no other user
 * can make one: whoever listens at this address first can keep the program from starting.
 * @param {string} folder the real path of the user-data folder
 * @param {NodeJS.Platform} platform
 */
export function addressFor(folder, platform) {
  const name = `quilvane-${createHash('sha256').update(folder).digest('hex').slice(0, 32)}`;
  if (platform === 'win32') return `\\\\.\\pipe\\${name}`;
  const file = join(folder, 'instance.sock');
  // The system takes no longer address than this.
  if (Buffer.byteLength(file) < 100) return file;
  // The temporary folder of macOS belongs to the user. That of Linux is everybody's, but an open folder has a short name.
  return platform === 'darwin' ? join(tmpdir(), name) : `/proc/self/fd/${openSync(folder, 'r')}/instance.sock`;
}

/**
 * Resolves to "taken" when the running instance takes over, to "gone" when it ended or does not answer, and to "dead"
 * when nobody listens at a socket that is still there.
 * @param {string} address
 * @param {number} patience in milliseconds
 * @returns {Promise<'taken' | 'gone' | 'dead'>}
 */
export function handOver(address, patience) {
  return new Promise((resolve) => {
    let said = '';
    let isDead = false;
    const socket = createConnection(address)
      .setEncoding('utf8')
      .on('data', (text) => {
        said += text;
      })
      .on('error', (/** @type {NodeJS.ErrnoException} */ error) => {
        isDead = error.code === 'ECONNREFUSED' || error.code === 'ENOTSOCK';
      })
      .on('close', () => resolve(said === TAKEN ? TAKEN : isDead ? 'dead' : 'gone'));
    const timer = setTimeout(() => socket.destroy(), Math.max(0, patience));
    socket.on('close', () => clearTimeout(timer));
  });
}

/**
 * Whether an instance with this user-data folder runs. It has brought its window to the front then.
 * @param {string} folder
 */
export async function isRunning(folder) {
  return (
    existsSync(folder) && (await handOver(addressFor(realpathSync.native(folder), process.platform), 5000)) === TAKEN
  );
}
