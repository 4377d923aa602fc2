/** How the width of the main window is shared out, so that the editor always keeps a readable column. */

export const MIN_EDITOR_BUDGET_PX = 420;
export const RIGHT_UTILITY_RAIL_PX = 44;
export const RIGHT_SIDEBAR_MIN_WIDTH_PX = 240;
export const SIDEBAR_MAX_RATIO = 0.42;
export const SIDEBAR_COLLAPSE_THRESHOLD_PX = 130;
/** Stands for a window that has no width yet. */
export const DEFAULT_VIEWPORT_PX = 1280;

interface OtherSidebar {
  otherSidebarOpen?: boolean;
  otherSidebarWidth?: number;
  reservedRailPx?: number;
}

/** How wide a sidebar may be; its minimum holds even where the editor then gets too little. */
export function clampSidebarWidth(
  rawWidth: number,
  minWidth: number,
  viewportWidth: number,
  { otherSidebarOpen = false, otherSidebarWidth = 0, reservedRailPx = RIGHT_UTILITY_RAIL_PX }: OtherSidebar = {},
): number {
  const viewport = viewportWidth > 0 ? viewportWidth : DEFAULT_VIEWPORT_PX;
  const besideEditor = viewport - (otherSidebarOpen ? otherSidebarWidth : 0) - reservedRailPx - MIN_EDITOR_BUDGET_PX;
  return hold(Math.round(rawWidth), minWidth, Math.min(Math.floor(viewport * SIDEBAR_MAX_RATIO), besideEditor));
}

/** Dragged this narrow, a sidebar closes. */
export const shouldCollapseSidebarOnDrag = (rawWidth: number): boolean => rawWidth < SIDEBAR_COLLAPSE_THRESHOLD_PX;

export interface DockedLayout {
  containerWidth: number;
  leftWidth: number;
  rightWidth: number;
  leftOpen: boolean;
  rightOpen: boolean;
}

export interface LayoutBudget {
  /** The right sidebar floats over the editor. */
  rightOverlay: boolean;
  /** The left sidebar is folded away, though the writer left it open. */
  autoCollapsedLeft: boolean;
  effectiveRightWidth: number;
}

/** Gives way in this order: the right sidebar narrows, the left one folds, the right one floats. */
export function computeDockedLayoutBudget(layout: DockedLayout): LayoutBudget {
  const { containerWidth, leftWidth, rightWidth, leftOpen, rightOpen } = layout;
  const roomWithoutLeft = containerWidth - RIGHT_UTILITY_RAIL_PX - MIN_EDITOR_BUDGET_PX;
  const room = roomWithoutLeft - (leftOpen ? leftWidth : 0);

  if (containerWidth <= 0 || !rightOpen) {
    const autoCollapsedLeft = containerWidth > 0 && leftOpen && room < 0;
    return { rightOverlay: false, autoCollapsedLeft, effectiveRightWidth: rightWidth };
  }
  const docked = (available: number, autoCollapsedLeft: boolean) => ({
    rightOverlay: false,
    autoCollapsedLeft,
    effectiveRightWidth: hold(rightWidth, RIGHT_SIDEBAR_MIN_WIDTH_PX, available),
  });
  if (room >= RIGHT_SIDEBAR_MIN_WIDTH_PX) return docked(room, false);
  if (roomWithoutLeft >= RIGHT_SIDEBAR_MIN_WIDTH_PX) return docked(roomWithoutLeft, leftOpen);
  return {
    rightOverlay: true,
    autoCollapsedLeft: leftOpen,
    effectiveRightWidth: Math.min(
      rightWidth,
      Math.max(RIGHT_SIDEBAR_MIN_WIDTH_PX, containerWidth - RIGHT_UTILITY_RAIL_PX),
    ),
  };
}

/** Between the two, and never below the minimum. */
const hold = (width: number, min: number, max: number) => Math.max(min, Math.min(width, max));
