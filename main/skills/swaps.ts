import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isStrictlyInside, type RealPath, realPath, rename, writeFlushed } from '../files';
import { assertValidSafeSkillId } from './ids';
import { isRealFolder } from './safe-paths';

/**
 * A skill's folder is never seen half written: it is made under a hidden name and then takes the place of the old one,
 * which comes back when that fails.
 */

interface SkillPlace {
  realSkillsDir: RealPath;
  /** The skill's own folder, which need not exist. */
  destDir: string;
}

/** Finds the folder of a skill. Throws when there is a link or a file in its place. */
export function resolveStrictSkillDestDir(skillsDir: string, skillId: unknown): SkillPlace {
  const id = assertValidSafeSkillId(skillId);
  if (!lstatSync(skillsDir).isDirectory()) throw new Error('技能目录路径异常（禁止符号链接）');
  const realSkillsDir = realPath(skillsDir);
  const destDir = join(realSkillsDir, id);
  if (dirname(destDir) !== realSkillsDir) throw new Error(`检测到越界技能目标目录: ${skillId}`);
  const found = lstatSync(destDir, { throwIfNoEntry: false });
  if (found && !found.isDirectory()) throw new Error(`目标技能路径存在符号链接或非目录条目，已中止覆盖: ${id}`);
  if (found && !isStrictlyInside(realSkillsDir, realPath(destDir))) throw new Error(`目标技能路径越界: ${id}`);
  return { realSkillsDir, destDir };
}

/** Makes a folder under a hidden name, to be filled and then swapped in. When `fill` throws, the folder is removed. */
export function stage(parentDir: string, name: string, fill: (stagingDir: string) => void): string {
  const stagingDir = hiddenPath(parentDir, name);
  try {
    mkdirSync(stagingDir, { recursive: true });
    fill(stagingDir);
    return stagingDir;
  } catch (error) {
    discard(stagingDir);
    throw error;
  }
}

const hiddenPath = (parentDir: string, name: string) => join(parentDir, `.${name}-${randomUUID()}`);

/** Errors are ignored: what is left has a hidden name. */
export function discard(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {}
}

export const stagePresetSkillDir = (
  realSkillsDir: string,
  skillId: string,
  files: Readonly<Record<string, string>>,
): string =>
  stage(realSkillsDir, `staging-${skillId}`, (stagingDir) => {
    for (const [path, text] of Object.entries(files)) {
      const file = join(stagingDir, ...path.split('/').filter(Boolean));
      mkdirSync(dirname(file), { recursive: true });
      writeFlushed(file, text);
    }
  });

/**
 * Puts a staged folder in the place of another one and returns where the old one is kept, if there was one. The caller
 * discards that when its own later steps have succeeded, or puts it back by `undoSwap`.
 */
export function swapStagedDirSafe(
  realParentDir: string,
  stagingDir: string,
  destDir: string,
  label: string,
): string | null {
  let backup: string | null = null;
  try {
    if (lstatSync(destDir, { throwIfNoEntry: false })) {
      if (!isRealFolder(destDir)) throw new Error(`目标路径异常: ${label}`);
      const aside = hiddenPath(realParentDir, `backup-${label}`);
      rename(destDir, aside);
      backup = aside;
    }
    rename(stagingDir, destDir);
    return backup;
  } catch (error) {
    if (backup) putBack(backup, destDir);
    discard(stagingDir);
    throw error;
  }
}

/** The same for an imported skill, whose old folder is not needed any more. */
export function swapStagedSkillDir(realSkillsDir: string, stagingDir: string, destDir: string, id: string): void {
  const backup = swapStagedDirSafe(realSkillsDir, stagingDir, destDir, id);
  if (backup) discard(backup);
}

/** Undoes a swap that has succeeded. */
export function undoSwap(destDir: string, backup: string | null): void {
  if (backup && !existsSync(backup)) return;
  discard(destDir);
  if (backup) putBack(backup, destDir);
}

/** Puts back what a program that was killed between two renames had moved aside, and removes what it had staged. */
export function putBackAfterCrash(skillsDir: string): void {
  for (const name of readdirSync(skillsDir)) {
    const [, kind, id] = /^\.(staging|backup)-(.+)-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/.exec(name) ?? [];
    if (!id) continue;
    const place = join(skillsDir, id);
    if (kind === 'backup') putBack(join(skillsDir, name), place);
    if (kind === 'staging' || existsSync(place)) discard(join(skillsDir, name));
  }
}

/** A folder that cannot be put back stays under its hidden name, so that nothing is lost. */
function putBack(backup: string, destDir: string): void {
  try {
    if (!existsSync(destDir)) rename(backup, destDir);
  } catch {}
}
