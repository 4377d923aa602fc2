import { useDeferredValue, useMemo } from 'react';
import type { WorkspaceBook } from '#shared/records/workspace';
import { countNovelNetWords } from '#shared/text/net-words';
import { normalizeBookCacheKey, useEditorPrefsStore } from '../state/editor-prefs';
import { useWorkspaceStore } from '../state/workspace-store';

/** The net words of an open document. In a long one they may follow the typing after a moment. */
export function useNetWords(relPath: string | null): number {
  const text = useDeferredValue(useWorkspaceStore((state) => relPath && state.openFiles[relPath]?.content));
  const syntax = useEditorPrefsStore((state) => state.expansionSyntax);
  const prefix = useEditorPrefsStore((state) => state.expansionPrefix);
  return useMemo(() => countNovelNetWords(text, { syntax, prefix }), [text, syntax, prefix]);
}

/** The book's total and today's progress, once they are loaded. */
export const useWritingStats = (book: WorkspaceBook | null) =>
  useEditorPrefsStore((state) =>
    book ? state.writingStatsById[normalizeBookCacheKey(book.id, book.bookRoot)] : undefined,
  );

/** With the digits grouped as Chinese readers know them. */
export const formatCount = (count: number): string => count.toLocaleString('zh-CN');
