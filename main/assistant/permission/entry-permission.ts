import type { ManuscriptEditPermissionState } from '#shared/records/assistant';
import type { ChannelTarget } from '#shared/records/settings';
import { SandboxError } from '../../errors';
import type { BookEntry, ManuscriptPermissionStore } from '../entry';

type PermittedEntry = Pick<BookEntry, 'bookRoot' | 'sessionManuscriptWriteAllowed' | 'activeTurnAllowManuscriptWrite'>;

/**
 * The writer's switch: may the assistant change the chapters of this book, in its present conversation or, with the
 * scope "book", until further notice. Switching it off ends both.
 */
export async function applyEntryManuscriptPermission(
  entry: PermittedEntry,
  enabled: boolean,
  scope: 'session' | 'book',
  store: ManuscriptPermissionStore,
): Promise<void> {
  if (!entry.bookRoot) throw new SandboxError('NO_BOOK_SELECTED', '当前未绑定作品目录，无法配置正文编辑权限');
  entry.sessionManuscriptWriteAllowed = enabled;
  if (!enabled) entry.activeTurnAllowManuscriptWrite = false;
  if (!enabled || scope === 'book') await store.setBookAllowed(entry.bookRoot, enabled);
}

export function getManuscriptEditPermissionState(
  { bookRoot, sessionManuscriptWriteAllowed }: PermittedEntry,
  store: ManuscriptPermissionStore,
): ManuscriptEditPermissionState {
  const sessionAllowed = bookRoot !== null && sessionManuscriptWriteAllowed;
  const bookAllowed = bookRoot !== null && store.isBookAllowed(bookRoot);
  return { enabled: sessionAllowed || bookAllowed, sessionAllowed, bookAllowed };
}

/**
 * Whether everything that this channel writes goes through the book's tools, which is the condition for changing
 * chapters. These agents run with their own file tools switched off.
 */
export const isManuscriptWriteChannelIsolated = (target: ChannelTarget): boolean =>
  target.kind === 'builtin-engine' || ['claude', 'codex'].includes(target.cliInstanceId.trim());
