import type { ChildProcess } from 'node:child_process';
import { PassThrough } from 'node:stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Pipe } from './pipe';

test('a message that nobody can handle takes no other with it', async () => {
  const input = new PassThrough();
  const pipe = new Pipe({
    stdio: [null, null, null, new PassThrough(), input],
    on: vi.fn(),
  } as unknown as ChildProcess);
  const failed = vi.fn();
  const usual = process.listeners('uncaughtException');
  process.removeAllListeners('uncaughtException').on('uncaughtException', failed);
  onTestFinished(() => {
    process.removeAllListeners('uncaughtException');
    for (const listener of usual) process.on('uncaughtException', listener);
  });
  pipe.browser.on('Inspector.targetCrashed', () => {
    throw new Error('unexpected');
  });
  const answer = pipe.browser.send('Browser.getVersion');
  input.write('{"method":"Inspector.targetCrashed"}\0{"id":1,"result":"a"}\0');
  expect(await answer).toBe('a');
  expect(failed).toHaveBeenCalledOnce();
});
