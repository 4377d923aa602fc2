import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { FileFactsStore } from './file-facts';
import {
  collectBookMaterialCandidates,
  listMaterials,
  type MaterialCandidate,
  rankAndSelectMaterials,
  splitCandidateNames,
} from './materials';

const candidate = (path: string, changes: Partial<MaterialCandidate> = {}): MaterialCandidate => ({
  path,
  name: path,
  kind: 'setting',
  aliases: [],
  opening: '文',
  ...changes,
});

test('finds the notes of a book that can help, and what they are', async () => {
  const bookRoot = temporaryFolder();
  const files = {
    '人设/张三.md': '---\naliases: [阿三]\n---\n剑客',
    '人设/空.md': '---\ntitle: 空\n---\n%%还没写%%',
    '设定/大纲草稿.md': '草稿',
    '设定/正文/旧稿.md': '旧稿',
    '设定/京城.MD': `---\ntitle: 上京\nkind: character\n---\n${'城'.repeat(800)}`,
    '正文/第1章.md': '正文',
    '杂记/x.md': '杂记',
  };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(bookRoot, path)), { recursive: true });
    writeFileSync(join(bookRoot, path), text);
  }
  symlinkSync(join(bookRoot, '杂记'), join(bookRoot, '角色'));
  const candidates = await collectBookMaterialCandidates(new FileFactsStore(), { bookRoot });
  expect(candidates.map(({ path, name, kind, aliases }) => [path, name, kind, ...aliases].join(' '))).toEqual([
    '人设/张三.md 张三 character 阿三',
    '设定/大纲草稿.md 大纲草稿 outline',
    '设定/京城.MD 上京 character',
  ]);
  expect(listMaterials(candidates)[2]).toMatchObject({
    name: '京城.MD',
    title: '上京',
    excerpt: `${'城'.repeat(719)}…`,
    matchedBy: 'manual',
    selected: true,
  });
});

test('the best of each kind come first, then whatever prompt and scene speak of', () => {
  const candidates = [
    candidate('a', { name: '世界观' }),
    candidate('b', { name: '林海', aliases: ['阿海'], kind: 'character' }),
    candidate('c', { name: '沈砚', kind: 'character' }),
    candidate('d', { name: '青云宗（山门）' }),
    candidate('e', { kind: 'outline' }),
    candidate('f', { name: '寒江' }),
  ];
  const ranked = rankAndSelectMaterials(candidates, {
    prompt: '[[世界观]]里，沈砚拔剑',
    before: `寒江${'远'.repeat(1600)}[[人物/阿海.md#童年|他]]`,
    after: '山门',
  });
  expect(ranked.map(({ path, score, matchedBy }) => [path, score, matchedBy].join(' '))).toEqual([
    'e 0 fallback',
    'b 11 wikilink',
    'a 10 wikilink',
    'c 3 mention',
    'd 1 mention',
    'f 0 fallback',
  ]);
});

test('the outlines of a book stay in their order', () => {
  const paths = ['大纲/第一卷.md', '大纲/第二卷.md', '大纲/第十卷.md'];
  const ranked = rankAndSelectMaterials(
    paths.map((path) => candidate(path, { kind: 'outline' })),
    {},
  );
  expect(ranked.map(({ path }) => path)).toEqual(paths);
});

test('selects what fits, also after a note that does not', () => {
  const long = Array.from({ length: 5 }, (_, index) =>
    candidate(`${index}`, { name: '四个字符', opening: '长'.repeat(722) }),
  );
  const materials = rankAndSelectMaterials(
    [...long, candidate('9', { name: '四个字符', opening: '短'.repeat(200) })],
    {},
  );
  expect(materials.map(({ excerpt, selected }) => [excerpt.length, selected])).toEqual([
    ...Array(4).fill([721, true]),
    [721, false],
    [200, true],
  ]);
  const first = rankAndSelectMaterials(long, { maxTotalChars: 10, maxNoteChars: 100 });
  expect(first.map(({ selected }) => selected)).toEqual([true, false, false, false, false]);
  expect(rankAndSelectMaterials(long, { maxNotes: 2 }).filter(({ selected }) => selected)).toHaveLength(2);
});

test('a note is known by its names and their parts, but not by what every book has', () => {
  expect(splitCandidateNames('林海（剑仙）', ['阿海', '角色', ' '])).toEqual(['林海（剑仙）', '林海', '剑仙', '阿海']);
  expect(splitCandidateNames('世界观', [])).toEqual([]);
});

test('a page is told of the best of very many notes', () => {
  const notes = Array.from({ length: 100 }, (_, index) =>
    candidate(`${index}`, { opening: '长'.repeat(index < 99 ? 722 : 1) }),
  );
  const paths = rankAndSelectMaterials(notes, { maxTotalChars: 800 }).map(({ path }) => path);
  expect([paths.length, paths.at(-1)]).toEqual([41, '99']);
});
