import { trimmedText } from '#shared/values';

/** The skills that ship with the program. Each belongs to the creation mode that binds it. */
export const BUILTIN_PRESET_SKILL_IDS: readonly string[] = [
  'preset-topic-conception',
  'preset-story-outline',
  'preset-character-design',
  'preset-plot-diagnosis',
];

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
