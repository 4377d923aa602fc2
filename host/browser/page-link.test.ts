import { expect, test, vi } from 'vitest';
import { PageLink } from './page-link';
import { Session } from './pipe';

test('a page gets messages as soon as it is heard, whatever the browser has lost before', async () => {
  const post = vi.fn(async () => ({}));
  const session = new Session(post);
  const link = new PageLink(session, 'main', () => {});
  await link.connect({ page: '', isolated: '' }, { platform: 'linux', origin: '', title: '' });
  link.post({ kind: 'event', channel: 'window:requestCloseCheck' });
  session.deliver('Runtime.executionContextsCleared', {});
  session.deliver('Runtime.executionContextCreated', {
    context: { id: 2, name: 'quilvane', auxData: { frameId: 'main' } },
  });
  session.deliver('Runtime.bindingCalled', {
    name: 'sendToHost',
    payload: '{"kind":"painted"}',
    executionContextId: 2,
  });
  const expression = expect.stringContaining('window:requestCloseCheck');
  expect(post).toHaveBeenLastCalledWith('Runtime.evaluate', { expression, contextId: 2 }, undefined);
});
