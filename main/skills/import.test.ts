import { mkdirSync, readdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { beforeEach, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { temporaryFolder } from '../../tests/temporary-folder';
import { SkillsManager } from './skills-manager';

let folder: string;
let skills: SkillsManager;
beforeEach(() => {
  folder = temporaryFolder();
  mkdirSync(join(folder, 'skills'));
  skills = new SkillsManager(join(folder, 'skills'), join(import.meta.dirname, '../../resources'));
});

function put(path: string, text = ''): string {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
  return join(folder, path);
}

/** An archive; each "?" of a name becomes what the writer of archives would refuse. */
async function pack(name: string, files: Record<string, string | Buffer>, swap?: [from: string, to: string]) {
  const archive = new ZipFile();
  for (const [path, content] of Object.entries(files)) archive.addBuffer(Buffer.from(content), path);
  archive.end();
  const bytes = (await buffer(archive.outputStream)).toString('latin1');
  const path = join(folder, name);
  writeFileSync(path, Buffer.from(swap ? bytes.replaceAll(...swap) : bytes, 'latin1'));
  return path;
}
const inSkill = (id: string) => readdirSync(join(folder, 'skills', id), { recursive: true }).sort();

test('a folder is taken without what it hides, in place of the skill of its name', async () => {
  put('skills/写雨/旧.md');
  put('写雨/SKILL.md', '---\nname: 雨\n---');
  put('写雨/references/a.md');
  put('写雨/.git/config');
  const { imported, overview } = await skills.importFromPath(join(folder, '写雨'));
  expect(imported).toMatchObject({ id: '写雨', name: '雨', effectiveEnabled: true });
  expect(overview.skills).toHaveLength(1);
  expect(inSkill('写雨')).toEqual(['SKILL.md', 'references', 'references/a.md']);
});

test('of an archive the folder with the topmost manual is taken', async () => {
  const path = await pack('x.ZIP', { '读我.md': '', 'a/写雪/SKILL.md': '雪', 'a/写雪/b/c/SKILL.md': '', 'a/x.md': '' });
  expect(await skills.importFromPath(path)).toMatchObject({ imported: { id: '写雪', description: '雪' } });
  expect(inSkill('写雪')).toEqual(['SKILL.md', 'b', 'b/c', 'b/c/SKILL.md']);
  expect((await skills.importZip(await pack('写 风.zip', { 'SKILL.md': '', 'a/SKILL.md': '' }))).id).toBe('写-风');
  const several = await pack('3.zip', { 'a/甲/SKILL.md': '', 'a/甲/x/SKILL.md': '', 'a/乙/SKILL.md': '' });
  expect(await skills.importZip(several)).toMatchObject({
    id: '甲',
    remark: expect.stringContaining('还有 1 个技能包'),
  });
});

test('what could do harm is refused, and leaves nothing behind', async () => {
  put('skills/坏/SKILL.md', '旧');
  const source = (name: string) => {
    put(`${name}/坏/SKILL.md`, '新');
    return join(folder, name, '坏');
  };
  const linked = source('1');
  mkdirSync(join(linked, '.藏'));
  symlinkSync(folder, join(linked, '.藏/链'));
  const large = source('2');
  truncateSync(put('2/坏/大.md'), 5 * 1024 * 1024 + 1);
  const many = source('3');
  for (let i = 0; i < 500; i++) put(`3/坏/${i}.md`);
  symlinkSync(folder, put('5/坏/SKILL.md').replace('坏/SKILL.md', '链'));
  const manual = { '坏/SKILL.md': '新' };
  const cases: [path: string, message: string][] = [
    [linked, '技能文件夹禁止包含符号链接'],
    [large, '技能文件夹单文件大小超过 5MB 上限'],
    [many, '技能文件夹内条目数超过 500 上限'],
    [join(folder, '5'), '所选文件夹根目录下未找到 SKILL.md'],
    [join(put('6/SKILL.md.txt'), '..'), '未找到 SKILL.md，请把「SKILL.md.txt」改成这个名字'],
    [put('4/x.md', ''), '仅支持拖入或选择包含 SKILL.md 的技能文件夹或 .zip 压缩包'],
    [await pack('5.zip', { ...manual, 'aa/x.md': '' }, ['aa/x.md', '../x.md']), '检测到不安全的压缩包路径: ../x.md'],
    [await pack('6.zip', { ...manual, 'aa/x.md': '' }, ['aa/x.md', '\\\\a\\.md']), '检测到不安全的压缩包路径: //a/.md'],
    [await pack('7.zip', { ...manual, '坏/大.md': Buffer.alloc(6e6) }), '技能包 单条目解压大小超过 5MB 上限: 坏/大.md'],
    [await pack('8.zip', { '.坏/SKILL.md': '' }), '压缩包中未找到合法路径下的 SKILL.md。请先解压'],
    [await pack('9.zip', { ...manual, '坏/a': '', '坏/a/b.md': '' }), 'EEXIST'],
    [await pack('10.zip', { 'con/SKILL.md': '' }), '技能包标识不合法: con'],
    [put('11.zip', 'Rar!'), '技能压缩包打不开'],
    // One that needs a password.
    [await pack('12.zip', manual, ['\x14\0\0\x08', '\x14\0\x01\x08']), '技能压缩包打不开'],
  ];
  for (const [path, message] of cases) await expect(skills.importFromPath(path), path).rejects.toThrow(message);
  expect(readdirSync(join(folder, 'skills'))).toEqual(['坏']);
  expect(readFileSync(join(folder, 'skills/坏/SKILL.md'), 'utf8')).toBe('旧');
});
