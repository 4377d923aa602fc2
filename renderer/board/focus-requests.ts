import { useEffect, useRef } from 'react';
import type { BoardPosition, BoardSize, CanvasPage } from '#shared/records/board';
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

/** Cards and frames made by a button have their own places on the page. The view goes there when it is elsewhere. */
export function showNewItem(id: string, position: BoardPosition, { width, height }: BoardSize): void {
  const { flow, pageId } = useStorylineCanvasState.getState();
  const view = document.querySelector('.canvas')?.getBoundingClientRect();
  if (!flow || !view) return;
  const from = flow.flowToScreenPosition(position);
  const to = flow.flowToScreenPosition({ x: position.x + width, y: position.y + height });
  const box = { left: from.x, right: to.x, top: from.y, bottom: to.y };
  if (!isSeen(box, view)) useBoardStore.getState().focusBoardTarget(pageId, [id]);
}

type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>;

const isSeen = (box: Box, view: Box) =>
  box.left < view.right && box.right > view.left && box.top < view.bottom && box.bottom > view.top;

const MARGIN = 12;

/** Moves the view just as far as whoever writes on this card needs to see all of it. `showNewItem` goes to a distant one. */
export function showWholeCard(card: Element): void {
  const { flow } = useStorylineCanvasState.getState();
  const view = card.closest('.canvas')?.getBoundingClientRect();
  if (!flow || !view) return;
  const box = card.getBoundingClientRect();
  if (!isSeen(box, view)) return;
  const x = leastShift(view.left + MARGIN - box.left, view.right - MARGIN - box.right);
  const y = leastShift(view.top + MARGIN - box.top, view.bottom - MARGIN - box.bottom);
  if (x === 0 && y === 0) return;
  const now = flow.getViewport();
  void flow.setViewport({ ...now, x: now.x + x, y: now.y + y }, { duration: 200 });
}

/** The least with which the card lies within the view, or fills it when it is larger: the middle of the three. */
const leastShift = (toStart: number, toEnd: number): number => [toStart, toEnd, 0].sort((a, b) => a - b)[1]!;
