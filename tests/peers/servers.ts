/*
 * Connects the program to servers of the Model Context Protocol, over their streams or over HTTP,
 * and tries that the assistant can read through them but not write. The played model makes each
 * call, and what it is told in return is what the checks look at. `connects` must run first, since
 * it writes the file to be read and sets the `connectorId` that the others use. `ends` removes the
 * connector and looks for processes left behind.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KbConnectorInput } from '#shared/records/connectors';
import { answered } from '../answered';
import { processesOf, survivors } from '../processes';
import { type Peer, Workplace } from './workplace';

type Call = { toolName: string; arguments?: object };

interface Server {
  /** The last part of its package's name, and how it is spoken with unless by its streams. */
  name: string;
  /** How a writer connects it. Its folder is the program's home. */
  connect(home: string): KbConnectorInput;
  /**
   * This tool must be among those discovered, and `answer` must occur in what it returns. The call
   * in `writes` must be refused.
   */
  reads: Call;
  answer: string;
  writes: Call;
}

const PORT = 43_117;
const ADDRESS = `http://127.0.0.1:${PORT}/mcp`;
const everything = {
  reads: { toolName: 'echo', arguments: { message: '灯塔' } },
  answer: 'Echo: 灯塔',
  writes: { toolName: 'toggle-simulated-logging' },
};

const ALL: Server[] = [
  {
    name: 'server-everything',
    connect: () => ({ kind: 'mcp-stdio', command: 'mcp-server-everything', args: ['stdio'] }),
    ...everything,
  },
  {
    name: 'server-everything (HTTP)',
    connect: () => ({ kind: 'mcp-http', endpointUrl: ADDRESS }),
    ...everything,
  },
  {
    name: 'server-filesystem',
    // The home is both the folder that the server may open and the one it starts in, so the bare
    // name 潮汐.md leads to the file that `connects` writes.
    connect: (home) => ({ kind: 'mcp-stdio', command: 'mcp-server-filesystem', args: [home], cwd: home }),
    reads: { toolName: 'read_text_file', arguments: { path: '潮汐.md' } },
    answer: '初一和十五涨大潮。',
    writes: { toolName: 'write_file', arguments: { path: '潮汐.md', content: '改' } },
  },
  {
    name: 'server-memory',
    // Nothing has been stored yet, so the check looks for a key of the returned graph, not for any
    // content.
    connect: () => ({ kind: 'mcp-stdio', command: 'mcp-server-memory' }),
    reads: { toolName: 'read_graph' },
    answer: 'entities',
    writes: { toolName: 'create_entities', arguments: { entities: [] } },
  },
];

export const SERVERS: Peer[] = ALL.map((server) => ({
  name: `@modelcontextprotocol/${server.name}`,
  package: `@modelcontextprotocol/${server.name.split(' ')[0]}`,
  async open(folder) {
    const place = await Workplace.open(folder);
    let listening: ChildProcess | undefined;
    if (server.name.endsWith('(HTTP)')) {
      // The program does not start this server, so it must listen before the checks begin. Its
      // HOME is not the program's home, by which `processesOf` tells what belongs to the program.
      const env = { PATH: process.env.PATH, HOME: folder, PORT: String(PORT) };
      listening = spawn(join(folder, 'bin/mcp-server-everything'), ['streamableHttp'], { env, stdio: 'ignore' });
      // Any response counts, even one with an error status. A refused connection gives false, so
      // the wait goes on.
      const answers = () => fetch(ADDRESS).then(Boolean, () => false);
      await place.program.until('server', answers);
    }
    return {
      checks: checksOf(server, place),
      async close() {
        listening?.kill();
        await place.close();
      },
    };
  },
}));

function checksOf({ connect, reads, answer, writes }: Server, { program, page, model }: Workplace) {
  const before = processesOf(program.home);
  let connectorId = '';

  /** Lets the assistant's model call the tool, and returns what it was told. */
  async function call(args: Call): Promise<string> {
    model.script.push({ toolCalls: [{ name: 'kb_external_query', args: { connectorId, ...args } }] }, { text: '好。' });
    const state = answered(await page.evaluate(() => novelApi!.assistant.send({ bookId: '.', text: '何时涨潮？' })));
    if (state.lastError) throw new Error(state.lastError.message);
    // The model is asked a second time after its call, and that request ends with the tool's
    // result. A refusal arrives here as text too, not as an exception.
    return JSON.stringify(model.chats.at(-1)!.body.messages.at(-1));
  }

  return {
    async connects() {
      writeFileSync(join(program.home, '潮汐.md'), '初一和十五涨大潮。');
      const input = { ...connect(program.home), enabledByDefault: true };
      const added = answered(await page.evaluate((input) => novelApi!.kbConnector.add(input), input));
      connectorId = added.connector.id;
      const { connector } = answered(await page.evaluate((id) => novelApi!.kbConnector.onboard({ id }), connectorId));
      if (connector.lastError) throw new Error(connector.lastError);
      if (!connector.discoveredTools?.some(({ name }) => name === reads.toolName))
        throw new Error('its tools are not known');
    },
    async 'is read'() {
      const told = await call(reads);
      if (!told.includes(answer)) throw new Error(told);
    },
    async 'is not written'() {
      const told = await call(writes);
      if (!told.includes('只读')) throw new Error(told);
    },
    async ends() {
      answered(await page.evaluate((id) => novelApi!.kbConnector.remove({ id }), connectorId));
      const started = processesOf(program.home).filter((pid) => !before.includes(pid));
      // The program still runs here, so only processes that came after `before` count, and those
      // of its browser are left out by their name.
      const left = (await survivors(started)).filter((name) => !name.startsWith('chrom'));
      if (left.length > 0) throw new Error(`still running: ${left.join(', ')}`);
    },
  };
}
