/*
 * Takes the first `node -e` command out of the README, runs it in a shell as a reader would, and
 * looks at the Markdown files that it leaves. Each test fills a fresh folder first: with texts in
 * several encodings, with misleading names and links, or with a real Word document. The last needs
 * Pandoc and is skipped without it.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from './temporary-folder';

/**
 * The match ends at the first double quote, so the command can have none within it.
 */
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
  // Word keeps such a file beside a document that is open. It ends in .docx but is no document,
  // and the command has to get past it.
  writeFileSync(join(folder, '~$二章.docx'), 'the name of who has it open');
  paste(folder);
  for (const name of Object.keys(texts)) {
    expect(readFileSync(join(folder, `${name}.md`), 'utf8'), name).toBe('# 第一章，雨');
  }
});

test('the names and links in a downloaded novel make the command neither run nor touch anything else', () => {
  const [folder, outside] = [temporaryFolder(), temporaryFolder()];
  // This played Pandoc comes first on the PATH. It notes its arguments in `asked` and returns a
  // document without blocks.
  const pandoc = `#!/bin/sh\ncat\necho "$@" >> '${outside}/asked'\necho '{"blocks":[]}'`;
  writeFileSync(join(outside, 'pandoc'), pandoc, { mode: 0o755 });
  writeFileSync(join(outside, 'secret'), '');
  writeFileSync(join(folder, '--lua-filter=a.docx'), '');
  writeFileSync(join(folder, '一.txt'), '');
  // Writing through this link would create `new` outside the folder, and reading through the next
  // one would make a 二.md of the secret.
  symlinkSync(join(outside, 'new'), join(folder, '一.md'));
  symlinkSync(join(outside, 'secret'), join(folder, '二.txt'));
  paste(folder, `${outside}:${process.env.PATH}`);
  // With its whole path in front, the file's name cannot be taken for the option `--lua-filter`.
  expect(readFileSync(join(outside, 'asked'), 'utf8')).toContain(
    ` json ${realpathSync(join(folder, '--lua-filter=a.docx'))}\n`,
  );
  expect([join(outside, 'new'), join(folder, '二.md')].filter(existsSync)).toEqual([]);
});

const hasPandoc = spawnSync('pandoc', ['--version']).status === 0;

test.skipIf(!hasPandoc)(
  'a chapter from Word keeps its title, its paragraphs and the blank lines between scenes',
  () => {
    const folder = temporaryFolder();
    const input = '<h2>第一章 雨</h2><p>　　“走吧。”——*她*</p><p>灯……</p><p></p><p>1. 船</p>';
    // Without `empty_paragraphs` on both sides, Pandoc would drop the empty `<p></p>`, which has
    // to become the blank line before `1. 船`.
    const options = ['-f', 'html+empty_paragraphs', '-t', 'docx+empty_paragraphs', '-o', '一.docx'];
    execFileSync('pandoc', options, { cwd: folder, input });
    paste(folder);
    expect(readFileSync(join(folder, '一.md'), 'utf8')).toBe('# 第一章 雨\n　　“走吧。”——*她*\n灯……\n\n1. 船\n');
  },
);
