import { createBrowserHost } from '../host/browser';
import packageFile from '../package.json';
import { Application } from './app/application';

const host = createBrowserHost({ appVersion: packageFile.version });
await new Application(host, process.env.QUILVANE_USER_DATA).run();
