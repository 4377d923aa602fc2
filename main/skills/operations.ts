import type { DesktopHost } from '#host';
import type { SkillImport } from '#shared/records/skills';
import { trimmedText } from '#shared/values';
import { resolveScopedBook } from '../files';
import { followUp } from '../follow-up';
import type { IpcRegistry } from '../ipc';
import type { Remote } from '../remote';
import type { MainWindowManager } from '../windows';
import type { SkillsManager } from './skills-manager';

interface SkillServices {
  host: Pick<DesktopHost, 'dialogs' | 'shell'>;
  windows: Pick<MainWindowManager, 'getWorkspaceRootForSender'>;
  skills: Remote<SkillsManager>;
  /** Awaited after every change, before the page gets its answer. */
  configChanged(): unknown;
}

/** Handles the requests of the `skills` group. */
export function registerSkillsIpcHandlers(
  ipc: IpcRegistry,
  { host, windows, skills, configChanged }: SkillServices,
): void {
  /** The book whose own choices the page wants to see, if its window may see that book. */
  const authorize = (key: unknown, pageId: number): string | undefined => {
    const bookRoot = trimmedText(key);
    return bookRoot && resolveScopedBook(() => windows.getWorkspaceRootForSender(pageId), { bookRoot }).bookRoot;
  };

  const overviewAfter = async (change: Promise<unknown>, bookKey?: string) => {
    await change;
    await configChanged();
    return skills.listSkills(bookKey);
  };

  const importChosen = async (
    chosen: string | null | undefined,
    run: (path: string) => Promise<SkillImport['imported']>,
    bookKey?: string,
  ): Promise<SkillImport> => {
    if (!chosen) return { imported: null, overview: await skills.listSkills(bookKey) };
    const imported = await run(chosen);
    await configChanged();
    return { imported, overview: await skills.listSkills(bookKey) };
  };

  ipc.register({
    'skills:list': (key, { pageId }) => skills.listSkills(authorize(key, pageId)),

    'skills:importFolder': async (key, { window, pageId }) => {
      const bookKey = authorize(key, pageId);
      const chosen = await host.dialogs.pickFolder({ title: '选择包含 SKILL.md 的技能包文件夹' }, window);
      return importChosen(chosen, (path) => skills.importFolder(path), bookKey);
    },

    'skills:importZip': async (key, { window, pageId }) => {
      const bookKey = authorize(key, pageId);
      const filters = [{ name: 'Skill Zip Archive', extensions: ['zip'] }];
      const [chosen] = await host.dialogs.pickFiles({ title: '选择技能包 .zip 压缩包', filters }, window);
      return importChosen(chosen, (path) => skills.importZip(path), bookKey);
    },

    'skills:importPath': async ({ path, bookKey }, { pageId }) => {
      const answer = await skills.importFromPath(path, authorize(bookKey, pageId));
      await configChanged();
      return answer;
    },

    'skills:delete': ({ skillId, bookKey }, { pageId }) => {
      const authorized = authorize(bookKey, pageId);
      return overviewAfter(skills.deleteSkill(skillId), authorized);
    },

    'skills:setGlobalEnabled': ({ skillId, enabled, bookKey }, { pageId }) => {
      const authorized = authorize(bookKey, pageId);
      return overviewAfter(skills.setGlobalEnabled(skillId, enabled), authorized);
    },

    'skills:setBookEnabled': ({ bookKey, skillId, enabled }, { pageId }) => {
      const authorized = authorize(bookKey, pageId);
      if (!authorized) throw new Error('无效的作品作用域 bookKey');
      return overviewAfter(skills.setBookEnabled(authorized, skillId, enabled), authorized);
    },

    'skills:resetBuiltin': (payload, { pageId }) => {
      const authorized = authorize(payload?.bookKey, pageId);
      return overviewAfter(skills.resetBuiltinPresets(payload?.skillId), authorized);
    },

    'skills:openFolder': async () => {
      const { skillsDir } = await skills.listSkills();
      followUp('opening the skills folder', () => host.shell.openFolder(skillsDir));
      return { path: skillsDir };
    },
  });
}
