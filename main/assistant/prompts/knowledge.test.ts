/*
 * Checks the knowledge blocks and the list of citations against small stubs, without a real
 * knowledge base. Builders make records with just the fields the code reads, and their default
 * names hold brackets and line breaks, so that the expected texts also show how foreign text is
 * altered. The budget tests use input far above the limits and check both the length and what
 * survives.
 */
import { expect, test } from 'vitest';
import type { KbCitation } from '#shared/records/assistant';
import type { KbMountStatus, KbSearchHit, KbTree } from '#shared/records/knowledge';
import { recordKbCitation } from './citations';
import { buildKbDirectoryMapPrompt, retrieveKbPriorityContext, truncateAtLineBoundary } from './knowledge-blocks';

/**
 * The angle brackets in the name come out as ‹ and ›, so a name cannot close the tag around it.
 */
const mount = (id: string, effectiveEnabled = true) =>
  ({ id, name: `库<${id}>`, noteCount: 3, longWorkCount: 1, effectiveEnabled }) as KbMountStatus;
const doc = (mountId: string, folderPath: string, title: string, docKind = 'note') =>
  ({ mountId, folderPath, title, docKind }) as KbTree['docs'][number];
/**
 * The default title becomes "一 [二]" in a hint: the line break turns into a space and the heading
 * brackets into plain ones.
 */
const hit = (docId: string, over: Partial<KbSearchHit> = {}) =>
  ({
    docId,
    mountId: 'm',
    mountName: '库',
    relPath: '技法.md',
    title: '一\n【二】',
    docKind: 'note',
    paragraphStart: 1,
    paragraphEnd: 2,
    snippet: '摘'.repeat(10),
    ...over,
  }) as KbSearchHit;
/**
 * Returns the same hits whatever is asked. With `available` false the hits are still there, which
 * shows that the flag alone is enough to discard them.
 */
const search = (hits: KbSearchHit[], available = true) => ({
  search: async () => ({ available, query: '', hits, totalCount: 0, activeMountCount: 1, message: '' }),
});

test('the directory map names what the enabled mounts contain', async () => {
  const tree: KbTree = {
    mounts: [mount('m'), mount('off', false)],
    folders: [
      { mountId: 'm', mountName: '', folderPath: '', docCount: 2 },
      ...Array.from({ length: 20 }, (_, index) => ({
        mountId: 'm',
        mountName: '',
        folderPath: `f${index}`,
        docCount: 1,
      })),
    ],
    docs: [doc('m', '', '甲'), doc('m', '', '乙', 'long_work')],
    totalDocs: 2,
  };
  const map = (await buildKbDirectoryMapPrompt({ listTree: async () => tree }, 'book')).split('\n');
  expect(map.slice(0, 3)).toEqual([
    '<kb_directory_map data_only="true" mounts="1" notes="3" long_works="1">',
    '- 库「库‹m›」(mountId=m): 技巧/卡片 3 份，长篇原著 1 份',
    '  · 根目录 (2份)：甲[卡]、乙[长]',
  ]);
  // Two tags, one line for the mount and 12 folders, out of the 21 that the tree has.
  expect(map).toHaveLength(2 + 1 + 12);
  expect(await buildKbDirectoryMapPrompt({ listTree: async () => ({ ...tree, docs: [] }) }, 'book')).toBe('');
  // Five long titles in each folder make the lines of "m" alone exceed the whole budget. "n" and
  // "o" must still be named, which they are only because each mount has a share.
  const docs = tree.folders.flatMap(({ folderPath }) => Array(5).fill(doc('m', folderPath, '长'.repeat(36))));
  const full = { ...tree, docs, mounts: [mount('m'), mount('n'), mount('o')] };
  const names = await buildKbDirectoryMapPrompt({ listTree: async () => full }, 'book');
  expect(names.match(/mountId=\w/g)).toEqual(['mountId=m', 'mountId=n', 'mountId=o']);
  expect(names.length).toBeLessThanOrEqual(1500);
  expect(truncateAtLineBoundary(['abcdef', 'g'], 4)).toBe('abc…');
  expect(truncateAtLineBoundary(['ab', 'cd', 'ef'], 6)).toBe('ab\ncd');
});

test('hints are the best hits, one line each and within the budget', async () => {
  const two = await retrieveKbPriorityContext(search([hit('a', { chapterTitle: '章' }), hit('a')]), 'q', 'book');
  expect(two.contextBlock).toContain('- [技巧/卡片] 《一 [二]》 (docId=a | 来源=库/技法.md · 章 | #1-2)\n  摘要：摘摘');
  // The two hits differ in the chapter title alone, so both are shown but they count as one
  // passage.
  expect([two.contextBlock.split('docId=a').length - 1, two.citations.length]).toEqual([2, 1]);
  // An id is not shortened, so this one makes the first entry too long. It is cut, and the second
  // hit is neither shown nor cited.
  const long = hit('long', { docId: 'x'.repeat(6000) });
  const cut = await retrieveKbPriorityContext(search([long, hit('a')]), 'q', 'book');
  expect(cut.contextBlock.length).toBeLessThanOrEqual(4500);
  expect([cut.citations.length, cut.contextBlock.includes('…')]).toEqual([1, true]);
  for (const nothing of [search([]), search([hit('a')], false)]) {
    expect(await retrieveKbPriorityContext(nothing, 'q', 'book')).toEqual({ contextBlock: '', citations: [] });
  }
});

test('sources that the model read itself come before those it was given', () => {
  const citations: KbCitation[] = [];
  const cite = (docId: string, source: KbCitation['source'], paragraphStart = 1) =>
    recordKbCitation(citations, { docId, source, paragraphStart, paragraphEnd: 9 } as KbCitation);
  const held = () => citations.map(({ docId, source }) => `${docId}${source === 'tool_read' ? '!' : ''}`);

  for (let index = 0; index < 10; index++) cite(`a${index}`, 'auto_retrieved');
  // Of the ten given sources, only eight are held.
  expect(held()).toHaveLength(8);
  cite('a0', 'auto_retrieved', 5);
  // The read begins at another paragraph, yet it takes over the place of the given `a1`. The given
  // one that follows does not turn it back.
  cite('a1', 'tool_read', 5);
  cite('a1', 'auto_retrieved', 5);
  expect(held().slice(0, 3)).toEqual(['a0', 'a1!', 'a2']);
  for (let index = 0; index < 12; index++) cite(`r${index}`, 'tool_read');
  // Reads push out the given sources, up to ten in all: `a1` and then `r0` to `r8`. The last three
  // reads find no room.
  expect(held()).toHaveLength(10);
  expect(held().every((name) => name.endsWith('!'))).toBe(true);
  expect(held().at(-1)).toBe('r8!');
});
