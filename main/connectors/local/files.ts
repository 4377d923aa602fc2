/*
 * Lists, searches and slices a connected local folder. Each of the three exported entry points
 * takes the real root from verifyPinnedLocalRoot and resolves the caller's path against it.
 * Listing and searching pass walkContainedTree a callback whose false ends the walk, while a slice
 * goes straight to one file. Contents come through readContainedFile, decodeChinese and linesOf in
 * both cases, so a line number from a search can be used as the start of a slice. A root that is a
 * single SQLite file is listed as one entry, yields no matches and is refused as a slice.
 */
import { statSync } from 'node:fs';
import { basename, extname } from 'node:path';
import type { KbRootType } from '#shared/records/connectors';
import { cutText } from '#shared/text/cut';
import { trimmedText, withoutUndefined } from '#shared/values';
import { attempt } from '../../attempt';
import type { RealPath } from '../../files';
import {
  decodeChinese,
  isSqliteFile,
  resolveContainedPath,
  verifyPinnedLocalRoot,
  walkContainedTree,
} from '../../sources';
import type { KbConnectorRecord } from '../records';
import { readContainedFile } from './in-place';

/**
 * Finds its way through a folder that the writer has connected. Every call checks the folder anew, and looks only at
 * what is visible and really lies in it.
 */

const DEFAULT_EXPLORE_ENTRIES = 120;
const MAX_EXPLORE_ENTRIES = 300;
const MAX_QUERY_CHARS = 200;
const MAX_PATTERN_CHARS = 100;
/**
 * Bounds the work of a pattern on one line. A match past this column is not found, whereas a plain
 * word is looked for in the whole line.
 */
const PATTERN_WINDOW_CHARS = 2000;
const MAX_GREP_MATCHES = 40;
const MAX_GREP_SCAN_FILES = 400;
const MAX_GREP_FILE_BYTES = 2 * 2 ** 20;
const MAX_GREP_LINE_CHARS = 240;
const MAX_SLICE_FILE_BYTES = 4 * 2 ** 20;
const MAX_SLICE_LINES = 200;
const DEFAULT_SLICE_LINES = 80;
const MAX_SLICE_BYTES = 16 * 1024;
/**
 * A zero character after these bytes does not stop a slice, but a search skips a file that has one
 * anywhere.
 */
const SNIFFED_BYTES = 4096;

/**
 * A search takes only these extensions, while a slice takes whatever is not listed as binary: a
 * .log file can be sliced but is not searched.
 */
const TEXT_GREP_EXTS = ['.md', '.markdown', '.txt', '.json', '.jsonl', '.csv', '.tsv', '.yaml', '.yml'];
const BINARY_SLICE_EXTS = [
  ...['.sqlite', '.db', '.sqlite3', '.sqlite-wal', '.sqlite-shm'],
  ...['.png', '.jpg', '.jpeg', '.gif', '.webp', '.bmp', '.ico', '.pdf', '.zip', '.gz', '.tar', '.7z', '.rar'],
  ...['.epub', '.docx', '.xlsx', '.pptx', '.exe', '.dll', '.so', '.dylib', '.wasm', '.bin', '.mp3', '.mp4', '.wav'],
];

export interface ConnectorDirEntry {
  relPath: string;
  name: string;
  kind: 'dir' | 'file';
  ext?: string;
  sizeBytes: number;
  isSqlite?: true;
}

interface ConnectorDirListing {
  connectorId: string;
  rootType: KbRootType;
  basePath: string;
  entries: ConnectorDirEntry[];
  truncated: boolean;
}

