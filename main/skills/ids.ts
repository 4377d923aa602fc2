import { trimmedText } from '#shared/values';

/** The skills that ship with the program, with the creation mode that binds each. */
export const PRESET_MODES = {
  'preset-topic-conception': 'topic',
  'preset-story-outline': 'outline',
  'preset-character-design': 'character',
  'preset-plot-diagnosis': 'plot',
};
export const BUILTIN_PRESET_SKILL_IDS: readonly string[] = Object.keys(PRESET_MODES);

/** Names that Windows keeps for devices. */
const RESERVED = /^(con|prn|aux|nul|(com|lpt)[1-9])$/i;

/** Returns the id without surrounding blanks. It names a folder, so it must be safe as a part of a path. */
export function assertValidSafeSkillId(id: unknown): string {
  const trimmed = trimmedText(id);
  if (!trimmed || trimmed.startsWith('.') || /[/\\\0]|\.\./.test(trimmed) || RESERVED.test(trimmed)) {
    throw new Error(`技能包标识不合法: ${id ?? ''}`);
  }
  return trimmed;
}

/** Makes an id from the name of a folder or archive. */
export function sanitizeSkillId(rawName: string): string {
  const id = rawName
    .trim()
    // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows allows none of them in names.
    .replace(/[<>:"/\\|?*\u0000-\u001F\s]+/g, '-')
    .replace(/^[.-]+|[.-]+$/g, '');
  if (!id || RESERVED.test(id)) throw new Error(`技能包标识不合法: ${rawName}`);
  return id;
}
