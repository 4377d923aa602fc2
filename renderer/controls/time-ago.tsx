import { useSyncExternalStore } from 'react';
import { formatRelativeTime } from './relative-time';

/** How long ago an ISO time was. It stays right in a window that is open for days. */
export const TimeAgo = ({ of }: { of: string }) => useSyncExternalStore(eachMinute, () => formatRelativeTime(of));

function eachMinute(look: () => void): () => void {
  const timer = setInterval(look, 60_000);
  return () => clearInterval(timer);
}
