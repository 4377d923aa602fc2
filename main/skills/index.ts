export { assertValidSafeSkillId, BUILTIN_PRESET_SKILL_IDS } from './ids';
