import { expect, test, vi } from 'vitest';
import { installAgent, type Scenario } from '../../../tests/agents/install';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { AcpClient, type AcpClientOptions } from './client';

const text = (content: string) => ({
  update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: content } },
});

async function start(scenario: Scenario, options: Partial<AcpClientOptions> = {}) {
  const agent = installAgent(temporaryFolder(), 'agent', scenario);
  const client = new AcpClient({ command: agent.path, args: [], env: process.env, cwd: temporaryFolder(), ...options });
  await client.initialize();
  const { sessionId } = await client.newSession();
  return { agent, client, sessionId };
}

test('asks the agent to stop when the time is over or the caller stops, and says which it was', async () => {
  const { agent, client, sessionId } = await start({ 'session/prompt': [{ hang: true }] });
  const late = client.prompt(sessionId, 'first', { timeoutMs: 50 });
  await expect(late).rejects.toMatchObject({ code: 'ACP_TIMEOUT', message: 'ACP 请求 session/prompt 超时（>50ms）' });
  const stop = new AbortController();
  const stopped = client.prompt(sessionId, 'second', { signal: stop.signal });
  stop.abort();
  await expect(stopped).rejects.toMatchObject({ code: 'CANCELLED' });
  await expect(client.prompt(sessionId, 'third', { signal: stop.signal })).rejects.toMatchObject({ code: 'CANCELLED' });
  const told = ['session/prompt', 'session/cancel', 'session/prompt', 'session/cancel'];
  await vi.waitFor(() =>
    expect(
      agent
        .requests()
        .map(([method]) => method)
        .slice(2),
    ).toEqual(told),
  );
  const waiting = expect(client.prompt(sessionId, 'fourth')).rejects.toMatchObject({ code: 'ACP_CLOSED' });
  await Promise.all([client.close(), client.close(), waiting]);
  await expect(client.newSession()).rejects.toMatchObject({ code: 'ACP_NOT_RUNNING' });
  await expect(client.initialize()).rejects.toMatchObject({ code: 'ACP_CLOSED' });
  await agent.hasEnded();
});

test('keeps the beginning of an endless answer, and hears nothing between two prompts', async () => {
  const onUpdate = vi.fn();
  const { client, sessionId } = await start(
    { 'session/new': [text('early')], 'session/prompt': [text('雨'.repeat(500_000)), text('夜'.repeat(500_000))] },
    { onUpdate },
  );
  const answer = await client.prompt(sessionId, 'write');
  expect([answer.text.length, answer.text.lastIndexOf('雨')]).toEqual([512_000, 499_999]);
  expect(onUpdate.mock.calls.map(([, { content }]) => content.text.length)).toEqual([500_000, 500_000]);
  await client.close();
});

test('answers what it does not offer, and only when an answer is expected', async () => {
  const request = { jsonrpc: '2.0', method: 'fs/read_text_file', params: {} };
  const { agent, client, sessionId } = await start({
    'session/prompt': [{ line: request }, { line: { ...request, id: 0 } }, { line: { ...request, id: 'a' } }],
  });
  await client.prompt(sessionId, 'read');
  await vi.waitFor(() => expect(agent.calls().filter(({ message }) => message?.error)).toHaveLength(2));
  expect(agent.calls().at(-2)?.message).toEqual({
    jsonrpc: '2.0',
    id: 0,
    error: { code: -32601, message: 'Unsupported client method: fs/read_text_file' },
  });
  await client.close();
});
