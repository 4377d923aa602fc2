/*
 * Keeps the assistant's modes in one JSON file, as changes to built-in modes and a list of the
 * writer's own. Each public call loads that file afresh, and those that change something alter the
 * loaded copy and write the whole of it back. Reading is lenient: unusable values are skipped or
 * replaced. Saving is strict and throws before anything is written. Both ways lead through the
 * same field cleaners, so a mode that was saved reads back under the same rules.
 */
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import type { ModeSpec, SaveModePayload } from '#shared/records/assistant';
import { isPlainObject, trimmedText } from '#shared/values';
import { attempt } from '../../attempt';
import { atomicWriteJson, keepBadCopy, readJson } from '../../files';
import { DEFAULT_ASSISTANT_MODE_ID } from '../threads';
import { BUILTIN_ASSISTANT_MODES } from './builtin-modes';
import {
  cleanDescription,
  cleanDirective,
  cleanName,
  normalizeIcon,
  normalizeSkillIds,
  normalizeStarterPrompts,
} from './fields';

/**
 * Counts on both sides: a new mode is refused beyond it, and reading stops once this many usable
 * entries are found.
 */
const MAX_CUSTOM_MODES = 40;
/**
 * One to 48 characters, the first a letter or digit. A generated id such as "custom-1a2b3c4d" has
 * 15 and fits.
 */
const CUSTOM_MODE_ID_RE = /^[a-z\d][\w-]{0,47}$/i;

interface Stored {
  /** What the writer changed of built-in modes, as it was read. It is checked when the modes are listed. */
  builtinOverrides: Record<string, unknown>;
  /**
   * Unlike the overrides, these have been checked by readCustomModes when the file was read.
   */
  customModes: ModeSpec[];
  /** The file holds something else than this version writes. */
  foreign?: boolean;
}

/**
 * The roles that the writer can give the assistant: the built-in ones, which can be changed and restored, and their
 * own. The file is read at every call, so nothing here grows stale.
 */
export class AssistantModeStore {
  readonly #path: string;

  /**
   * The path is made absolute once, so a later change of working directory does not move the
   * store.
   */
  constructor(path: string) {
    this.#path = resolve(path);
  }

  /** The built-in modes come first. */
  listModes(): ModeSpec[] {
    return this.#list(this.#load());
  }

  getMode(id: unknown): ModeSpec | undefined {
    const wanted = trimmedText(id);
    return wanted ? this.listModes().find((mode) => mode.id === wanted) : undefined;
  }

  getModeOrDefault(id: unknown): ModeSpec {
    // The assertion holds as long as the default id is that of a built-in mode, because those are
    // listed whatever the file contains.
    return this.getMode(id) ?? this.getMode(DEFAULT_ASSISTANT_MODE_ID)!;
  }

  /**
   * Creates or replaces. The payload is checked before the file is read, so a bad one changes
   * nothing. The id then decides: a built-in one stores an override, any other a custom mode.
   */
  saveMode(payload: SaveModePayload): ModeSpec {
    const { name, roleDirective, description, boundSkillIds } = cleanPayload(payload);
    const stored = this.#load();
    const id = trimmedText(payload.id) ?? `custom-${randomUUID().slice(0, 8)}`;
    const builtIn = builtInMode(id);
    if (builtIn) {
      // The base includes earlier changes, so an icon, description or starter prompts left out of
      // the payload keep the writer's last version and do not fall back to the shipped one.
      const base = mergeOverride(builtIn, stored.builtinOverrides[id]);
      stored.builtinOverrides[id] = {
        name,
        icon: normalizeIcon(payload.icon, base.icon),
        description: payload.description === undefined ? base.description : description,
        roleDirective,
        boundSkillIds,
        starterPrompts: normalizeStarterPrompts(payload.starterPrompts, base.starterPrompts),
      };
      this.#save(stored);
      // Merged once more, so the caller gets the mode just as listModes would show it.
      return mergeOverride(builtIn, stored.builtinOverrides[id]);
    }
    if (!CUSTOM_MODE_ID_RE.test(id)) throw new Error(`创作模式标识无效或与内置模式冲突: ${id}`);
    const mode: ModeSpec = {
      id,
      name,
      icon: normalizeIcon(payload.icon),
      description,
      roleDirective,
      boundSkillIds,
      starterPrompts: normalizeStarterPrompts(payload.starterPrompts),
      builtIn: false,
    };
    const { customModes } = stored;
    const at = customModes.findIndex((other) => other.id === id);
    // The limit concerns new ids only. With 40 modes held, an existing one can still be edited.
    if (at < 0 && customModes.length >= MAX_CUSTOM_MODES) {
      throw new Error(`自定义创作模式数量已达上限（${MAX_CUSTOM_MODES} 个），请先删除不再使用的模式`);
    }
    // A known id is replaced where it stands, which keeps the order; a new one goes to the end.
    // With three modes, findIndex gives -1 for a new id and it is written at index 3.
    customModes[at < 0 ? customModes.length : at] = mode;
    this.#save(stored);
    return mode;
  }

