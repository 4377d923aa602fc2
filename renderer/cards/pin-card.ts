import { useCardStore } from '../state/card-store';
import { flashStatus } from '../state/overlay-store';

export const PIN_LIMIT_MESSAGE = '最多同时悬浮置顶 3 张便签卡片，请先关闭其中一张';

/** Lets a card float over the text, or takes it back into the box. */
export function togglePinnedCard(id: string): void {
  if (useCardStore.getState().toggleFloatingCard(id) !== 'limit') return;
  flashStatus(PIN_LIMIT_MESSAGE);
}
