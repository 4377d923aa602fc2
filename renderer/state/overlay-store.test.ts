import { expect, onTestFinished, test, vi } from 'vitest';
import { flashStatus, useOverlayStore } from './overlay-store';

test('a long message stays until it can have been read', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  for (const [message, isStillThere] of [
    ['已保存', false],
    ['导入作品失败：这个文件夹里没有「正文」，请选择以书名命名的那个文件夹，或者先在里面建好「正文」再导入', true],
  ] as const) {
    flashStatus(message);
    vi.advanceTimersByTime(3200);
    expect(useOverlayStore.getState().statusMessage === message).toBe(isStillThere);
    vi.advanceTimersByTime(10_000);
    expect(useOverlayStore.getState().statusMessage).toBeNull();
  }
});
