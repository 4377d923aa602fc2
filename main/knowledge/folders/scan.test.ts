/*
 * Runs the folder scan on a real temporary folder and compares the relative paths it finds. The
 * cases build on the same files, so their order matters.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { scanKbFolderFilesAsync } from './scan';

test('a folder is listed up to its limits, and tells where it was not wholly seen', async () => {
  const root = temporaryFolder();
  const folder = (path: string) => mkdirSync(join(root, path), { recursive: true });
  const files = ['甲/一.md', '甲/二.TXT', '甲/图.png', '甲/~$三.docx', '乙.md', '.藏/三.md', 'node_modules/四.md'];
  for (const path of ['甲', '.藏', 'node_modules']) folder(path);
  for (const path of files) writeFileSync(join(root, path), '雨');
  // A link back to the root would make an endless walk if it were followed.
  symlinkSync(root, join(root, '甲/环'));
  const scan = async (maxFiles?: number) => {
    const { files, ...rest } = await scanKbFolderFilesAsync(root, { maxFiles });
    return { ...rest, found: files.map(({ relPath }) => relPath) };
  };
  // Collated for Chinese, so 二 comes before 一, and the folder 甲 before the file 乙.md.
  const found = ['甲/二.TXT', '甲/一.md', '乙.md'];
  expect(await scan()).toEqual({ found, incompleteDirs: [], skipped: 0, truncatedByLimit: false });
  expect(await scan(2)).toMatchObject({ found: found.slice(0, 2), truncatedByLimit: true });

  // The name bytes are not valid UTF-8. Only the .md file counts as skipped, since a .png is
  // passed over by its extension.
  const gbkNames = ['.md', '.png'].map((end) => Buffer.from(`${root}/\xbe\xc9${end}`, 'latin1'));
  for (const name of gbkNames) writeFileSync(name, '雨');
  expect(await scan()).toMatchObject({ found, incompleteDirs: [], skipped: 1 });
  for (const name of gbkNames) rmSync(name);

  // The innermost of these folders is at depth 33, one past the limit, so it alone is reported as
  // incomplete.
  const deep = Array.from({ length: 33 }, (_, depth) => depth + 1).join('/');
  folder(deep);
  writeFileSync(join(root, deep, '深.md'), '雨');
  writeFileSync(join(root, deep, '..', '浅.md'), '雨');
  expect(await scan()).toMatchObject({ found: expect.arrayContaining(found), incompleteDirs: [deep] });
});
