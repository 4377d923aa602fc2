import type { ScopeChange } from '#shared/records/knowledge';
import type { Follower } from '../ground';

interface SourceStore {
  /** Without a new folder, what was chosen for the book is dropped. */
  moveBook(oldBookRoot: string, newBookRoot?: string): unknown;
  updateScope(id: string, change: ScopeChange): unknown;
}

/** Keeps the choices for each book in step with the books. `chosen` names the sources that may be on for a new one. */
export const followBooks = (name: string, store: SourceStore, chosen: 'mountIds' | 'connectorIds'): Follower => ({
  name,
  bookMoved: (from, to) => store.moveBook(from, to),
  bookDeleted: (bookRoot) => store.moveBook(bookRoot),
  async knowledgeChosen(bookKey, { [chosen]: ids }) {
    let any = false;
    for (const id of ids) {
      try {
        await store.updateScope(id, { bookKey, bookEnabled: true });
        any = true;
      } catch {} // It no longer exists.
    }
    return any;
  },
});
