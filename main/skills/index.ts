export { isSkillToolCallAutoApproved } from './auto-approval';
export { assertValidSafeSkillId, BUILTIN_PRESET_SKILL_IDS } from './ids';
export type { SkillFileContent } from './skill-files';
export type { SkillsManager } from './skills-manager';
export { startSkills } from './start';
