import { createHash } from 'node:crypto';
import type { ModeSpec } from '#shared/records/assistant';
import type { SkillSummary } from '#shared/records/skills';
import type { AssistantServices } from '../given';

/** Short hashes of what an agent was started with. When one changes, it must be started anew. */
export const signatureOf = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 16);

export const modeSignatureOf = ({ id, roleDirective, boundSkillIds }: ModeSpec): string =>
  signatureOf(JSON.stringify({ id, roleDirective, boundSkillIds }));

export async function skillsSignatureOf(
  manager: AssistantServices['skills'],
  skills: readonly SkillSummary[],
): Promise<string> {
  const items = await Promise.all(
    skills.map(async ({ id, path, files }) => {
      try {
        return `${id}:${await manager?.computeSkillDirectoryHash(path)}`;
      } catch {
        return `${id}:${files.join(',')}`;
      }
    }),
  );
  return signatureOf(items.sort().join('|'));
}
