import { copyFileSync, existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import {
  canonicalizePlannedPath,
  isStrictlyInside,
  listZipEntries,
  readEntries,
  realPath,
  statIfThere,
} from '../files';
import { sanitizeSkillId } from './ids';
import { resolveStrictSkillDestDir, stage, swapStagedSkillDir } from './swaps';

const MIB = 1024 * 1024;
const MAX_SKILL_ZIP_BYTES = 20 * MIB;
const MAX_SKILL_ZIP_ENTRIES = 500;
/** Of one file. */
export const MAX_SKILL_ENTRY_BYTES = 5 * MIB;
export const MAX_SKILL_TOTAL_BYTES = 50 * MIB;

const NO_MANUAL = '所选文件夹根目录下未找到 SKILL.md';
/** For archives that other programs can unpack. Too large ones mostly hold a whole collection. */
const UNPACK = '。请先解压，再把要用的技能文件夹拖进来';
const LABEL = '技能包';

/** Imports a folder with a SKILL.md, in place of the skill of the same name. Returns the id. */
export function importSkillFolderArchive(skillsDir: string, srcDir: string): string {
  const source = resolve(srcDir);
  if (!statIfThere(source)?.isDirectory()) throw new Error(`技能文件夹不存在: ${srcDir}`);
  // Said first, because whoever chose the folder around several skills needs no other reason.
  if (!existsSync(join(source, 'SKILL.md'))) {
    // Browsers and editors save it as "SKILL.md.txt" or "SKILL (1).md", and may hide that.
    const renamed = readdirSync(source).find((name) => /^skill\b.*\.(md|txt)$/i.test(name));
    throw new Error(renamed ? `${NO_MANUAL}，请把「${renamed}」改成这个名字` : NO_MANUAL);
  }
  preflightSkillFolder(source);
  const id = sanitizeSkillId(basename(source));
  publish(skillsDir, id, (stagingDir) => {
    copyFolderStrictToStaging(source, stagingDir);
    // The source may have changed since it was looked at.
    preflightSkillFolder(stagingDir);
    if (!existsSync(join(stagingDir, 'SKILL.md'))) throw new Error(NO_MANUAL);
  });
  return id;
}

function publish(skillsDir: string, id: string, fill: (stagingDir: string) => void): void {
  mkdirSync(skillsDir, { recursive: true });
  const { realSkillsDir, destDir } = resolveStrictSkillDestDir(skillsDir, id);
  const stagingDir = stage(realSkillsDir, `staging-${id}`, fill);
  swapStagedSkillDir(realSkillsDir, stagingDir, destDir, id);
}

/** Refuses a folder that is too large or holds links, before anything of it is copied. */
function preflightSkillFolder(rootDir: string): void {
  if (!lstatSync(rootDir).isDirectory()) throw new Error(`技能文件夹必须为常规目录（禁止符号链接）: ${rootDir}`);
  let entries = 0;
  let total = 0;
  const walk = (folder: string) => {
    for (const name of readdirSync(folder)) {
      entries += 1;
      if (entries > MAX_SKILL_ZIP_ENTRIES) throw new Error('技能文件夹内条目数超过 500 上限');
      const path = join(folder, name);
      const found = lstatSync(path);
      if (found.isSymbolicLink()) throw new Error(`技能文件夹禁止包含符号链接: ${path}`);
      if (found.isDirectory()) walk(path);
      if (!found.isFile()) continue;
      if (found.size > MAX_SKILL_ENTRY_BYTES) throw new Error(`技能文件夹单文件大小超过 5MB 上限: ${path}`);
      total += found.size;
      if (total > MAX_SKILL_TOTAL_BYTES) throw new Error('技能文件夹累计大小超过 50MB 安全上限');
    }
  };
  walk(rootDir);
}

/** Copies files and folders; hidden ones are left out. */
function copyFolderStrictToStaging(srcDir: string, stagingDir: string): void {
  mkdirSync(stagingDir, { recursive: true });
  for (const entry of readEntries(srcDir)) {
    if (entry.name.startsWith('.')) continue;
    const path = join(srcDir, entry.name);
    const target = join(stagingDir, entry.name);
    if (entry.isSymbolicLink()) throw new Error(`技能文件夹禁止包含符号链接: ${path}`);
    if (entry.isDirectory()) copyFolderStrictToStaging(path, target);
    else if (entry.isFile()) copyFileSync(path, target);
  }
}

/** Imports the folder of an archive that holds the topmost SKILL.md. Other skills beside it are left out and counted. */
export async function importSkillZipArchive(
  skillsDir: string,
  zipPath: string,
): Promise<{ id: string; leftOut: number }> {
  const path = resolve(zipPath);
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (!found) throw new Error(`技能压缩包不存在: ${zipPath}`);
  if (!found.isFile()) throw new Error(`技能压缩包必须为常规文件（禁止符号链接）: ${zipPath}`);
  if (found.size > MAX_SKILL_ZIP_BYTES) throw new Error(`技能压缩包体积超过 20MB 安全上限${UNPACK}`);
  const entries = await listZipEntries(readFileSync(path), {
    label: LABEL,
    maxEntries: MAX_SKILL_ZIP_ENTRIES,
    maxEntryBytes: MAX_SKILL_ENTRY_BYTES,
    maxTotalBytes: MAX_SKILL_TOTAL_BYTES,
  }).catch(refuseUnreadable);
  if (!entries) throw new Error(`技能压缩包内条目数超过 500 上限${UNPACK}`);

  const named = entries.map((entry) => ({ entry, name: entry.name.replaceAll('\\', '/') }));
  const unsafe = named.find(({ name }) => /^(\/|[a-z]:)/i.test(name) || name.split('/').includes('..'));
  if (unsafe) throw new Error(`检测到不安全的压缩包路径: ${unsafe.name}`);
  const files = named.filter(({ entry }) => !entry.isFolder);
  const depth = (name: string) => name.split('/').length;
  const all = files.filter(({ name }) => /(^|\/)skill\.md$/i.test(name));
  const manuals = all
    .filter(({ name }) => !name.split('/').some((part) => part.startsWith('.')))
    .sort((a, b) => depth(a.name) - depth(b.name));
  const [manual] = manuals;
  // Many projects keep their skills in a hidden folder, such as ".claude/skills".
  if (!manual) throw new Error(`压缩包中未找到合法路径下的 SKILL.md${all.length > 0 ? UNPACK : ''}`);
  const root = manual.name.slice(0, manual.name.lastIndexOf('/') + 1);
  const id = sanitizeSkillId(root ? basename(root) : basename(path).replace(/\.zip$/, ''));

  const unpacked = new Map<string, Buffer>();
  for (const { entry, name } of files) {
    if (!name.startsWith(root)) continue;
    const segments = name.slice(root.length).split('/').filter(Boolean);
    if (segments.length === 0 || name.includes('\0') || segments.some((part) => part.startsWith('.'))) continue;
    unpacked.set(segments.join('/'), await entry.read().catch(refuseUnreadable));
  }
  publish(skillsDir, id, (stagingDir) => {
    const realStaging = realPath(stagingDir);
    for (const [relPath, bytes] of unpacked) {
      const target = join(realStaging, relPath);
      if (!isStrictlyInside(realStaging, canonicalizePlannedPath(target))) {
        throw new Error(`检测到不安全的压缩包路径: ${relPath}`);
      }
      mkdirSync(dirname(target), { recursive: true });
      // Where names that differ only in case are one, the second must not replace the first.
      writeFileSync(target, bytes, { flag: 'wx' });
    }
    if (!existsSync(join(stagingDir, 'SKILL.md'))) throw new Error('压缩包根目录或顶层文件夹中缺少 SKILL.md');
  });
  return { id, leftOut: manuals.filter(({ name }) => !name.startsWith(root)).length };
}

/** What is wrong with an archive itself, its reader only tells in English. */
function refuseUnreadable(cause: Error): never {
  if (cause.message.startsWith(LABEL)) throw cause;
  throw new Error(`技能压缩包打不开：可能没有下载完整、设有密码，或不是 ZIP 格式${UNPACK}`, { cause });
}
