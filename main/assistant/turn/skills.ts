import type { ModeSpec } from '#shared/records/assistant';
import type { SkillSummary } from '#shared/records/skills';
import { BUILTIN_PRESET_SKILL_IDS } from '../../skills';
import type { AssistantServices } from '../given';

/** The skills of a turn: those that the mode binds come first. A built-in one comes in only through its mode. */
export async function resolveEffectiveSkillsForMode(
  manager: AssistantServices['skills'],
  bookKey: string,
  { boundSkillIds }: Pick<ModeSpec, 'boundSkillIds'>,
): Promise<SkillSummary[]> {
  const { skills } = (await manager?.listSkills(bookKey)) ?? { skills: [] };
  const enabled = skills.filter(({ effectiveEnabled }) => effectiveEnabled);
  const bound = boundSkillIds.flatMap((id) => enabled.find((skill) => skill.id === id) ?? []);
  return [...new Set([...bound, ...enabled.filter(({ id }) => !BUILTIN_PRESET_SKILL_IDS.includes(id))])];
}
