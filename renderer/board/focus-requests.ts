import { useEffect, useRef } from 'react';
import type { CanvasPage } from '#shared/records/board';
import { useBoardStore } from '../state/board-store';
import { useStorylineCanvasState, withSelection } from './canvas-state';

/** Selects and shows the cards and frames that another part of the program asks for, once their page is there. */
export function useFocusRequests(page: CanvasPage): void {
  const target = useBoardStore((state) => state.pendingFocusTarget);
  const flow = useStorylineCanvasState((state) => state.flow);
  const frame = useRef(0);
  useEffect(() => () => cancelAnimationFrame(frame.current), [page.id]);

  useEffect(() => {
    if (!flow || target?.pageId !== page.id) return;
    const cards = new Set(page.placements.map(({ id }) => id));
    const frames = new Set(page.frames.map(({ id }) => id));
    const found = target.nodeIds.filter((id) => cards.has(id) || frames.has(id));
    if (found.length > 0) {
      useStorylineCanvasState.setState(({ nodes }) => ({
        nodes: withSelection(nodes, new Set(found)),
        selectedPlacementIds: found.filter((id) => cards.has(id)),
      }));
      cancelAnimationFrame(frame.current);
      frame.current = requestAnimationFrame(() => {
        void flow.fitView({ nodes: found.map((id) => ({ id })), padding: '17%', duration: 280 });
      });
    }
    useBoardStore.getState().clearPendingFocusTarget();
  }, [target, flow, page]);
}
