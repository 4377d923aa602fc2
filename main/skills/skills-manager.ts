/*
 * Keeps the writer's skills on disk and answers which exist, which are on for a book and what
 * their files say. Listing joins each folder's manual with the stored choices and, for presets,
 * with a comparison against the shipped texts; the enabled ids and the result of an import are
 * taken from that list. Changes to the choices all go through one method that reads the file,
 * alters the result and writes it back. Folders of presets are prepared beside their place and
 * then swapped in. Seeding belongs at the start of the program, because it also puts back what an
 * interrupted swap left behind.
 */
import { existsSync, lstatSync, mkdirSync, readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { SkillSummary, SkillsOverview } from '#shared/records/skills';
import { cutText } from '#shared/text/cut';
import { parseSimpleFrontmatter } from '#shared/text/front-matter';
import { isPlainObject, trimmedText } from '#shared/values';
import { attempt } from '../attempt';
import { atomicWriteJson, isNamedAlike, keepBadCopy, pathAsNamed, readJson, readStart, remove } from '../files';
import { decodeChinese } from '../sources';
import { assertValidSafeSkillId } from './ids';
import { importSkillFolderArchive, importSkillZipArchive } from './import';
import { type BuiltinPresetSkill, readBuiltinPresetSkills } from './presets';
import { isRealFolder, MAX_SKILL_FILE_READ_BYTES } from './safe-paths';
import { SessionCopies } from './session-copy';
import {
  computeSkillDirectoryHash,
  fingerprintOf,
  listSkillRelativeFiles,
  readStrictSkillRelativeFile,
  type SkillFileContent,
} from './skill-files';
import {
  discard,
  putBackAfterCrash,
  resolveStrictSkillDestDir,
  stagePresetSkillDir,
  swapStagedDirSafe,
  swapStagedSkillDir,
  undoSwap,
} from './swaps';

/** Which skills are on. A skill that nothing is said about is. */
interface SkillsConfig {
  /**
   * Written with each change, but not looked at when the file is read.
   */
  version: 1;
  /**
   * Holds only the skills that are off, so a newly added folder is on without an entry.
   */
  disabledGlobal: string[];
  /** By the book's root folder and the skill's id. */
  bookOverrides: Record<string, Record<string, boolean>>;
  /** Presets that were written once. One that the writer deleted does not come back by itself. */
  seededBuiltins: string[];
}

/**
 * Applies only to a description taken from the manual's body; one from the front matter is kept
 * whole.
 */
const MAX_DESCRIPTION_CHARS = 140;

/**
 * The writer's skills: folders of Markdown in one place, with the file that says which of them are on. Both are read
 * anew each time, so a skill that somebody puts into the folder by hand is there.
 */
export class SkillsManager {
  readonly #skillsDir: string;
  readonly #configPath: string;
  readonly #copies: SessionCopies;
  /**
   * By the skill's path, with one entry each: a new fingerprint replaces the old entry. It spares
   * reading each preset's files for each list.
   */
  readonly #hashes = new Map<string, { fingerprint: string; hash: string }>();
  #presets: BuiltinPresetSkill[] | undefined;

  /**
   * Touches nothing on the disk. The folder is made absolute here, so the paths in the lists are
   * absolute too.
   */
  constructor(
    skillsDir: string,
    private readonly resourcesPath: string,
  ) {
    this.#skillsDir = resolve(skillsDir);
    this.#configPath = join(this.#skillsDir, 'skills-config.json');
    this.#copies = new SessionCopies(this.#skillsDir);
  }

  listSkills(bookKey?: string | null): SkillsOverview {
    this.#makeFolder();
    // The assistant needs the list for each answer. Only changes wait until the file can be read.
    const config = this.#loadConfig(attempt(() => this.#storedConfig()) ?? {});
    const ofBook = (bookKey && config.bookOverrides[bookKey]) || {};
    // This also yields the file of choices and hidden folders, which the description below turns
    // away.
    const skills = readdirSync(this.#skillsDir).flatMap((id) => {
      // One that cannot be read must not keep the others from the writer.
      const skill = attempt(() => this.#describe(id));
      if (!skill) return [];
      const enabledGlobally = !config.disabledGlobal.includes(id);
      // Null means that the book says nothing, which differs from false: with a skill on in
      // general, null leaves it on and false turns it off. Only own keys count, or a folder called
      // "constructor" would find a value that every object inherits.
      const enabledForBook = Object.hasOwn(ofBook, id) ? Boolean(ofBook[id]) : null;
      const effectiveEnabled = enabledForBook ?? enabledGlobally;
      return [{ ...skill, enabledGlobally, enabledForBook, effectiveEnabled, ...this.#describePreset(id, skill.path) }];
    });
    const { compare } = new Intl.Collator('zh-CN');
    return { skillsDir: this.#skillsDir, skills: skills.sort((a, b) => compare(a.name, b.name)) };
  }

  getEnabledSkillIds(bookKey?: string | null): string[] {
    return this.listSkills(bookKey)
      .skills.filter((skill) => skill.effectiveEnabled)
      .map((skill) => skill.id);
  }

  readEnabledSkillFile(
    enabledSkillIds: readonly string[],
    skillId: string,
    relFilePath = 'SKILL.md',
  ): SkillFileContent {
    this.#makeFolder();
    const asked = assertValidSafeSkillId(skillId);
    // The name may be spelled a little differently from the id. From here on the id from the
    // enabled list is used, so the folder that is opened belongs to a skill that is on.
    const id = enabledSkillIds.find((each) => isNamedAlike(each, asked));
    if (!id) throw new Error(`技能「${asked}」未在当前模式或会话中启用，禁止读取`);
    const { destDir } = resolveStrictSkillDestDir(this.#skillsDir, id);
    // The path is first matched to the names in the folder, so "references/第 1 步.md" finds
    // "references/第1步.md". The strict reader then checks the result, not what was asked.
    return readStrictSkillRelativeFile(destDir, id, pathAsNamed(destDir, relFilePath));
  }

  syncWorkspaceSkills(sessionCwd: string, enabledSkillIds: readonly string[]): string[] {
    return this.#copies.syncWorkspaceSkills(sessionCwd, enabledSkillIds);
  }

  /** Reads the files only when one of them has changed since the last time. */
  computeSkillDirectoryHash(skillPath: string): string {
    // Taken before the files are read. If one changes during the reading, the stored fingerprint
    // is already out of date and the next call reads again.
    const fingerprint = fingerprintOf(skillPath);
    const known = this.#hashes.get(skillPath);
    if (known?.fingerprint === fingerprint) return known.hash;
    const hash = computeSkillDirectoryHash(skillPath);
    this.#hashes.set(skillPath, { fingerprint, hash });
    return hash;
  }

  importFolder(srcDir: string): SkillSummary {
    return this.#imported(importSkillFolderArchive(this.#skillsDir, srcDir), '导入技能后无法读取 SKILL.md');
  }

  async importZip(zipPath: string): Promise<SkillSummary> {
    const { id, leftOut } = await importSkillZipArchive(this.#skillsDir, zipPath);
    const skill = this.#imported(id, '导入压缩包后无法解析 SKILL.md');
    if (leftOut === 0) return skill;
    // One archive gives one skill. The others in it are only counted, and the remark tells the
    // writer how to get them.
    const remark = `只导入了「${skill.name}」，压缩包里还有 ${leftOut} 个技能包。要用它们，请先解压，再把各个技能文件夹一起拖进来`;
    return { ...skill, remark };
  }

  async importFromPath(
    targetPath: unknown,
    bookKey?: string | null,
  ): Promise<{ imported: SkillSummary; overview: SkillsOverview }> {
    const given = trimmedText(targetPath);
    // Node refuses a path with a NUL character with an error of its own, so it is caught here with
    // a message for the writer.
    if (!given || given.includes('\0')) throw new Error('技能包路径无效');
    const path = resolve(given);
    // Looks at the entry itself, not at what a link leads to; otherwise the check for links below
    // could never hold.
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found) throw new Error(`找不到指定的技能包路径: ${targetPath}`);
    if (found.isSymbolicLink()) throw new Error(`禁止导入符号链接技能路径: ${targetPath}`);
    // A folder whose name ends in ".zip" is still imported as a folder.
    const isArchive = found.isFile() && /\.zip$/i.test(path);
    if (!found.isDirectory() && !isArchive) {
      throw new Error('仅支持拖入或选择包含 SKILL.md 的技能文件夹或 .zip 压缩包');
    }
    const imported = isArchive ? await this.importZip(path) : this.importFolder(path);
    return { imported, overview: this.listSkills(bookKey) };
  }

  /** Returns false when there is no such skill. */
  deleteSkill(skillId: unknown): boolean {
    const id = attempt(() => assertValidSafeSkillId(skillId));
    if (id === undefined || !isRealFolder(this.#skillsDir)) return false;
    const { destDir } = resolveStrictSkillDestDir(this.#skillsDir, id);
    if (!isRealFolder(destDir)) return false;
    remove(destDir);
    // Forgetting the choices lets a later skill with the same id start as on. The list of seeded
    // presets is left alone, which is why a deleted preset stays away.
    this.#changeConfig((config) => {
      config.disabledGlobal = config.disabledGlobal.filter((other) => other !== id);
      for (const ofBook of Object.values(config.bookOverrides)) delete ofBook[id];
    });
    return true;
  }

  setGlobalEnabled(skillId: string, enabled: boolean): void {
    this.#changeConfig((config) => {
      // Switching on removes the id even if the file held it twice, and switching off adds it only
      // once. Whether such a skill exists is not checked.
      const others = config.disabledGlobal.filter((id) => id !== skillId);
      if (enabled) config.disabledGlobal = others;
      else if (!config.disabledGlobal.includes(skillId)) config.disabledGlobal.push(skillId);
    });
  }

  /** Null removes the book's own choice. */
  setBookEnabled(bookKey: string, skillId: string, enabled: boolean | null): void {
    this.#changeConfig(({ bookOverrides }) => {
      const ofBook = { ...bookOverrides[bookKey] };
      if (enabled === null) delete ofBook[skillId];
      else ofBook[skillId] = enabled;
      // A book without choices loses its entry, so the file does not fill up with empty ones.
      if (Object.keys(ofBook).length > 0) bookOverrides[bookKey] = ofBook;
      else delete bookOverrides[bookKey];
    });
  }

  /** Lets a book's choices follow it to its new folder; without one they are dropped. */
  moveBook(oldBookRoot: string, newBookRoot?: string): void {
    // A move that is reported again ends here, without writing the file.
    if (!this.#loadConfig().bookOverrides[oldBookRoot]) return;
    this.#changeConfig(({ bookOverrides }) => {
      if (newBookRoot) bookOverrides[newBookRoot] = bookOverrides[oldBookRoot]!;
      delete bookOverrides[oldBookRoot];
    });
  }

  /** Writes the presets that this folder has never had. */
  seedBuiltinPresets(): void {
    this.#makeFolder();
    // Has to come before the folders are looked at. A preset whose folder is still in a backup
    // would seem to be absent, and a new one could take the place of the writer's version.
    putBackAfterCrash(this.#skillsDir);
    const { seededBuiltins } = this.#loadConfig();
    const missing = this.#builtinPresets.filter(({ id }) => !seededBuiltins.includes(id));
    for (const { id, files } of missing) {
      const { realSkillsDir, destDir } = resolveStrictSkillDestDir(this.#skillsDir, id);
      // A folder that is already there is kept as it is, but its id is still noted as seeded
      // below.
      if (isRealFolder(destDir)) continue;
      swapStagedSkillDir(realSkillsDir, stagePresetSkillDir(realSkillsDir, id, files), destDir, id);
    }
    if (missing.length === 0) return;
    // Noted only after the folders are in place. If the program stops before this, the next start
    // finds the finished folders, skips them and notes them then.
    this.#changeConfig((config) => config.seededBuiltins.push(...missing.map(({ id }) => id)));
  }

  /** Restores one preset, or all of them, as they were shipped. When one cannot be, all stay as they are. */
  resetBuiltinPresets(skillId?: string): void {
    this.#makeFolder();
    const presets = this.#builtinPresets.filter(({ id }) => !skillId || id === assertValidSafeSkillId(skillId));
    if (presets.length === 0) throw new Error(`找不到指定的内置预设技能: ${skillId}`);
    // All places are checked before anything is written, so a bad one ends the reset with nothing
    // to undo.
    const places = presets.map((preset) => ({ ...preset, ...resolveStrictSkillDestDir(this.#skillsDir, preset.id) }));
    const staged: string[] = [];
    const swapped: { destDir: string; backup: string | null }[] = [];
    try {
      // All texts are written before the first swap, so a full disk, for example, shows itself
      // while the writer's folders are still untouched.
      for (const { realSkillsDir, id, files } of places) staged.push(stagePresetSkillDir(realSkillsDir, id, files));
      for (const [index, { realSkillsDir, destDir, id }] of places.entries()) {
        swapped.push({ destDir, backup: swapStagedDirSafe(realSkillsDir, staged[index]!, destDir, id) });
      }
      const ids = presets.map(({ id }) => id);
      // Part of the attempt, so that a failure to store the choices also brings the old folders
      // back. A restored preset is switched on in general, while the choices of single books stay.
      this.#changeConfig((config) => {
        config.seededBuiltins = [...new Set([...config.seededBuiltins, ...ids])];
        config.disabledGlobal = config.disabledGlobal.filter((id) => !ids.includes(id));
      });
    } catch (error) {
      // Undone from the last swap to the first, and only for the places that were really swapped.
      for (const { destDir, backup } of swapped.reverse()) undoSwap(destDir, backup);
      for (const folder of staged) discard(folder);
      throw error;
    }
    // The backups are needed until the choices are stored, so they go last.
    for (const { backup } of swapped) if (backup) discard(backup);
  }

  get #builtinPresets(): BuiltinPresetSkill[] {
    // Read at the first use and then kept. When the reading fails nothing is kept, so the next use
    // tries again.
    this.#presets ??= readBuiltinPresetSkills(this.resourcesPath);
    return this.#presets;
  }

  #makeFolder(): void {
    mkdirSync(this.#skillsDir, { recursive: true });
  }

  #imported(id: string, failure: string): SkillSummary {
    // Reading the new skill back through the list shows that it can really be used, and gives the
    // caller the same summary that the list shows.
    const skill = this.listSkills().skills.find((listed) => listed.id === id);
    if (!skill) throw new Error(failure);
    return skill;
  }

  /** Undefined when the folder holds no skill. */
  #describe(id: string) {
    const path = join(this.#skillsDir, id);
    const manual = join(path, 'SKILL.md');
    // Hidden folders are backups of swaps, among others, and must not appear as skills. A link to
    // a folder is no real folder and is left out as well.
    if (id.startsWith('.') || !isRealFolder(path)) return undefined;
    if (!lstatSync(manual, { throwIfNoEntry: false })?.isFile()) return undefined;
    const { frontmatter, body } = parseSimpleFrontmatter(decodeChinese(readStart(manual, MAX_SKILL_FILE_READ_BYTES)));
    // Headings and blank lines are passed over: "# 标题", an empty line and "写雨" give "写雨". A manual
    // with nothing else gets the general text below.
    const firstLine = body.split('\n').find((line) => line.trim() && !line.startsWith('#'));
    return {
      id,
      name: trimmedText(frontmatter.name) ?? id,
      description:
        trimmedText(frontmatter.description) ??
        (cutText(firstLine?.trim() ?? '', MAX_DESCRIPTION_CHARS) || '自定义 SKILL.md 技能包'),
      path,
      files: listSkillRelativeFiles(path),
    };
  }

  #describePreset(id: string, path: string): Partial<SkillSummary> {
    // Only the id decides, so a folder that the writer made under the id of a preset counts as
    // that preset, most likely a customized one.
    const preset = this.#builtinPresets.find((known) => known.id === id);
    if (!preset) return {};
    // Without a hash, because the skill cannot be read, it counts as changed.
    const hash = attempt(() => this.computeSkillDirectoryHash(path));
    return {
      builtInPreset: true,
      presetModeId: preset.presetModeId,
      customizedFromPreset: hash !== preset.contentHash,
    };
  }

  /**
   * Content that is not an object gives undefined, but a file that cannot be read at all throws,
   * as when a folder has its name. Callers rely on this difference.
   */
  #storedConfig(): Record<string, unknown> | undefined {
    const stored = readJson(this.#configPath);
    return isPlainObject(stored) ? stored : undefined;
  }

  /**
   * Without an argument the file is read and its errors reach the caller. An explicit undefined
   * would do the same, which is why the list passes an empty object when reading failed. Each part
   * is repaired by itself, so one wrong value does not cost the other choices.
   */
  #loadConfig(stored = this.#storedConfig()): SkillsConfig {
    const { disabledGlobal, bookOverrides, seededBuiltins } = stored ?? {};
    const books = Object.entries(isPlainObject(bookOverrides) ? bookOverrides : {});
    return {
      version: 1,
      disabledGlobal: textsOf(disabledGlobal),
      bookOverrides: Object.fromEntries(
        books.map(([key, ofBook]) => [key, (isPlainObject(ofBook) ? ofBook : {}) as Record<string, boolean>]),
      ),
      seededBuiltins: textsOf(seededBuiltins),
    };
  }

  #changeConfig(change: (config: SkillsConfig) => void): void {
    // Read anew for each change, so edits made by hand since the last one are kept. If reading
    // throws, nothing is written.
    const config = this.#loadConfig();
    change(config);
    // A damaged file may still show a person what was chosen, so a copy is kept.
    if (existsSync(this.#configPath) && !this.#storedConfig()) keepBadCopy(this.#configPath);
    atomicWriteJson(this.#configPath, config);
  }
}

/**
 * Drops what is not text, so [1, "乙"] becomes ["乙"], and anything but an array becomes an empty
 * list.
 */
const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
