import { fileNameOf } from '#shared/document-file';
import type { RenamePair } from '#shared/records/workspace';
import { applyRenamedPairsToPath } from '#shared/renames';
import type { OpenFileBuffer } from '../open-document';

type OpenFiles = Record<string, OpenFileBuffer>;

interface ShiftedBuffers {
  openFiles: OpenFiles;
  activeRelPath: string | null;
  /** The new paths of documents with unsaved text whose own path was taken by a renamed document. */
  preservedDraftPaths: string[];
}

/**
 * Gives open documents their new paths after a renaming. When a renamed document takes the path of another open one,
 * that one is closed, or keeps its unsaved text under a free name. A name is free when no open document has it and it
 * is not in `onDisk`.
 */
export function shiftOpenBuffersBatch(
  openFiles: OpenFiles,
  activeRelPath: string | null,
  pairs: readonly RenamePair[],
  onDisk: Iterable<string> = [],
): ShiftedBuffers {
  const shifted: OpenFiles = {};
  const preservedDraftPaths: string[] = [];
  const place = (buffer: OpenFileBuffer, relPath: string) => {
    shifted[relPath] = { ...buffer, relPath, name: fileNameOf(relPath), saving: false };
  };
  const buffers = Object.values(openFiles);
  const newPath = (buffer: OpenFileBuffer) => applyRenamedPairsToPath(buffer.relPath, pairs);

  for (const buffer of buffers) if (newPath(buffer) !== buffer.relPath) place(buffer, newPath(buffer));
  const occupied = new Set([...onDisk, ...Object.keys(openFiles), ...Object.keys(shifted)]);
  for (const buffer of buffers) {
    if (newPath(buffer) !== buffer.relPath) continue;
    if (!(buffer.relPath in shifted)) shifted[buffer.relPath] = buffer;
    else if (buffer.dirty) {
      const relPath = allocatePreservedDraftKey(buffer.relPath, occupied);
      occupied.add(relPath);
      place({ ...buffer, savedContent: '', contentHash: undefined, dirty: true }, relPath);
      preservedDraftPaths.push(relPath);
    }
  }
  return {
    openFiles: shifted,
    activeRelPath: activeRelPath && applyRenamedPairsToPath(activeRelPath, pairs),
    preservedDraftPaths,
  };
}

export function allocatePreservedDraftKey(basePath: string, occupied: ReadonlySet<string>): string {
  const folder = basePath.slice(0, basePath.lastIndexOf('/') + 1);
  const name = basePath.slice(folder.length);
  const dot = name.includes('.') ? name.lastIndexOf('.') : name.length;
  // No name may be longer than 255 bytes.
  const start = folder + [...name.slice(0, dot)].slice(0, 55).join('');
  for (let i = 1; i < 1000; i++) {
    const suffix = i === 1 ? '（未保存草稿）' : `（未保存草稿_${i}）`;
    const candidate = start + suffix + name.slice(dot);
    if (!occupied.has(candidate)) return candidate;
  }
  return `${basePath}.unsaved-${Date.now()}`;
}
