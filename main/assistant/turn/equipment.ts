import { createHash } from 'node:crypto';
import type { ModeSpec } from '#shared/records/assistant';
import type { SkillSummary } from '#shared/records/skills';
import { BUILTIN_PRESET_SKILL_IDS } from '../../skills';
import type { BookEntry, RunningTurn } from '../entry';
import { closeAgent } from '../entry-state';
import type { AssistantServices } from '../given';
import {
  getManuscriptEditPermissionState,
  isManuscriptWriteChannelIsolated,
  type ManuscriptPermissionStore,
} from '../manuscript-permission';
import type { Question } from './question';

interface Equipped {
  services: AssistantServices;
  permissions: ManuscriptPermissionStore;
  entry: BookEntry;
  turn: RunningTurn;
}

/**
 * Decides which skills the turn has and whether it may write chapters. From here on tool calls of this turn count, and
 * none of an earlier one.
 */
export async function equip({ services, permissions, entry, turn }: Equipped, { mode, resolved }: Question) {
  const skills = await resolveEffectiveSkillsForMode(services.skills, entry.bookKey, mode);
  const skillIds = skills.map(({ id }) => id);
  const { id, roleDirective, boundSkillIds } = mode;
  const signatures = [
    signatureOf(JSON.stringify({ id, roleDirective, boundSkillIds })),
    await skillsSignatureOf(services.skills, skills),
  ];
  const startedWith = entry.agent?.launchFingerprint ?? '';
  if (!signatures.every((signature) => startedWith.includes(signature))) await closeAgent(entry);
  await services.skills.syncWorkspaceSkills(entry.store.sessionDir, skillIds);
  if (turn.controller.signal.aborted) throw new Error('会话或工作区状态已变更，已中止当前回合');
  const isAllowed = getManuscriptEditPermissionState(entry, permissions).enabled;
  const manuscriptWriteEnabled = isAllowed && isManuscriptWriteChannelIsolated(resolved.target);
  turn.rights = { writeManuscript: manuscriptWriteEnabled, skillIds };
  return {
    skills,
    signatures,
    manuscriptWriteEnabled,
    manuscriptBlockedByChannel: isAllowed && !manuscriptWriteEnabled,
  };
}

/** The skills of a turn: those that the mode binds come first. A built-in one comes in only through its mode. */
async function resolveEffectiveSkillsForMode(
  manager: AssistantServices['skills'],
  bookKey: string,
  { boundSkillIds }: Pick<ModeSpec, 'boundSkillIds'>,
): Promise<SkillSummary[]> {
  const { skills } = await manager.listSkills(bookKey);
  const enabled = skills.filter(({ effectiveEnabled }) => effectiveEnabled);
  const bound = boundSkillIds.flatMap((id) => enabled.find((skill) => skill.id === id) ?? []);
  return [...new Set([...bound, ...enabled.filter(({ id }) => !BUILTIN_PRESET_SKILL_IDS.includes(id))])];
}

/** A short hash of something that an agent was started with. When it changes, the agent must be started anew. */
export const signatureOf = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 16);

async function skillsSignatureOf(
  manager: AssistantServices['skills'],
  skills: readonly SkillSummary[],
): Promise<string> {
  const items = await Promise.all(
    skills.map(async ({ id, path, files }) => {
      try {
        return `${id}:${await manager.computeSkillDirectoryHash(path)}`;
      } catch {
        return `${id}:${files.join(',')}`;
      }
    }),
  );
  return signatureOf(items.sort().join('|'));
}
