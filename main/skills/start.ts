/*
 * Hands out one deferred handle on a SkillsManager, shared by the IPC handlers and by the follower
 * that tells it when a book moves or is deleted.
 */
import { join } from 'node:path';
import { followUp } from '../follow-up';
import type { Area, Ground } from '../ground';
import { loadedLater } from '../loaded-later';
import type { Remote } from '../remote';
import { registerSkillsIpcHandlers } from './operations';
import type { SkillsManager } from './skills-manager';

/** The skills are looked at when somebody first asks for them. */
export function startSkills({
  host,
  ipc,
  windows,
  userData,
  configChanged,
}: Ground): Area & { skills: Remote<SkillsManager> } {
  const skills = loadedLater(async () => {
    // Imported here, since the import at the top takes only the type and so does not load the
    // manager's module.
    const { SkillsManager } = await import('./skills-manager');
    const manager = new SkillsManager(join(userData, 'skills'), host.resourcesPath);
    followUp('skillsManager.seedBuiltinPresets', () => manager.seedBuiltinPresets());
    return manager;
  });
  registerSkillsIpcHandlers(ipc, { host, windows, skills, configChanged });
  return {
    skills,
    followers: [
      {
        name: 'skills sync',
        bookMoved: (from, to) => skills.moveBook(from, to),
        // A deletion is passed on as a move without a destination.
        bookDeleted: (bookRoot) => skills.moveBook(bookRoot),
      },
    ],
  };
}
