import { constants, copyFileSync, existsSync, lstatSync, mkdirSync, utimesSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { attempt } from '../attempt';
import { assertValidSafeSkillId } from './ids';
import { MAX_SKILL_ENTRY_BYTES, MAX_SKILL_TOTAL_BYTES } from './import';
import { isLink, isRealFolder } from './safe-paths';
import { fingerprintOf, MAX_SKILL_LIST_FILES, walkSkillFiles } from './skill-files';
import { discard, resolveStrictSkillDestDir, stage, swapStagedDirSafe } from './swaps';

/**
 * Agents can read the folder they work in, but not the folder of the skills. So the skills of a turn are copied there
 * before it begins. A turn that finds both sides as the last copy left them copies nothing.
 */
export class SessionCopies {
  /** What both sides looked like after the last copy, by the session's folder. */
  readonly #copied = new Map<string, string>();

  constructor(private readonly skillsDir: string) {}

  /** Returns the folders of the copies. Skills that are gone are left out. */
  syncWorkspaceSkills(sessionCwd: string, enabledSkillIds: readonly string[]): string[] {
    const session = resolve(sessionCwd);
    const agentsDir = join(session, '.agents');
    const copiesDir = join(agentsDir, 'skills');
    assertNoSymlinkPath(session, ['.agents', 'skills']);
    mkdirSync(agentsDir, { recursive: true });
    assertNoSymlinkPath(session, ['.agents']);

    const skills = [...new Set(enabledSkillIds)].flatMap((given) => {
      const id = attempt(() => assertValidSafeSkillId(given));
      if (id === undefined) return [];
      const { destDir } = resolveStrictSkillDestDir(this.skillsDir, id);
      return lstatSync(join(destDir, 'SKILL.md'), { throwIfNoEntry: false })?.isFile() ? [{ id, dir: destDir }] : [];
    });
    const copies = skills.map(({ id }) => join(copiesDir, id));
    // Each print is limited, so one of the whole folder shows what lies beside the copies, but not all of them.
    const printOf = ({ id, dir }: { id: string; dir: string }) =>
      [id, fingerprintOf(dir), fingerprintOf(join(copiesDir, id))].join('\n\n');
    const print = () => [...skills.map(printOf), fingerprintOf(copiesDir)].join('\n\n');
    if (existsSync(copiesDir) && this.#copied.get(session) === print()) return copies;

    const stagingDir = stage(agentsDir, 'skills-staging', (staging) => {
      for (const { id, dir } of skills) copySkillTreeStrict(dir, join(staging, id));
    });
    const backup = swapStagedDirSafe(agentsDir, stagingDir, copiesDir, 'skills');
    if (backup) discard(backup);
    this.#copied.set(session, print());
    return copies;
  }
}

function assertNoSymlinkPath(baseDir: string, segments: readonly string[]): void {
  if (isLink(baseDir)) throw new Error(`禁止使用符号链接目录: ${baseDir}`);
  let step = baseDir;
  for (const segment of segments) {
    step = join(step, segment);
    if (lstatSync(step, { throwIfNoEntry: false }) && !isRealFolder(step)) {
      throw new Error(`目标目录路径包含符号链接或非目录条目: ${segment}`);
    }
  }
}

/** Copies the files that can be read and fit. One that is too large is left out, and a smaller one may still come. */
function copySkillTreeStrict(srcDir: string, dstDir: string): void {
  mkdirSync(dstDir, { recursive: true });
  const left = { files: MAX_SKILL_LIST_FILES, bytes: MAX_SKILL_TOTAL_BYTES };
  for (const path of walkSkillFiles(srcDir)) {
    const source = join(srcDir, path);
    const { size, atime, mtime } = lstatSync(source);
    if (size > MAX_SKILL_ENTRY_BYTES || size > left.bytes) continue;
    const target = join(dstDir, path);
    mkdirSync(dirname(target), { recursive: true });
    try {
      copyFileSync(source, target, constants.COPYFILE_FICLONE);
    } catch (error) {
      // Word, for one, lets nobody read what it keeps beside an open document, and each question would fail.
      if (['EACCES', 'EPERM', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')) continue;
      throw error;
    }
    attempt(() => utimesSync(target, atime, mtime));
    left.files -= 1;
    left.bytes -= size;
    if (left.files === 0 || left.bytes === 0) return;
  }
}
