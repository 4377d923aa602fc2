import { beforeEach, expect, test, vi } from 'vitest';
import { HeldBridge } from '../../tests/held-bridge';
import { useOverlayStore } from '../state/overlay-store';
import { answerCloseCheck } from './close-check';

let bridge: HeldBridge;
beforeEach(() => {
  bridge = new HeldBridge();
});

async function close(isStored: boolean): Promise<boolean | undefined> {
  void answerCloseCheck(
    { requestId: '1', reason: 'close' },
    { untilSaved: async () => {}, unsaved: () => [], saveTheRest: async () => isStored },
  );
  await expect.poll(() => bridge.waiting('window:confirmClose').length).toBe(1);
  const [answer] = bridge.waiting('window:confirmClose');
  await bridge.answer('window:confirmClose', { ok: true });
  return answer?.allow;
}

test('a window with words that cannot be saved stays open, until the writer soon closes it again', async () => {
  expect(await close(false)).toBe(false);
  expect(useOverlayStore.getState().statusMessage).toMatch('未能保存');
  expect(await close(false)).toBe(true);
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000);
  expect(await close(true)).toBe(true);
  expect(await close(false)).toBe(false);
});