  /** Returns false when there was nothing to delete. Threads in that mode go on in the default one. */
  deleteCustomMode(id: unknown): boolean {
    const wanted = trimmedText(id);
    if (!wanted) return false;
    if (builtInMode(wanted)) throw new Error('内置创作模式不可删除，可使用「恢复默认」重置');
    const stored = this.#load();
    const customModes = stored.customModes.filter((mode) => mode.id !== wanted);
    // Equal lengths mean that no mode had this id, and the file is left unwritten.
    if (customModes.length === stored.customModes.length) return false;
    // The spread carries the built-in changes along; #save writes the whole file, so they would be
    // lost otherwise.
    this.#save({ ...stored, customModes });
    return true;
  }

  /** Restores a built-in mode, or all of them without an id. */
  resetBuiltinMode(id?: string): ModeSpec[] {
    const stored = this.#load();
    // Only undefined clears everything. An id that is given but matches no built-in mode throws
    // below, before the save.
    if (id === undefined) stored.builtinOverrides = {};
    else {
      const wanted = trimmedText(id) ?? '';
      if (!builtInMode(wanted)) throw new Error(`找不到内置创作模式: ${id}`);
      delete stored.builtinOverrides[wanted];
    }
    this.#save(stored);
    return this.#list(stored);
  }

  #list({ builtinOverrides, customModes }: Stored): ModeSpec[] {
    // Starts from the shipped modes, so an override whose id matches none of them is ignored here,
    // though later saves still carry it.
    return [...BUILTIN_ASSISTANT_MODES.map((mode) => mergeOverride(mode, builtinOverrides[mode.id])), ...customModes];
  }

  #load(): Stored {
    const parsed = readJson(this.#path);
    // A file that says version 2, for example, reads as empty but is marked foreign. When readJson
    // gives undefined there is nothing to preserve, and the mark stays false.
    if (!isPlainObject(parsed) || parsed.version !== 1) {
      return { builtinOverrides: {}, customModes: [], foreign: parsed !== undefined };
    }
    const { builtinOverrides, customModes } = parsed;
    return {
      builtinOverrides: isPlainObject(builtinOverrides) ? builtinOverrides : {},
      customModes: readCustomModes(Array.isArray(customModes) ? customModes : []),
    };
  }

  #save({ builtinOverrides, customModes, foreign }: Stored): void {
    // Has to come before the write, which puts the new content at the same path.
    if (foreign) keepBadCopy(this.#path);
    atomicWriteJson(this.#path, { version: 1, builtinOverrides, customModes });
  }
}

const builtInMode = (id: string) => BUILTIN_ASSISTANT_MODES.find((mode) => mode.id === id);

function cleanPayload(payload: SaveModePayload) {
  const name = cleanName(payload?.name);
  if (!name) throw new Error('创作模式名称不能为空');
  const roleDirective = cleanDirective(payload.roleDirective);
  if (!roleDirective) throw new Error('创作模式角色指令不能为空');
  const description = cleanDescription(payload.description);
  // An error from normalizeSkillIds reaches the caller here, whereas the functions that read the
  // file catch it.
  return { name, roleDirective, description, boundSkillIds: normalizeSkillIds(payload.boundSkillIds) };
}

/** A built-in mode with the writer's changes; what is not usable stays as shipped. */
function mergeOverride(mode: ModeSpec, override: unknown): ModeSpec {
  const changed = isPlainObject(override) ? override : {};
  const { icon, description, boundSkillIds, starterPrompts } = changed;
  // An empty name or directive falls back to the shipped one, but an empty description is kept as
  // a choice. So is an empty skill list, since an empty array is truthy. The shipped list is
  // copied, so that a caller who edits the result leaves the built-in mode alone.
  return {
    id: mode.id,
    name: cleanName(changed.name) || mode.name,
    icon: normalizeIcon(icon, mode.icon),
    description: typeof description === 'string' ? cleanDescription(description) : mode.description,
    roleDirective: cleanDirective(changed.roleDirective) || mode.roleDirective,
    boundSkillIds: (Array.isArray(boundSkillIds) && attempt(() => normalizeSkillIds(boundSkillIds))) || [
      ...mode.boundSkillIds,
    ],
    starterPrompts: normalizeStarterPrompts(starterPrompts, mode.starterPrompts),
    builtIn: true,
  };
}

function readCustomModes(entries: readonly unknown[]): ModeSpec[] {
  const modes = new Map<string, ModeSpec>();
  for (const entry of entries.filter(isPlainObject)) {
    const id = trimmedText(entry.id) ?? '';
    const name = cleanName(entry.name);
    const roleDirective = cleanDirective(entry.roleDirective);
    // Keeps ids unique over the whole list: an entry with a built-in id is dropped, and of two
    // with the same id the first wins.
    if (!CUSTOM_MODE_ID_RE.test(id) || builtInMode(id) || modes.has(id) || !name || !roleDirective) continue;
    modes.set(id, {
      id,
      name,
      icon: normalizeIcon(entry.icon),
      description: cleanDescription(entry.description),
      roleDirective,
      boundSkillIds: attempt(() => normalizeSkillIds(entry.boundSkillIds)) ?? [],
      starterPrompts: normalizeStarterPrompts(entry.starterPrompts),
      builtIn: false,
    });
    if (modes.size === MAX_CUSTOM_MODES) break;
  }
  return [...modes.values()];
}
