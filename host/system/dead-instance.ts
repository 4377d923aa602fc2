import { rmSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { handOver } from './running-instance';

type Answer = Awaited<ReturnType<typeof handOver>>;

/**
 * Removes the socket of a process that crashed. Only one launch at a time may do this, and asks once more before it
 * does, because another may have become the instance meanwhile. An open transaction keeps the others out: it ends with
 * its process, however that ends.
 */
export async function clearAway(folder: string, address: string, askInstance: () => Promise<Answer>): Promise<Answer> {
  const file = new Database(join(folder, 'instance.lock'), { timeout: 0 });
  try {
    // A journal on the disk would need room, and the crash may have come from a full disk.
    file.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    const answer = await askInstance();
    if (answer === 'dead') rmSync(address, { force: true });
    return answer;
  } catch (error) {
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return 'gone';
    throw error;
  } finally {
    file.close();
  }
}
