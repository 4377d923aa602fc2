import { type ModeSpec, VALID_ICONS } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { trimmedText } from '#shared/values';
import { assertValidSafeSkillId } from '../../skills';

/** Limits and cleans the fields of a mode, whether they come from a page or from the file. */

const MAX_BOUND_SKILLS = 20;
const MAX_STARTER_PROMPTS = 6;

export const cleanName = (raw: unknown) => sanitizeSingleLineText(raw, 40);
export const cleanDescription = (raw: unknown) => sanitizeSingleLineText(raw, 240);
export const cleanDirective = (raw: unknown) => sanitizeMultilineText(raw, 4000);

const sanitizeSingleLineText = (raw: unknown, maxLen: number): string =>
  cutText(
    textOf(raw)
      .replace(/[\r\n]+/g, ' ')
      .replace(/\p{Cc}/gu, '')
      .trim(),
    maxLen,
  );

/** Keeps line feeds and tabs. */
const sanitizeMultilineText = (raw: unknown, maxLen: number): string =>
  cutText(
    textOf(raw)
      .replace(/\r\n?/g, '\n')
      .replace(/[^\P{Cc}\t\n]/gu, '')
      .trim(),
    maxLen,
  );

const textOf = (raw: unknown) => (typeof raw === 'string' ? raw : '');

export const normalizeIcon = (icon: unknown, fallback: ModeSpec['icon'] = 'sliders'): ModeSpec['icon'] =>
  VALID_ICONS.find((valid) => valid === icon) ?? fallback;

/** Throws for an id that is not safe. Whether such a skill exists is not asked. */
export function normalizeSkillIds(raw: unknown): string[] {
  const ids = Array.isArray(raw) ? raw.filter(trimmedText) : [];
  return [...new Set(ids.map(assertValidSafeSkillId))].slice(0, MAX_BOUND_SKILLS);
}

export function normalizeStarterPrompts(raw: unknown, fallback: readonly string[] = []): string[] {
  if (!Array.isArray(raw)) return [...fallback];
  const prompts = raw.map((prompt) => sanitizeSingleLineText(prompt, 160)).filter(Boolean);
  return [...new Set(prompts)].slice(0, MAX_STARTER_PROMPTS);
}
