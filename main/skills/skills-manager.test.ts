/*
 * Checks the life of the writer's skills by running the manager on real files: listing, switching
 * on and off, presets, hashes, reading, and the copies for agents. A test usually writes files by
 * hand, calls the manager and then looks at its answer or at the disk. Folder and manager are new
 * for each test, so neither files nor remembered hashes and copies carry over. The presets come
 * from the program's real resources, so a change to those texts can fail a test here.
 */
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { scriptedGround } from '../../tests/scripted-ground';
import { temporaryFolder } from '../../tests/temporary-folder';
import { BUILTIN_PRESET_SKILL_IDS } from './ids';
import { walkSkillFiles } from './skill-files';
import { SkillsManager } from './skills-manager';
import { startSkills } from './start';

// The file functions still do their real work. Spying on them only lets a test make a single copy
// fail.
vi.mock('node:fs', { spy: true });

const RESOURCES = join(import.meta.dirname, '../../resources');
const OUTLINE = 'preset-story-outline';

let folder: string;
let skills: SkillsManager;
beforeEach(() => {
  folder = temporaryFolder();
  skills = new SkillsManager(join(folder, 'skills'), RESOURCES);
});

function put(path: string, text: string | Buffer): string {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
  return join(folder, path);
}
const listed = (id: string, bookKey?: string) => skills.listSkills(bookKey).skills.find((skill) => skill.id === id);
const config = () => JSON.parse(readFileSync(join(folder, 'skills/skills-config.json'), 'utf8'));
/**
 * The backups of a swap have names that begin with a dot, so an empty answer shows that none was
 * left behind.
 */
const hidden = () => readdirSync(join(folder, 'skills')).filter((name) => name.startsWith('.'));
/** 写雨, as older editors on a Chinese Windows save it. */
const IN_GBK = Buffer.from([0xd0, 0xb4, 0xd3, 0xea]);

// The emoji takes three UTF-16 units, so the line has 139 + 3 = 142 and is over the limit of 140.
// A plain cut at 140 would keep half of a surrogate pair, so the text must end at 139. The folder
// without a manual, the one whose manual is a folder, and the link must all be missing. The order
// is that of the Chinese collator: 阿, 旧, 无.
test('a skill is described by its manual, and one that cannot be read keeps no other from the list', () => {
  put('skills/无名/SKILL.md', `# 标题\n\n  ${'雨'.repeat(139)}🌧️`);
  put('skills/有名/SKILL.md', '---\nName: 阿雨\ndescription: "写雨"\n---\n正文');
  put('skills/有名/references/b.md', '');
  put('skills/旧编码/SKILL.md', IN_GBK);
  put('skills/没有手册/x.md', '');
  mkdirSync(join(folder, 'skills/手册是文件夹/SKILL.md'), { recursive: true });
  symlinkSync(join(folder, 'skills/有名'), join(folder, 'skills/链接'));
  expect(skills.listSkills().skills.map(({ name, description, files }) => [name, description, files])).toEqual([
    ['阿雨', '写雨', ['references/b.md', 'SKILL.md']],
    ['旧编码', '写雨', ['SKILL.md']],
    ['无名', '雨'.repeat(139), ['SKILL.md']],
  ]);
});

