import { expect, test, vi } from 'vitest';
import { Frame } from './frame';

test.each([
  ['as large as it should be at least', { width: 1920, height: 1040 }, { width: 960, height: 640 }],
  ['no larger than a small screen', { width: 1093, height: 574 }, { width: 960, height: 534 }],
])('a window that was made too small becomes %s', async (_, screen, bounds) => {
  const send = vi.fn(async (method: string) => {
    if (method === 'Runtime.evaluate') return { result: { value: screen } };
    return { windowId: 1, bounds: { left: 0, top: 40, width: 500, height: 534, windowState: 'normal' } };
  });
  const least = { width: 1400, height: 880, minWidth: 960, minHeight: 640 };
  await new Frame(least, send as never, () => {}).read();
  expect(send).toHaveBeenLastCalledWith('Browser.setWindowBounds', { windowId: 1, bounds });
});
