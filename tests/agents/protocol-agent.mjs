/**
 * An agent made with the libraries of both protocols that it speaks, so that it can show where we differ from them. When
 * the writer says "read(<path>)", it does so through the server that it was given.
 */
import { Readable, Writable } from 'node:stream';
import { agent, methods, ndJsonStream } from '@agentclientprotocol/sdk';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';

const option = (id, values) => {
  const [currentValue] = values;
  return { id, name: id, type: 'select', currentValue, options: values.map((value) => ({ value, name: value })) };
};
const { options, ...model } = option('model', ['large', 'small']);
const inGroups = { ...model, options: [{ group: 'all', name: 'All', options }] };
const configOptions = [inGroups, option('thought_level', ['low', 'high'])];
const { session } = methods.agent;
const chosen = { model: 'large', thought_level: 'low', server: undefined };

async function connect({ url, headers }) {
  const requestInit = { headers: Object.fromEntries(headers.map(({ name, value }) => [name, value])) };
  const client = new Client({ name: 'protocol-agent', version: '7.1' });
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }));
  await client.listTools();
  return client;
}

async function readDocument(path) {
  const { content } = await chosen.server.callTool({ name: 'book_read_file', arguments: { path } });
  return content[0].text;
}

agent({ name: 'protocol-agent' })
  .onRequest(methods.agent.initialize, () => ({
    protocolVersion: 1,
    agentInfo: { name: 'protocol-agent', version: '7.1' },
    agentCapabilities: { mcpCapabilities: { http: true } },
  }))
  .onRequest(session.new, async ({ params }) => {
    for (const server of params.mcpServers) chosen.server = await connect(server).catch(() => {});
    return { sessionId: 'of the library', configOptions };
  })
  .onRequest(session.setConfigOption, ({ params }) => {
    chosen[params.configId] = params.value;
    return { configOptions };
  })
  .onRequest(session.prompt, async ({ params, client }) => {
    const { sessionId, prompt } = params;
    const tell = (sessionUpdate, text) => {
      const update = { sessionUpdate, content: { type: 'text', text } };
      return client.notify(methods.client.session.update, { sessionId, update });
    };
    await tell('agent_thought_chunk', `${chosen.model}, effort ${chosen.thought_level}`);
    const { outcome } = await client.request(methods.client.session.requestPermission, {
      sessionId,
      toolCall: { toolCallId: 'call-1', kind: 'fetch', title: 'Look it up' },
      options: [{ optionId: 'yes', name: 'Allow', kind: 'allow_once' }],
    });
    const [, path] = /read\((\S+)\)/.exec(prompt[0].text) ?? [];
    const answer = path ? await readDocument(path) : prompt[0].text;
    await tell('agent_message_chunk', `${outcome.outcome} ${outcome.optionId}: ${answer}`);
    return { stopReason: 'end_turn' };
  })
  .connect(ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin)));