test('the book’s own choice comes before the general one, and follows the book', () => {
  for (const id of ['甲', '乙']) put(`skills/${id}/SKILL.md`, id);
  skills.setGlobalEnabled('甲', false);
  skills.setBookEnabled('/书', '甲', true);
  skills.setBookEnabled('/书', '乙', false);
  expect([skills.getEnabledSkillIds(), skills.getEnabledSkillIds('/书')]).toEqual([['乙'], ['甲']]);
  skills.moveBook('/书', '/新');
  expect([skills.getEnabledSkillIds('/书'), skills.getEnabledSkillIds('/新')]).toEqual([['乙'], ['甲']]);
  skills.moveBook('/新');
  expect(config().bookOverrides).toEqual({});

  // This is valid JSON with wrong values. Null gives the book no choices of its own, and of the
  // list only "乙" is kept, so 甲 alone stays on.
  writeFileSync(join(folder, 'skills/skills-config.json'), '{"bookOverrides":{"/书":null},"disabledGlobal":[1,"乙"]}');
  expect(skills.getEnabledSkillIds('/书')).toEqual(['甲']);
  // Half a JSON text says nothing about any skill, so both count as on.
  writeFileSync(join(folder, 'skills/skills-config.json'), '{"bookOv');
  expect(skills.getEnabledSkillIds('/书')).toHaveLength(2);

  skills.setGlobalEnabled('甲', false);
  const copy = readdirSync(join(folder, 'skills')).find((name) => name.includes('.bad-'))!;
  expect(readFileSync(join(folder, 'skills', copy), 'utf8')).toBe('{"bookOv');
});

// A folder in the place of the file makes reading fail with EISDIR. The list goes on without
// choices, but a change must pass the error on, or it would start from empty choices and lose the
// real ones.
test('choices that cannot be read keep nobody from the skills, and are not written over', () => {
  put('skills/甲/SKILL.md', '甲');
  mkdirSync(join(folder, 'skills/skills-config.json'));
  expect(skills.getEnabledSkillIds('/书')).toEqual(['甲']);
  expect(() => skills.setGlobalEnabled('甲', false)).toThrow('EISDIR');
});

test('a book takes its choices along', async () => {
  const { skills, followers } = startSkills(scriptedGround(folder, () => null));
  await skills.setBookEnabled('/书', '甲', false);
  // The same move is reported twice. The second finds nothing under the old folder and must not
  // disturb what the first one carried over.
  for (const from of ['/书', '/书']) await followers?.[0]?.bookMoved?.(from, '/新名');
  expect(config().bookOverrides).toEqual({ '/新名': { 甲: false } });
});

describe('the skills that ship with the program', () => {
  beforeEach(() => skills.seedBuiltinPresets());

  test('are there from the first start, and stay as the writer leaves them', () => {
    const all = skills.listSkills().skills;
    expect(all.map(({ id }) => id).sort()).toEqual([...BUILTIN_PRESET_SKILL_IDS].sort());
    expect(all.every(({ builtInPreset, customizedFromPreset }) => builtInPreset && !customizedFromPreset)).toBe(true);

    const manual = join(folder, 'skills', OUTLINE, 'SKILL.md');
    // Other line ends alone are no change by the writer, because the hash is taken over plain
    // "\n".
    writeFileSync(manual, readFileSync(manual, 'utf8').replaceAll('\n', '\r\n'));
    expect(listed(OUTLINE)?.customizedFromPreset).toBe(false);
    appendFileSync(manual, '我的');
    // The second seeding must not bring this one back, since its id is already noted as seeded.
    // Only a reset does.
    skills.deleteSkill('preset-topic-conception');
    skills.seedBuiltinPresets();
    expect(listed(OUTLINE)?.customizedFromPreset).toBe(true);
    expect(listed('preset-topic-conception')).toBeUndefined();

    skills.setGlobalEnabled(OUTLINE, false);
    skills.resetBuiltinPresets();
    expect(listed(OUTLINE)).toMatchObject({ customizedFromPreset: false, enabledGlobally: true });
    expect(listed('preset-topic-conception')).toBeDefined();
    expect(hidden()).toEqual([]);
  });

  test('are restored together or not at all', () => {
    appendFileSync(join(folder, 'skills', OUTLINE, 'SKILL.md'), '我的');
    // A plain file where the folder of a preset belongs makes the reset fail. The outline must
    // then still have the writer's addition, though nothing is wrong with its own folder.
    const last = join(folder, 'skills/preset-plot-diagnosis');
    rmSync(last, { recursive: true });
    writeFileSync(last, '');
    expect(() => skills.resetBuiltinPresets()).toThrow('目标技能路径存在符号链接或非目录条目');
    expect(listed(OUTLINE)?.customizedFromPreset).toBe(true);
    expect(() => skills.resetBuiltinPresets('别的')).toThrow('找不到指定的内置预设技能: 别的');
    expect(hidden()).toEqual([]);
  });

  test('come back when the program was killed while one was replaced', () => {
    const place = join(folder, 'skills', OUTLINE);
    // This is the state between the two steps of a swap: the old folder is moved away and the new
    // one is not there yet. Seeding alone would not help, as the preset is already noted as
    // seeded.
    renameSync(place, join(folder, `skills/.backup-${OUTLINE}-00000000-0000-4000-8000-000000000000`));
    skills.seedBuiltinPresets();
    expect(existsSync(place)).toBe(true);
    expect(hidden()).toEqual([]);

    // What cannot be put back is all that is left of the skill.
    renameSync(place, join(folder, `skills/.backup-${OUTLINE}-00000000-0000-4000-8000-000000000000`));
    // A link that leads nowhere still occupies the place, so the backup has to stay.
    symlinkSync(join(folder, 'nowhere'), place);
    skills.seedBuiltinPresets();
    expect(hidden()).toHaveLength(1);
  });

  test('name only files that they have', () => {
    const calls = skills.listSkills().skills.flatMap(({ id, files }) => {
      const { content } = skills.readEnabledSkillFile([id], id);
      const named = [...content.matchAll(/skill_read\(\{ skillId: "(.+?)", filePath: "(.+?)" \}\)/g)];
      // Each call in a manual must name the manual's own skill and a listed file. Manuals without
      // calls pass with two empty arrays.
      expect(named.map(([, skill, path]) => skill === id && files.includes(path!))).toEqual(named.map(() => true));
      return named;
    });
    // The fixed number notices when the pattern no longer matches the calls, which would let the
    // check above pass for nothing.
    expect(calls).toHaveLength(7);
  });
});

