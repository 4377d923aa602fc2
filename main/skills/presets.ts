import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PRESET_MODES } from './ids';
import { computeSkillFilesHash, listSkillRelativeFiles } from './skill-files';

/** A skill that ships with the program, for one of its creation modes. */
export interface BuiltinPresetSkill {
  id: string;
  presetModeId: string;
  /** The texts by their paths in the skill's folder. */
  files: Record<string, string>;
  contentHash: string;
}

/** Reads the presets from the program's own files. */
export function readBuiltinPresetSkills(resourcesPath: string): BuiltinPresetSkill[] {
  return Object.entries(PRESET_MODES).map(([id, presetModeId]) => {
    const folder = join(resourcesPath, 'skills', id);
    const paths = listSkillRelativeFiles(folder);
    const files = Object.fromEntries(paths.map((path) => [path, readFileSync(join(folder, path), 'utf8')]));
    return { id, presetModeId, files, contentHash: computeSkillFilesHash(files) };
  });
}
