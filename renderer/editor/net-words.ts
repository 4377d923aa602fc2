import { useEffect, useMemo, useState } from 'react';
import type { ExpansionSyntaxOptions } from '#shared/records/expansion';
import { countNovelNetWords } from '#shared/text/net-words';
import { useEditorPrefsStore } from '../state/editor-prefs';
import { type PaneDocument, usePaneDocument } from './pane-document';

const PAUSE_MS = 300;

/** The net words of a document open in this window, 0 without one. */
export const useOpenDocumentNetWords = (relPath: string | null): number =>
  useNetWords(usePaneDocument(relPath ?? ''), useExpansionSyntax());

/** How the writer marks what the assistant is to expand. */
export function useExpansionSyntax(): ExpansionSyntaxOptions {
  const syntax = useEditorPrefsStore((prefs) => prefs.expansionSyntax);
  const prefix = useEditorPrefsStore((prefs) => prefs.expansionPrefix);
  return useMemo(() => ({ syntax, prefix }), [syntax, prefix]);
}

/** They follow when the writer pauses: in a long text they take longer to count than a key may. */
export function useNetWords(document: PaneDocument, options: ExpansionSyntaxOptions): number {
  const [words, setWords] = useState(0);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const count = () => setWords(countOnce(document.buffer()?.content ?? '', options));
    count();
    const unsubscribe = document.subscribe(() => {
      clearTimeout(timer);
      timer = setTimeout(count, PAUSE_MS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [document, options]);
  return words;
}

let last = { content: '', options: {} as ExpansionSyntaxOptions, words: 0 };

/** Several places show the words of the same text at once. */
function countOnce(content: string, options: ExpansionSyntaxOptions): number {
  if (content !== last.content || options !== last.options) {
    last = { content, options, words: countNovelNetWords(content, options) };
  }
  return last.words;
}
