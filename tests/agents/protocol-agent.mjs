/** An agent made with the protocol's own library, so that it can show where ours differs from the protocol. */
import { Readable, Writable } from 'node:stream';
import { agent, methods, ndJsonStream } from '@agentclientprotocol/sdk';

const EFFORTS = { id: 'thought_level', name: 'Effort', type: 'select', currentValue: 'low' };
const configOptions = [{ ...EFFORTS, options: ['low', 'high'].map((value) => ({ value, name: value })) }];
const { session } = methods.agent;
const chosen = { effort: 'low', server: '' };

agent({ name: 'protocol-agent' })
  .onRequest(methods.agent.initialize, () => ({
    protocolVersion: 1,
    agentInfo: { name: 'protocol-agent', version: '7.1' },
    agentCapabilities: { mcpCapabilities: { http: true } },
  }))
  .onRequest(session.new, ({ params }) => {
    const [server] = params.mcpServers;
    chosen.server = server ? `${server.type} ${server.name} ${server.url} ${server.headers[0].value}` : 'no server';
    return { sessionId: 'of the library', configOptions };
  })
  .onRequest(session.setConfigOption, ({ params }) => {
    chosen.effort = params.value;
    return { configOptions };
  })
  .onRequest(session.prompt, async ({ params, client }) => {
    const { sessionId, prompt } = params;
    const tell = (sessionUpdate, text) => {
      const update = { sessionUpdate, content: { type: 'text', text } };
      return client.notify(methods.client.session.update, { sessionId, update });
    };
    await tell('agent_thought_chunk', `effort ${chosen.effort}, ${chosen.server}`);
    const { outcome } = await client.request(methods.client.session.requestPermission, {
      sessionId,
      toolCall: { toolCallId: 'call-1', kind: 'fetch', title: 'Look it up' },
      options: [{ optionId: 'yes', name: 'Allow', kind: 'allow_once' }],
    });
    await tell('agent_message_chunk', `${outcome.outcome} ${outcome.optionId}: ${prompt[0].text}`);
    return { stopReason: 'end_turn' };
  })
  .connect(ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin)));
