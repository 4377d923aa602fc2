import type { ReactNode } from 'react';

/** What the command palette offers: a document to open or an action to perform. */
export interface PaletteItem {
  id: string;
  kind: 'file' | 'action';
  title: string;
  subtitle: string;
  /** Ready for display. */
  shortcut?: string;
  icon: ReactNode;
  run: () => unknown;
}

const MAX_SHOWN = 40;

/** The best matches first; those that match equally well, or all without a query, in their own order. */
export function searchPalette(items: readonly PaletteItem[], typed: string): PaletteItem[] {
  const query = typed.trim();
  if (!query) return items.slice(0, MAX_SHOWN);
  return items
    .map((item) => ({
      item,
      score: Math.max(fuzzyScore(item.title, query), fuzzyScore(item.subtitle, query) - 10),
    }))
    .filter(({ score }) => score >= 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_SHOWN)
    .map(({ item }) => item);
}

/** Below zero when the text does not match: it has to contain the query, or at least its characters in their order. */
export function fuzzyScore(text: string, query: string): number {
  const within = text.toLowerCase();
  const wanted = query.toLowerCase();
  if (!wanted) return 1;
  const at = within.indexOf(wanted);
  if (at >= 0) return 100 - at;
  let found = 0;
  for (let i = 0; i < within.length && found < wanted.length; i++) if (within[i] === wanted[found]) found++;
  return found === wanted.length ? 2 * found : -1;
}
