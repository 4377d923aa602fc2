import { type Dirent, readdirSync, statSync } from 'node:fs';
import { extname, join } from 'node:path';
import { isStrictlyInside, type RealPath, realPath } from '../../files';
import {
  hasHiddenOrSkippedSegment,
  isHiddenOrSkipped,
  MAX_REFERENCE_FILE_BYTES,
  posixFrom,
  verifyPinnedMountRoot,
} from '../../sources';
import { takeTurns } from '../../turns';
import { type KbFileMeta, mapExtToFormat } from '../parsing/knowledge-file';

const MAX_KB_FILES_PER_MOUNT = 10_000;
/** The root is depth 0. */
const MAX_KB_SCAN_DEPTH = 32;
/** Word keeps such a file beside each document that it has open: a name, no text. */
const OWNER_FILE = '~$';

export interface KbScan {
  /** Folder by folder, sorted by name. */
  files: KbFileMeta[];
  /** Folders that were not wholly seen; "" is the root. What was indexed of them may still exist. */
  incompleteDirs: string[];
  /** How many files and folders could not be looked at. */
  skipped: number;
  truncatedByLimit: boolean;
}

/** Lists the files of a mounted folder that can be indexed. */
export async function scanKbFolderFilesAsync(
  pinnedRealRoot: string,
  options: { expectedIdentity?: string; maxFiles?: number; isAborted?(): boolean } = {},
): Promise<KbScan> {
  const { expectedIdentity, maxFiles = MAX_KB_FILES_PER_MOUNT, isAborted = () => false } = options;
  const root = verifyPinnedMountRoot(pinnedRealRoot, expectedIdentity);
  const scan: KbScan = { files: [], incompleteDirs: [], skipped: 0, truncatedByLimit: false };
  const visited = new Set<string>([root]);
  const { compare } = new Intl.Collator('zh-CN');
  const turn = takeTurns();

  const walk = async (folder: RealPath, folderPath: string, depth: number): Promise<void> => {
    if (isAborted()) return;
    let isComplete = depth <= MAX_KB_SCAN_DEPTH;
    let entries: Dirent[] = [];
    try {
      if (isComplete) entries = readdirSync(folder, { withFileTypes: true });
    } catch {
      isComplete = false;
      scan.skipped++;
    }
    for (const entry of entries.sort((a, b) => compare(a.name, b.name))) {
      if (scan.files.length >= Math.max(1, maxFiles)) {
        scan.truncatedByLimit = true;
        isComplete = false;
        break;
      }
      await turn();
      if (isAborted()) return;
      if (isHiddenOrSkipped(entry.name) || entry.name.startsWith(OWNER_FILE)) continue;
      const relPath = folderPath ? `${folderPath}/${entry.name}` : entry.name;
      const format = mapExtToFormat(extname(entry.name));
      if (entry.isFile() && !format) continue;
      try {
        const real = placeOf(root, folder, entry);
        if (!real) continue;
        const found = statSync(real);
        if (found.isDirectory()) {
          if (visited.has(real)) continue;
          visited.add(real);
          await walk(real, relPath, depth + 1);
        } else if (format && found.isFile() && found.size > 0 && found.size <= MAX_REFERENCE_FILE_BYTES) {
          scan.files.push({ relPath, folderPath, format, size: found.size, mtimeMs: found.mtimeMs });
        }
      } catch (error) {
        const isGone = (error as NodeJS.ErrnoException).code === 'ENOENT';
        // Nothing can be found by a name that is not UTF-8, as in old archives. It is read with replaced characters.
        if (!isGone || relPath.includes('\uFFFD')) scan.skipped++;
        if (!isGone) isComplete = false;
      }
    }
    if (!isComplete) scan.incompleteDirs.push(folderPath);
  };
  await walk(root, '', 0);
  return scan;
}

/** Where an entry really lies; null when that is outside of the root or hidden in it. */
function placeOf(root: RealPath, folder: RealPath, entry: Dirent): RealPath | null {
  const path = join(folder, entry.name) as RealPath;
  if (!entry.isSymbolicLink()) return path;
  const real = realPath(path);
  return isStrictlyInside(root, real) && !hasHiddenOrSkippedSegment(posixFrom(root, real)) ? real : null;
}
