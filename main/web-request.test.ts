import { expect, test } from 'vitest';
import { sendWebRequest } from './web-request';

test('that no address of a host answers is told with the reason', async () => {
  const resolve = async () => [
    { address: '127.0.0.1', family: 4 },
    { address: '127.0.0.2', family: 4 },
  ];
  const { signal } = new AbortController();
  await expect(sendWebRequest(new URL('http://a.test:1'), { resolve, signal })).rejects.toThrow('ECONNREFUSED 127.0.0');
});
