import { useEffect, useEffectEvent, useState } from 'react';
import type { KbDocKind, KbSearchHit, KbTree } from '#shared/records/knowledge';
import { api, newestOnly } from '../state/bridge';

const MOST_DOCS = 200;
const MOST_HITS = 24;
const TYPING_PAUSE_MS = 220;

/** Empty values leave nothing out. */
export interface ShelfFilter {
  mountId: string;
  folderPrefix: string;
  docKind: KbDocKind | '';
}

const ALL: ShelfFilter = { mountId: '', folderPrefix: '', docKind: '' };

/** What the mounted folders of a book hold, and what is found in them: always the answer to the latest request. */
export function useShelf(bookKey: string | null) {
  const [tree, setTree] = useState<KbTree | null>(null);
  const [query, setQuery] = useState('');
  const [hits, setHits] = useState<KbSearchHit[]>([]);
  const [searchMessage, setSearchMessage] = useState<string | null>(null);
  const [isListing, setIsListing] = useState(true);
  const [isSearching, setIsSearching] = useState(false);
  const [newestListing] = useState(newestOnly);
  const [newestSearch] = useState(newestOnly);

  const [filter, setFilter] = useState(ALL);
  const { mountId, folderPrefix, docKind } = filter;
  const [filteredBook, setFilteredBook] = useState(bookKey);
  if (filteredBook !== bookKey) {
    // Another book may use other folders.
    setFilteredBook(bookKey);
    setFilter({ ...ALL, docKind });
  }
  const request = {
    bookKey,
    mountId: mountId || undefined,
    folderPrefix: folderPrefix || undefined,
    docKind: docKind || undefined,
  };

  const loadTree = useEffectEvent(async () => {
    const isNewest = newestListing();
    setIsListing(true);
    const answer = await api.kb.listTree({ ...request, limit: MOST_DOCS });
    if (!isNewest()) return;
    setIsListing(false);
    if (!answer.ok) return;
    setTree(answer.data);
    const isUsed = answer.data.mounts.some((mount) => mount.id === mountId && mount.effectiveEnabled);
    if (mountId && !isUsed) setFilter({ ...ALL, docKind });
  });
  useEffect(() => void loadTree(), [bookKey, mountId, folderPrefix, docKind]);

  const runSearch = useEffectEvent(async () => {
    const isNewest = newestSearch();
    const words = query.trim();
    setIsSearching(words !== '');
    if (!words) {
      setHits([]);
      setSearchMessage(null);
      return;
    }
    const answer = await api.kb.search({ ...request, query: words, limit: MOST_HITS });
    if (!isNewest()) return;
    setIsSearching(false);
    if (answer.ok) setHits(answer.data.hits);
    setSearchMessage(answer.ok ? answer.data.message : answer.error);
  });
  useEffect(() => {
    const timer = setTimeout(() => void runSearch(), query.trim() ? TYPING_PAUSE_MS : 0);
    return () => clearTimeout(timer);
  }, [query, bookKey, mountId, folderPrefix, docKind]);

  return {
    tree,
    query,
    setQuery,
    filter,
    setFilter,
    hits,
    searchMessage,
    loading: isListing || isSearching,
    loadTree,
    runSearch,
    /** Lists and searches again after the folders have changed. */
    reload: () => Promise.all([loadTree(), query.trim() && runSearch()]),
  };
}
