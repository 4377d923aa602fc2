import { execFile } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { lastingFolder } from '../temporary-folder';
import { AGENT_TOOLS } from './agent-tools';
import { SERVERS } from './servers';
import type { Peer } from './workplace';

interface Tried {
  name: string;
  version: string;
  /** What was tried and works. */
  holds: string[];
  /** What falls short, each with the reason in one line. */
  faults: string[];
}

/** Installs the current version of each tool with `only` in its name, and tries it with the program. */
export async function tryPeers(only: string, tell: (line: string) => void): Promise<Tried[]> {
  const all: Tried[] = [];
  for (const peer of [...AGENT_TOOLS, ...SERVERS].filter(({ name }) => name.includes(only))) {
    tell(peer.name);
    const folder = lastingFolder();
    const tried: Tried = { name: peer.name, version: 'not installed', holds: [], faults: [] };
    all.push(tried);
    const step = async <T>(what: string, take: () => Promise<T>): Promise<T | undefined> => {
      try {
        const result = await take();
        tried.holds.push(what);
        tell(`  ✓ ${what}`);
        return result;
      } catch (error) {
        tried.faults.push(`${what}: ${String(error).replace(/\s+/g, ' ').slice(0, 300)}`);
        tell(`  ✗ ${tried.faults.at(-1)}`);
      }
    };
    const place = await step('installed', async () => {
      tried.version = await install(peer, folder);
      return peer.open(folder);
    });
    for (const [what, check] of Object.entries(place?.checks ?? {})) await step(what, check);
    await place?.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  }
  return all;
}

/** Installs the package as a writer would, but into the folder, and returns its version. */
async function install({ package: name }: Peer, folder: string): Promise<string> {
  // What a package runs when it is installed must not find the tools that are in use here.
  const isNeeded = ([variable]: [string, unknown]) =>
    /^(path|npm_config_.*|.*_proxy|node_extra_ca_certs)$/i.test(variable);
  const env = { ...Object.fromEntries(Object.entries(process.env).filter(isNeeded)), HOME: folder };
  const args = ['install', '--global', '--prefix', folder, `--allow-scripts=${name}`, `${name}@latest`];
  await promisify(execFile)('npm', args, { env, timeout: 600_000 });
  return JSON.parse(readFileSync(join(folder, 'lib/node_modules', name, 'package.json'), 'utf8')).version;
}
