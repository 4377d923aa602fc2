import { join } from 'node:path';
import { APP_USER_DATA_DIR_NAME } from '#shared/app';
import { BrowserHost } from '../host/browser';
import packageFile from '../package.json';

const host = new BrowserHost(packageFile.version);
const userDataPath = process.env.QUILVANE_USER_DATA ?? join(host.getPath('appData'), APP_USER_DATA_DIR_NAME);
host.warmUp(userDataPath).catch(() => {});
// Only now: loading it takes a while.
const { Application } = await import('./app/application');
await new Application(host, userDataPath).run();

// Somebody may be writing from here on: neither a fault in the background nor a closed terminal takes the windows along.
process.on('uncaughtException', (error) => console.error('[Quilvane] Unexpected error:', error));
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
