import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { followDrag } from '../controls/drag';
import { shouldCollapseSidebarOnDrag } from '../state/layout-budget';

interface SidebarResize {
  side: 'left' | 'right';
  /** As it is rendered now. */
  width: number;
  /** Holds the width within its limits itself. */
  setWidth: (raw: number) => void;
  onAutoCollapse: () => void;
}

/** For the strip at a sidebar's inner edge: drags its width; dragged narrow enough, the sidebar closes. */
export function useSidebarResize({ side, width, setWidth, onAutoCollapse }: SidebarResize) {
  const [isResizing, setIsResizing] = useState(false);
  const endDrag = useRef(() => {});
  useEffect(() => () => endDrag.current(), []);

  const handlePointerDown = (event: PointerEvent) => {
    endDrag.current();
    const resize = (x: number) => {
      const raw = width + (side === 'left' ? x : -x);
      if (!shouldCollapseSidebarOnDrag(raw)) return setWidth(raw);
      endDrag.current();
      onAutoCollapse();
    };
    endDrag.current = followDrag(event, resize, () => setIsResizing(false));
    setIsResizing(true);
  };
  return { isResizing, handlePointerDown };
}
