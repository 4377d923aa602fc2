import './error-banner.css';
import { WarningCircle } from '#icon/WarningCircle';
import { X } from '#icon/X';
import { IconButton } from '../controls/icon-button';
import { useOverlayStore } from '../state/overlay-store';
import { closeError } from '../state/workspace/buffers';
import { useWorkspaceStore } from '../state/workspace-store';

/** Shows the last error until the writer closes it. */
export function ErrorBanner() {
  const message = useOverlayStore((state) => state.errorMessage);
  return (
    message && (
      <div className="banner is-error window-banner" role="alert">
        <WarningCircle className="icon" />
        <span>{message}</span>
        <IconButton icon={X} title="关闭错误提示" onClick={() => closeError(useWorkspaceStore)} />
      </div>
    )
  );
}
