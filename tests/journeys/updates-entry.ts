import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserHost } from '../../host/browser';
import { FirstSteps } from '../../host/browser/first-steps';
import { Application } from '../../main/app/application';

/**
 * The program with recorded answers in the place of the network: by the end of each address, from `network.json` in the
 * folder of its data. Everything else is as in `main/main.ts`.
 */
const userData = process.env.QUILVANE_USER_DATA!;
const recorded: Record<string, string> = JSON.parse(readFileSync(join(userData, 'network.json'), 'utf8'));

const network = {
  resolve: async () => [{ address: '93.184.216.34', family: 4 }],
  async get(url: string) {
    const [, answer] = Object.entries(recorded).find(([end]) => url.endsWith(end)) ?? [];
    const body = Buffer.from(answer ?? '');
    return {
      status: answer === undefined ? 404 : 200,
      headers: { 'content-length': String(body.length) },
      body: (async function* () {
        yield body;
      })(),
      discard() {},
    };
  },
};

const host = new BrowserHost('1.0.0', new FirstSteps(userData));
await new Application(host, userData, { updater: { network, hasAppUpdateConfig: true } }).run();