test('one other character changes the hash also in the old Chinese encoding', () => {
  // Read as UTF-8, both byte pairs would turn into the same replacement characters and so into the
  // same hash. Only decoding them as Chinese text keeps them apart.
  const hashes = [0xea, 0xef].map((last) => {
    put('skills/甲/SKILL.md', Buffer.from([0xd3, last]));
    return skills.computeSkillDirectoryHash(join(folder, 'skills/甲'));
  });
  expect(hashes[0]).not.toBe(hashes[1]);
});

test('only files of skills that are on for this turn are read, and nothing beside them', () => {
  // These are 120,000 bytes in UTF-8, within the 4 × 32,000 bytes that are read, so here it is the
  // limit in characters that cuts the text.
  put('skills/甲/SKILL.md', '雪'.repeat(40_000));
  put('skills/甲/references/.藏.md', '');
  put('skills/甲/references/细则.md', '');
  put('skills/甲/references/第1步.md', '');
  put('skills/甲/范文.txt', IN_GBK);
  put('skills/甲/字体.ttf', '\0\u0001');
  put('secret.md', '');
  symlinkSync(join(folder, 'secret.md'), join(folder, 'skills/甲/链.md'));
  const read = (path?: string, id = '甲') => skills.readEnabledSkillFile(['甲'], id, path);
  expect(read()).toMatchObject({ content: '雪'.repeat(32_000), truncated: true });
  expect(read('references\\细则.md')).toMatchObject({ filePath: 'references/细则.md' });
  expect(read('references/细则.md')).not.toHaveProperty('truncated');
  expect(read('范文.txt')).toMatchObject({ content: '写雨' });
  expect(read('references/第 1 步.md')).toMatchObject({ filePath: 'references/第1步.md' });
  // Each message is only a part of the full one, which also names the path.
  for (const [path, message] of Object.entries({
    '/etc/passwd': '技能文件路径不合法',
    'C:\\x.md': '技能文件路径不合法',
    '../../secret.md': '禁止包含跳转或隐藏目录',
    'references/.藏.md': '禁止包含跳转或隐藏目录',
    '链.md': '禁止通过符号链接读取技能文件',
    references: '技能目标路径不是文件',
    '没有.md': '技能包内找不到文件',
    '字体.ttf': '技能文件不是文本',
  })) {
    expect(() => read(path)).toThrow(message);
  }
  expect(() => read(undefined, '乙')).toThrow('技能「乙」未在当前模式或会话中启用，禁止读取');
});

