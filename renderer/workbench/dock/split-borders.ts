import type { DockviewApi } from 'dockview-react';

const KEY_STEP_PX = 16;

/** Lets the arrow keys move the borders between splits, which the dock draws for the pointer alone. */
export function openSplitBordersToKeys(dock: DockviewApi): { dispose(): void } {
  return dock.onDidLayoutChange(() => {
    for (const border of document.querySelectorAll<HTMLElement>('.dock-layout .dv-sash')) {
      const { offsetLeft, offsetTop, parentElement } = border;
      const isUpright = border.closest('.dv-split-view-container')!.classList.contains('dv-horizontal');
      const share = isUpright ? offsetLeft / parentElement!.offsetWidth : offsetTop / parentElement!.offsetHeight;
      border.tabIndex = 0;
      border.role = 'separator';
      border.ariaLabel = '分屏边界';
      border.ariaOrientation = isUpright ? 'vertical' : 'horizontal';
      border.ariaValueNow = String(Math.round(100 * share));
      border.onkeydown = ({ key }) => {
        const [less, more] = isUpright ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
        if (key === less || key === more) drag(border, key === less ? -KEY_STEP_PX : KEY_STEP_PX);
      };
    }
  });
}

/** The dock knows the limits of each split only while its border is dragged. */
function drag(border: HTMLElement, step: number): void {
  const at = (type: string, clientX = 0, clientY = clientX) => new PointerEvent(type, { clientX, clientY });
  border.dispatchEvent(at('pointerdown'));
  document.dispatchEvent(at('pointermove', step));
  document.dispatchEvent(at('pointerup', step));
}
