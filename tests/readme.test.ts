import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from './temporary-folder';

const [command = ''] = readFileSync('README.md', 'utf8').match(/node -e "[^"]+"/) ?? [];

/**
 * As pasted into a terminal, which replaces "!look" by an earlier command that began with "look", and drops the whole
 * line when there is none.
 */
const paste = (cwd: string, path = process.env.PATH) => {
  const env = { ...process.env, PATH: path, HISTFILE: '' };
  execFileSync('bash', ['-o', 'history', '-o', 'histexpand'], { cwd, env, input: command });
};

test("the README's command makes chapters of texts in old encodings, also while Word has a document open", () => {
  const folder = temporaryFolder();
  const texts = {
    'UTF-8': Buffer.from('第一章，雨'),
    'UTF-16': Buffer.from('\uFEFF第一章，雨', 'utf16le'),
    GB18030: Buffer.from('b5dad2bbd5c2a3acd3ea', 'hex'),
    Big5: Buffer.from('b2c4a440b3b9a141ab42', 'hex'),
  };
  for (const [name, bytes] of Object.entries(texts)) writeFileSync(join(folder, `${name}.txt`), bytes);
  writeFileSync(join(folder, '~$二章.docx'), 'the name of who has it open');
  paste(folder);
  for (const name of Object.keys(texts)) {
    expect(readFileSync(join(folder, `${name}.md`), 'utf8'), name).toBe('# 第一章，雨');
  }
});

test('the names and links in a downloaded novel make the command neither run nor touch anything else', () => {
  const [folder, outside] = [temporaryFolder(), temporaryFolder()];
  writeFileSync(join(outside, 'pandoc'), '#!/bin/sh\nprintf %s "$4"', { mode: 0o755 });
  writeFileSync(join(outside, 'secret'), '');
  writeFileSync(join(folder, '--lua-filter=a.docx'), '');
  writeFileSync(join(folder, '一.txt'), '');
  symlinkSync(join(outside, 'new'), join(folder, '一.md'));
  symlinkSync(join(outside, 'secret'), join(folder, '二.txt'));
  paste(folder, `${outside}:${process.env.PATH}`);
  expect(readFileSync(join(folder, '--lua-filter=a.md'), 'utf8')).toBe(
    realpathSync(join(folder, '--lua-filter=a.docx')),
  );
  expect([join(outside, 'new'), join(folder, '二.md')].filter(existsSync)).toEqual([]);
});