describe('the copies for agents', () => {
  const copied = (path: string) => join(folder, 'session/.agents/skills', path);

  test('hold the skills of the turn, without what is too large', () => {
    put('skills/甲/SKILL.md', '甲');
    put('skills/甲/大.bin', Buffer.alloc(6 * 1024 * 1024));
    put('skills/乙/SKILL.md', '乙');
    const sync = (...ids: string[]) => skills.syncWorkspaceSkills(join(folder, 'session'), ids);
    // An id that is not allowed and one without a skill are passed over silently, and the rest
    // keep their order.
    expect(sync('甲', '../x', '乙', '没有')).toEqual([copied('甲'), copied('乙')]);
    expect(readdirSync(copied('甲'))).toEqual(['SKILL.md']);
    // The folder of the copies is replaced as a whole, so a skill that is off for this turn
    // disappears from it.
    sync('乙');
    expect(readdirSync(copied(''))).toEqual(['乙']);
    expect(readdirSync(dirname(copied('')))).toEqual(['skills']);
  });

  test('lack a file that another program keeps for itself', () => {
    for (const name of ['SKILL.md', '~$人物.docx']) put(`skills/甲/${name}`, '');
    // Whichever file the disk lists first is the one that fails, so only the number of copies can
    // be checked.
    vi.mocked(copyFileSync).mockImplementationOnce(() => {
      throw Object.assign(new Error(), { code: 'EBUSY' });
    });
    skills.syncWorkspaceSkills(join(folder, 'session'), ['甲']);
    expect(readdirSync(copied('甲'))).toHaveLength(1);
  });

  test('are made again when either side was changed, and only then', () => {
    put('skills/甲/SKILL.md', '甲');
    const sync = () => skills.syncWorkspaceSkills(join(folder, 'session'), ['甲']);
    sync();
    mkdirSync(copied('乙'));
    sync();
    // An empty folder is no change; a new copy would have removed it.
    expect(existsSync(copied('乙'))).toBe(true);
    writeFileSync(copied('甲/SKILL.md'), '别的');
    sync();
    expect(readFileSync(copied('甲/SKILL.md'), 'utf8')).toBe('甲');
    put('skills/甲/SKILL.md', '新');
    sync();
    expect(readFileSync(copied('甲/SKILL.md'), 'utf8')).toBe('新');
  });

  test('are also made again for one file of very many', () => {
    // Each skill has 85 files, within the limits of a single walk. Together they are 255 files and
    // 3 folders, more than the 250 entries that a walk over all copies visits, so 8 files stay
    // unseen by it.
    const ids = ['甲', '乙', '丙'];
    const files = ids.flatMap((id) => ['SKILL.md', ...Array(84).keys()].map((name) => `${id}/${name}`));
    for (const file of files) put(`skills/${file}`, '雪');
    const sync = () => skills.syncWorkspaceSkills(join(folder, 'session'), ids);
    sync();
    const found = new Set(walkSkillFiles(copied('')));
    // Only the print of the single skill can notice a change to this file.
    const beyond = copied(files.find((file) => !found.has(file))!);
    writeFileSync(beyond, '别的');
    sync();
    expect(readFileSync(beyond, 'utf8')).toBe('雪');
  });

  test('are never written through a link', () => {
    mkdirSync(join(folder, 'session'));
    // Through this link the copies would land in the folder where the writer's own skills are
    // kept, and would replace them.
    symlinkSync(folder, join(folder, 'session/.agents'));
    expect(() => skills.syncWorkspaceSkills(join(folder, 'session'), [])).toThrow(
      '目标目录路径包含符号链接或非目录条目: .agents',
    );
  });
});
