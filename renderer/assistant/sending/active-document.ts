import type { ActiveDocumentPayload } from '#shared/records/assistant';
import { sourceFor } from '../../state/assistant-draft-store';
import { activeBook, resolveBookIdForRelPath, useWorkspaceStore } from '../../state/workspace-store';

/** A document up to this length goes along whole. */
const WINDOW = 3600;
/** The excerpt grows by less than this to begin and end with whole lines. */
const LINE_REACH = 200;

/** The open document as the assistant gets it: around the cursor when it is long. Null while it cannot be read. */
export function buildActiveDocumentPayload(relPath: string | null): ActiveDocumentPayload | null {
  const { openFiles, viewStates, snapshot, activeBookId } = useWorkspaceStore.getState();
  const buffer = relPath ? openFiles[relPath] : undefined;
  if (!relPath || !buffer || buffer.loading || buffer.error) return null;
  // In an open library, the assistant of another book may be asked.
  const bookId = resolveBookIdForRelPath(snapshot, relPath);
  const book = snapshot?.books.find(({ id }) => id === bookId);
  return {
    relPath: sourceFor(activeBook({ snapshot, activeBookId }), { relPath, book }),
    ...excerptAround(buffer.content, viewStates[relPath]?.head ?? 0),
    dirty: buffer.dirty,
  };
}

/** `startLine` and `cursorLine` count from 1; the first in the whole text, the second in the excerpt. */
export function excerptAround(text: string, head: number) {
  const cursor = Math.max(0, Math.min(head, text.length));
  let start = 0;
  let end = text.length;
  if (text.length > WINDOW) {
    start = Math.max(0, cursor - WINDOW / 2);
    end = Math.min(text.length, start + WINDOW);
    start = Math.max(0, end - WINDOW);
    const lineBefore = start > 0 ? text.lastIndexOf('\n', start) : -1;
    if (lineBefore >= 0 && start - lineBefore < LINE_REACH) start = lineBefore + 1;
    const lineEnd = text.indexOf('\n', end);
    if (lineEnd >= 0 && lineEnd - end < LINE_REACH) end = lineEnd;
  }
  return {
    content: text.slice(start, end),
    startLine: 1 + lineFeeds(text, 0, start),
    cursorLine: 1 + lineFeeds(text, start, cursor),
  };
}

function lineFeeds(text: string, from: number, to: number): number {
  let count = 0;
  for (let at = text.indexOf('\n', from); at >= 0 && at < to; at = text.indexOf('\n', at + 1)) count++;
  return count;
}
