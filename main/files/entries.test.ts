import { type Dirent, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { walkMarkdownFiles } from './book-files';

/** A disk that lists everything as links, as Windows does in a folder of OneDrive. */
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const asLink = ({ name }: Dirent) => ({
    name,
    isSymbolicLink: () => true,
    isDirectory: () => false,
    isFile: () => false,
  });
  return { ...fs, readdirSync: (path: string) => fs.readdirSync(path, { withFileTypes: true }).map(asLink) };
});

test('what OneDrive keeps is found, and real links are still left out', () => {
  const book = temporaryFolder();
  mkdirSync(join(book, '正文/第一卷'), { recursive: true });
  writeFileSync(join(book, '正文/第一卷/1.md'), '雨');
  symlinkSync(join(book, '正文/第一卷'), join(book, '正文/第二卷'), 'junction');
  const found: string[] = [];
  walkMarkdownFiles(book, join(book, '正文'), '正文', new Set(), (_, path) => found.push(path));
  expect(found).toEqual(['正文/第一卷/1.md']);
});
