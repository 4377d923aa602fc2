import { CaretLeft } from '#icon/CaretLeft';
import { CaretRight } from '#icon/CaretRight';

interface SidebarEdgeHandlesProps {
  showLeftSidebar: boolean;
  showRightSidebar: boolean;
  onExpandLeft: () => void;
  onExpandRight: () => void;
}

/** Bring a hidden sidebar back from the edge where it was. */
export function SidebarEdgeHandles(props: SidebarEdgeHandlesProps) {
  return (
    <>
      {!props.showLeftSidebar && (
        <button
          type="button"
          className="edge-handle is-left"
          title="展开左侧目录栏"
          aria-label="展开左侧目录栏"
          onClick={props.onExpandLeft}
        >
          <CaretRight className="icon" weight="bold" />
        </button>
      )}
      {!props.showRightSidebar && (
        <button
          type="button"
          className="edge-handle is-right"
          title="展开右侧辅助栏"
          aria-label="展开右侧辅助栏"
          onClick={props.onExpandRight}
        >
          <CaretLeft className="icon" weight="bold" />
        </button>
      )}
    </>
  );
}
