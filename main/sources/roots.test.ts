import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, rmSync, type StatsFs, statfsSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import type { RealPath } from '../files';
import {
  assertSafeRelSubPath,
  computePathIdentity,
  readBoundedFileHandle,
  readKbFileSafelyBounded,
  resolveContainedPath,
  resolveLocalDataRoot,
  resolveMountRootReadOnly,
  verifyPinnedLocalRoot,
  verifyPinnedMountRoot,
  walkContainedTree,
} from './roots';

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return { ...fs, statfsSync: vi.fn(fs.statfsSync) };
});

let home: RealPath;
let root: RealPath;

beforeEach(() => {
  home = temporaryFolder();
  root = join(home, '资料') as RealPath;
  for (const path of ['资料/甲/10.md', '资料/甲/2.md', '资料/乙/.藏.md', '资料/.git/x.md', '外.md', '外/库.sqlite']) {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), '十个字节');
  }
});

test('a folder is pinned through a link, and refused once it is another one', () => {
  symlinkSync(root, join(home, '链'));
  expect(resolveMountRootReadOnly(` ${home}/链/ `)).toBe(root);
  expect(resolveLocalDataRoot(join(home, '链'))).toMatchObject({ realPath: root, rootType: 'directory' });
  expect(() => resolveMountRootReadOnly(join(home, '外.md'))).toThrow('目标路径不是有效文件夹');

  const identity = computePathIdentity(root);
  expect(verifyPinnedMountRoot(root, identity)).toBe(root);
  // After a restart the same disk may have another number.
  expect(verifyPinnedMountRoot(root, `9${identity}`)).toBe(root);
  expect(() => verifyPinnedMountRoot(join(home, '链'), '')).toThrow('已被替换为符号链接');
  expect(() => verifyPinnedMountRoot(join(home, '链/甲'), '')).toThrow('路径边界发生变化');
  renameSync(root, join(home, '旧'));
  mkdirSync(root);
  expect(() => verifyPinnedMountRoot(root, identity)).toThrow('身份已变更');
  vi.mocked(statfsSync).mockReturnValueOnce({ type: 0x2011bab0 } as StatsFs);
  expect(verifyPinnedMountRoot(root, identity)).toBe(root);
  expect(verifyPinnedMountRoot(root, '')).toBe(root);
  rmSync(root, { recursive: true });
  expect(() => verifyPinnedMountRoot(root, '')).toThrow(expect.objectContaining({ code: 'ENOENT' }));
});

test('a single database is pinned by its own identity', () => {
  const path = join(home, '外/库.sqlite');
  const { dirIdentity, rootType } = resolveLocalDataRoot(path);
  const connector = { kind: 'local-data', rootPath: path, rootType, dirIdentity } as const;
  expect(verifyPinnedLocalRoot(connector)).toEqual({ realRoot: path, rootType: 'sqlite-file' });
  expect(() => resolveLocalDataRoot(join(home, '外.md'))).toThrow('单文件挂载仅支持');
  writeFileSync(join(home, '新'), '');
  renameSync(join(home, '新'), path);
  expect(() => verifyPinnedLocalRoot(connector)).toThrow('身份已变更');
});

test.each([
  ['甲\\乙/', '甲/乙'],
  ['/', ''],
  ['', ''],
  ['.', ''],
  ['./甲/乙', '甲/乙'],
  ['./.藏', '非法或受隐藏策略限制'],
  ['甲/../乙', '非法或受隐藏策略限制的相对路径: 甲/../乙'],
  ['甲//乙', '非法或受隐藏策略限制'],
  ['.藏', '非法或受隐藏策略限制'],
  ['Node_Modules/a', '禁止访问受忽略目录'],
  ['a\0', '相对路径格式无效'],
])('the relative path %j', (given, outcome) => {
  const clean = () => assertSafeRelSubPath(given);
  if (/[:效制录]/.test(outcome)) expect(clean).toThrow(outcome);
  else expect(clean()).toBe(outcome);
});

test('a target stays inside its root, and no link leads to it', () => {
  symlinkSync(join(root, '甲'), join(root, '链'));
  expect(resolveContainedPath(root, '甲/2.md', 'file')).toEqual({
    realTarget: join(root, '甲/2.md'),
    relPosix: '甲/2.md',
  });
  expect(() => resolveContainedPath(root, '链/2.md')).toThrow(expect.objectContaining({ code: 'SYMLINK_FORBIDDEN' }));
  expect(() => resolveContainedPath(root, '', 'file')).toThrow('请提供有效的文件相对路径');
  expect(() => resolveContainedPath(root, '甲', 'file')).toThrow('目标不是普通文件');
  expect(() => resolveContainedPath(root, '甲/2.md', 'dir')).toThrow('目标不是文件夹');
});

test('a read ends at its limit, and at what is no file', () => {
  const path = join(home, '外.md');
  expect(readBoundedFileHandle(path, 12)).toMatchObject({ size: 12, buf: Buffer.from('十个字节') });
  expect(() => readBoundedFileHandle(path, 11)).toThrow('文件体积超过安全读取上限 (11 bytes)');
  writeFileSync(path, '');
  expect(readBoundedFileHandle(path, 11).size).toBe(0);
  expect(() => readBoundedFileHandle(path, 11, { rejectEmpty: true })).toThrow('文件为空');
  execFileSync('mkfifo', [join(home, '管道')]);
  expect(() => readBoundedFileHandle(join(home, '管道'), 11)).toThrow('目标不是普通文件');
});

test('knowledge is read through links that stay in its folder', () => {
  const read = (relPath: string) => readKbFileSafelyBounded(root, null, relPath).buf.toString();
  symlinkSync(join(root, '甲/2.md'), join(root, '内.md'));
  symlinkSync(join(root, '.git/x.md'), join(root, '藏.md'));
  symlinkSync(join(home, '外.md'), join(root, '外.md'));
  expect(read('内.md')).toBe('十个字节');
  expect(() => read('藏.md')).toThrow('知识库符号链接指向隐藏或受忽略路径: 藏.md');
  expect(() => read('外.md')).toThrow('知识库文件越界逃逸挂载边界: 外.md');
  expect(() => read('.git/x.md')).toThrow('非法或受隐藏策略限制的知识库路径');
});

test('a walk shows each folder before what is inside it, and nothing hidden', () => {
  symlinkSync(root, join(root, '圈'));
  const seen: string[] = [];
  walkContainedTree(root, root, '', ({ relPath }) => {
    seen.push(relPath);
    return relPath !== '甲/10.md';
  });
  expect(seen).toEqual(['甲', '乙', '甲/10.md']);
});
