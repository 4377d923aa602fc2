import type { KbMountStatus } from '#shared/records/knowledge';

/**
 * What the writer must hear after these folders were read again; empty when all went well. The request itself succeeds
 * even when a folder is gone.
 */
export function syncTrouble(mounts: readonly KbMountStatus[]): string {
  const incomplete = mounts.filter(({ lastError }) => lastError);
  if (incomplete.length === 0) return '';
  return `未能完整同步：${incomplete.map(({ name, lastError }) => `「${name}」${lastError}`).join('；')}`;
}
