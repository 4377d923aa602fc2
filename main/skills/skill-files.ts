import { createHash } from 'node:crypto';
import { lstatSync, opendirSync, statSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { cutText } from '#shared/text/cut';
import { isStrictlyInside, readStart, realPath } from '../files';
import { decodeChinese } from '../sources';
import { isRealFolder, MAX_SKILL_FILE_READ_BYTES } from './safe-paths';

export const MAX_SKILL_LIST_FILES = 120;
/** Files, folders and links; hidden ones are not counted. */
const MAX_SKILL_WALK_NODES = 250;
/** The skill's own folder is level 0. */
const MAX_SKILL_WALK_DEPTH = 8;
const MAX_SKILL_HASH_TOTAL_BYTES = 1024 * 1024;
const MAX_SKILL_READ_CHARS = 32_000;

export interface SkillFileContent {
  skillId: string;
  filePath: string;
  /** All files of the skill. */
  files: string[];
  /** Present when the file goes on behind the content. */
  truncated?: true;
  content: string;
}

/** The paths of a skill's files with "/" as separator, without hidden ones and links. Empty when there is no folder. */
export function listSkillRelativeFiles(dir: string): string[] {
  const found: string[] = [];
  for (const path of walkSkillFiles(dir)) {
    found.push(path);
    if (found.length === MAX_SKILL_LIST_FILES) break;
  }
  return sortedPaths(found);
}

/** The files of a skill in the order of the disk, as far as there are not too many entries and levels. */
export function* walkSkillFiles(dir: string): Generator<string> {
  let nodesLeft = MAX_SKILL_WALK_NODES;
  function* walk(folder: string, prefix: string, depth: number): Generator<string> {
    if (depth > MAX_SKILL_WALK_DEPTH || !isRealFolder(folder)) return;
    const entries = opendirSync(folder);
    try {
      while (nodesLeft > 0) {
        const entry = entries.readSync();
        if (!entry) return;
        if (entry.name.startsWith('.')) continue;
        nodesLeft -= 1;
        if (entry.isDirectory()) yield* walk(join(folder, entry.name), `${prefix}${entry.name}/`, depth + 1);
        else if (entry.isFile()) yield prefix + entry.name;
      }
    } finally {
      entries.closeSync();
    }
  }
  yield* walk(dir, '', 0);
}

/** Changes whenever a file of the folder does, without reading any. */
export function fingerprintOf(dir: string): string {
  const files = [...walkSkillFiles(dir)].sort();
  const describe = (path: string) => {
    const { ino, size, mtimeNs, ctimeNs } = lstatSync(join(dir, path), { bigint: true });
    return [path, ino, size, mtimeNs, ctimeNs].join('\0');
  };
  return files.map(describe).join('\n');
}

/** Both hashes need the same order to be equal, so all paths are sorted here. */
function sortedPaths(paths: string[]): string[] {
  collator ??= new Intl.Collator('en');
  return paths.sort(collator.compare);
}
let collator: Intl.Collator | undefined;

/**
 * A hash over the skill's files. It equals that of `computeSkillFilesHash` while the folder holds just these texts,
 * whatever line ends they were saved with.
 */
export function computeSkillDirectoryHash(skillRoot: string): string {
  const root = realPath(skillRoot);
  const hash = createHash('sha256');
  let budget = MAX_SKILL_HASH_TOTAL_BYTES;
  for (const path of listSkillRelativeFiles(root)) {
    const file = realPath(join(root, path));
    if (!isStrictlyInside(root, file)) continue;
    const { size } = statSync(file);
    hash.update(`${path}\0`);
    const cap = Math.min(budget, MAX_SKILL_FILE_READ_BYTES);
    if (budget > 0) hash.update(withPlainLineEnds(decodeChinese(readStart(file, cap))));
    if (size > cap || budget <= 0) hash.update(`\0TRUNC:${size}`);
    hash.update('\0');
    budget -= Math.min(size, cap);
  }
  return hash.digest('hex');
}

export function computeSkillFilesHash(files: Readonly<Record<string, string>>): string {
  const hash = createHash('sha256');
  for (const path of sortedPaths(Object.keys(files))) {
    hash.update(`${path.replaceAll('\\', '/')}\0${withPlainLineEnds(files[path] ?? '')}\0`);
  }
  return hash.digest('hex');
}

const withPlainLineEnds = (text: string) => text.replace(/\r\n?/g, '\n');

/** Reads a file of a skill for the assistant. Hidden files and links are refused, and a long file is cut. */
export function readStrictSkillRelativeFile(
  skillRootDir: string,
  skillId: string,
  relFilePath?: unknown,
): SkillFileContent {
  const given = typeof relFilePath === 'string' && relFilePath.trim() ? relFilePath : 'SKILL.md';
  const path = given.trim();
  if (path.includes('\0') || isAbsolute(path) || /^([\\/]|[a-z]:)/i.test(path)) {
    throw new Error(`技能文件路径不合法: ${given}`);
  }
  const segments = path.split(/[\\/]+/).filter(Boolean);
  if (segments.length === 0 || segments.some((segment) => segment.startsWith('.'))) {
    throw new Error(`技能文件路径禁止包含跳转或隐藏目录: ${given}`);
  }
  if (!isRealFolder(skillRootDir)) throw new Error(`技能包目录不存在或结构异常: ${skillId}`);

  const root = realPath(skillRootDir);
  const filePath = segments.join('/');
  let target: string = root;
  for (const segment of segments) {
    target = join(target, segment);
    const found = lstatSync(target, { throwIfNoEntry: false });
    if (!found) throw new Error(`技能包内找不到文件: ${filePath}`);
    if (found.isSymbolicLink()) throw new Error(`禁止通过符号链接读取技能文件: ${filePath}`);
  }
  if (!statSync(target).isFile()) throw new Error(`技能目标路径不是文件: ${filePath}`);
  const file = realPath(target);
  if (!isStrictlyInside(root, file)) throw new Error(`技能文件读取越界: ${filePath}`);
  const text = decodeChinese(readStart(file, 4 * MAX_SKILL_READ_CHARS));
  // A font or picture would fill the model's whole memory.
  if (text.includes('\0')) throw new Error(`技能文件不是文本，无法查阅: ${filePath}`);
  const content = cutText(text, MAX_SKILL_READ_CHARS);
  const isCut = content.length < text.length;
  return { skillId, filePath, files: listSkillRelativeFiles(root), ...(isCut && { truncated: true }), content };
}
