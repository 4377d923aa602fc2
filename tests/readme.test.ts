import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from './temporary-folder';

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
  const [command = ''] = readFileSync('README.md', 'utf8').match(/node -e "[^"]+"/) ?? [];
  execFileSync('sh', ['-c', command], { cwd: folder, stdio: 'pipe' });
  for (const name of Object.keys(texts)) {
    expect(readFileSync(join(folder, `${name}.md`), 'utf8'), name).toBe('# 第一章，雨');
  }
});
