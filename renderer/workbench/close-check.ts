import type { CloseCheckRequest } from '#shared/records/window';
import { answered } from '../state/bridge';
import { useWorkspaceStore } from '../state/workspace-store';

/**
 * May this window close? The back end is told at once that somebody answers, and gets the answer when it is
 * known. `askAboutUnsavedText` opens the question about it, if there is any: then the writer's choice is the answer.
 */
export async function answerCloseCheck(
  request: CloseCheckRequest,
  askAboutUnsavedText: (request: CloseCheckRequest) => boolean,
  saveTheRest: () => Promise<unknown>,
): Promise<void> {
  void answered(novelApi!.window.ackCloseCheck({ requestId: request.requestId }));
  const { unsavedModal, confirmClose, setQuittingLocked } = useWorkspaceStore.getState();
  if (unsavedModal) return confirmClose(request, false);
  if (askAboutUnsavedText(request)) return;

  if (request.reason === 'quit') setQuittingLocked(true);
  await saveTheRest();
  // The writer may have gone on typing until here.
  if (askAboutUnsavedText(request)) return setQuittingLocked(false);
  await confirmClose(request, true);
}