/** Lists a folder with all that lies below it, the nearest first. */
export function exploreConnectorDir(
  connector: KbConnectorRecord,
  subPath?: string,
  maxEntries?: number,
): ConnectorDirListing {
  const { realRoot, rootType } = verifyPinnedLocalRoot(connector);
  // Zero counts as not given and becomes 120; -5 becomes 1 and 1000 becomes 300.
  const most = within(maxEntries || DEFAULT_EXPLORE_ENTRIES, MAX_EXPLORE_ENTRIES);
  const listing: ConnectorDirListing = {
    connectorId: connector.id,
    rootType,
    basePath: '.',
    entries: [],
    truncated: false,
  };
  if (rootType === 'sqlite-file') {
    const name = basename(realRoot);
    listing.entries.push(entryOf({ relPath: name, name, isDir: false, size: statSync(realRoot).size }));
    return listing;
  }
  const start = startFolder(realRoot, subPath);
  listing.basePath = start.relPosix || '.';
  walkContainedTree(realRoot, start.realTarget, start.relPosix, (entry) => {
    // Set only when one more entry arrives after the list is full, so a folder with exactly `most`
    // entries is not called truncated.
    listing.truncated = listing.entries.length === most;
    if (!listing.truncated) listing.entries.push(entryOf(entry));
    return !listing.truncated;
  });
  return listing;
}

interface ConnectorGrepResult {
  connectorId: string;
  query: string;
  matches: { relPath: string; line: number; text: string }[];
  scannedFiles: number;
  truncated: boolean;
}

/** Searches text files for a word or a pattern. A pattern may run for ever, so this must be run where it can be ended. */
export function grepConnectorFiles(
  connector: KbConnectorRecord,
  rawQuery: string,
  { regex, subPath, maxMatches = MAX_GREP_MATCHES }: { regex?: boolean; subPath?: string; maxMatches?: number } = {},
): ConnectorGrepResult {
  const query = trimmedText(rawQuery);
  if (!query || query.length > MAX_QUERY_CHARS || query.includes('\0')) throw new Error('检索词无效（需 1~200 字符）');
  const { realRoot, rootType } = verifyPinnedLocalRoot(connector);
  const found: ConnectorGrepResult = {
    connectorId: connector.id,
    query,
    matches: [],
    scannedFiles: 0,
    truncated: false,
  };
  if (rootType === 'sqlite-file') return found;
  const isMatch = regex === true ? patternTest(query) : wordTest(query);
  // Unlike the limit of a listing, zero is not replaced by the default here: it is raised to 1.
  const most = within(maxMatches, MAX_GREP_MATCHES);
  const start = startFolder(realRoot, subPath);
  walkContainedTree(realRoot, start.realTarget, start.relPosix, ({ relPath, isDir, size }) => {
    found.truncated = found.scannedFiles === MAX_GREP_SCAN_FILES || found.matches.length === most;
    if (found.truncated) return false;
    if (isDir || size === 0 || size > MAX_GREP_FILE_BYTES || !TEXT_GREP_EXTS.includes(extOf(relPath))) return true;
    // Counted before the read, so files that turn out unreadable or binary use up the limit as
    // well.
    found.scannedFiles++;
    // A file that cannot be read is passed over and does not end the search.
    const text = attempt(() => decodeChinese(readContainedFile(realRoot, relPath, MAX_GREP_FILE_BYTES)));
    if (!text || text.includes('\0')) return true;
    for (const [index, line] of linesOf(text).entries()) {
      if (!isMatch(line)) continue;
      found.matches.push({ relPath, line: index + 1, text: cutText(line.trim(), MAX_GREP_LINE_CHARS) });
      // Stops at the last permitted match without looking further, so `truncated` is true even if
      // no other match exists.
      if (found.matches.length === most) {
        found.truncated = true;
        return false;
      }
    }
    return true;
  });
  return found;
}

interface ConnectorFileSlice {
  connectorId: string;
  relPath: string;
  startLine: number;
  endLine: number;
  totalLines: number;
  content: string;
  truncated: boolean;
}

