import { useStorylineCanvasState } from '../canvas-state';

/** What lies over the canvas. */
export function StorylineCanvasOverlays() {
  const toastMessage = useStorylineCanvasState((state) => state.toastMessage);
  return (
    toastMessage && (
      <p className="toast canvas-toast" role="status">
        {toastMessage}
      </p>
    )
  );
}