/** Reads some lines of a text file, each with its number. */
export function readConnectorFileSlice(
  connector: KbConnectorRecord,
  relPath: string,
  startLine?: number,
  lineCount?: number,
): ConnectorFileSlice {
  const { realRoot, rootType } = verifyPinnedLocalRoot(connector);
  if (rootType === 'sqlite-file') {
    throw new Error('单文件 SQLite 连接器不支持文本切片读取，请使用 kb_sqlite_inspect / kb_sqlite_query');
  }
  const { relPosix } = resolveContainedPath(realRoot, relPath, 'file');
  if (BINARY_SLICE_EXTS.includes(extOf(relPosix))) throw new Error(`拒绝以文本方式读取二进制或数据库文件: ${relPosix}`);
  const bytes = readContainedFile(realRoot, relPosix, MAX_SLICE_FILE_BYTES);
  // Texts in UTF-16 have such bytes, too, but no such characters.
  if (decodeChinese(bytes.subarray(0, SNIFFED_BYTES)).includes('\0')) {
    throw new Error(`检测到二进制空字节，拒绝作为文本读取: ${relPosix}`);
  }

  const lines = linesOf(decodeChinese(bytes));
  // A start beyond the end becomes the line after the last: 50 in a file of 10 lines gives 11,
  // with no content and an `endLine` of 10.
  const first = Math.min(within(startLine || 1, Number.MAX_SAFE_INTEGER), lines.length + 1);
  const taken: string[] = [];
  // The extra byte offsets the line feed charged to the first line: a single numbered line of
  // exactly 16384 bytes leaves 0 and is taken whole.
  let room = MAX_SLICE_BYTES + 1;
  for (const line of lines.slice(first - 1, first - 1 + within(lineCount || DEFAULT_SLICE_LINES, MAX_SLICE_LINES))) {
    const numbered = `${first + taken.length}: ${line}`;
    // One for the line feed before it, which the first line does not have.
    room -= Buffer.byteLength(numbered) + 1;
    if (room < 0) {
      // Only a first line that is too long gets cut, so that the answer is not empty. A later one
      // is left out whole, and the next slice can start with it.
      if (taken.length === 0) taken.push(cutBytes(numbered, MAX_SLICE_BYTES));
      break;
    }
    taken.push(numbered);
  }
  const endLine = first - 1 + taken.length;
  return {
    connectorId: connector.id,
    relPath: relPosix,
    startLine: first,
    endLine,
    totalLines: lines.length,
    content: taken.join('\n'),
    truncated: room < 0 || endLine < lines.length,
  };
}

/**
 * A missing or blank path means the root itself, whose relative path is empty; the listing shows
 * that as '.'.
 */
const startFolder = (realRoot: RealPath, subPath: string | undefined) =>
  resolveContainedPath(realRoot, trimmedText(subPath) ?? '', 'dir');

/** A whole number from 1 to `most`. */
export const within = (value: number, most: number) => Math.min(most, Math.max(1, Math.trunc(value)));

const extOf = (path: string) => extname(path).toLowerCase();

const entryOf = (entry: { relPath: string; name: string; isDir: boolean; size: number }): ConnectorDirEntry => {
  const { relPath, name, isDir, size } = entry;
  if (isDir) return { relPath, name, kind: 'dir', sizeBytes: 0 };
  // False becomes undefined so that withoutUndefined drops the key, as the type permits only true.
  // An empty extension is dropped likewise.
  const isSqlite = isSqliteFile(name) || undefined;
  return withoutUndefined({ relPath, name, kind: 'file', ext: extOf(name) || undefined, sizeBytes: size, isSqlite });
};

/**
 * A line feed at the end opens one more, empty line: 'a\nb\n' has three lines, and an empty text
 * has one.
 */
const linesOf = (text: string) => text.split(/\r?\n/);

function wordTest(query: string): (line: string) => boolean {
  const word = query.toLowerCase();
  return (line) => line.toLowerCase().includes(word);
}

/** Refuses what is known to take long for a line that does not match. */
function patternTest(query: string): (line: string) => boolean {
  // Catches a group that holds + or * and is itself repeated, as in (a+)+, and .* or .+ written
  // twice in a row, as in .*.*x.
  if (query.length > MAX_PATTERN_CHARS || /\([^()]*[+*][^()]*\)[+*?{]|(\.\*){2}|(\.\+){2}/.test(query)) {
    throw new Error('正则表达式过于复杂或存在回溯风险，请简化表达式或使用关键词检索');
  }
  const pattern = attempt(() => new RegExp(query, 'i'));
  if (!pattern) throw new Error('正则表达式语法无效');
  // Without the g flag, `test` keeps no position between calls, so one RegExp can serve line after
  // line.
  return (line) => pattern.test(line.slice(0, PATTERN_WINDOW_CHARS));
}

/** The beginning of a text that fits into so many bytes, without half a character at its end. */
const cutBytes = (text: string, max: number) =>
  new TextDecoder().decode(Buffer.from(text).subarray(0, max), { stream: true });
