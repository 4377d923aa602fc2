import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { listZipEntries, readZipEntryWithBudget } from './zip';

const pack = (files: Record<string, Buffer>) => {
  const archive = new ZipFile();
  for (const [name, bytes] of Object.entries(files)) archive.addBuffer(bytes, name);
  archive.end();
  return buffer(archive.outputStream);
};
const limits = { maxEntryBytes: 5 * 1024 * 1024, remainingTotalBytes: 50 * 1024 * 1024, label: '技能包' };

test('names come as they are stored, and no more than were asked for', async () => {
  // The writer refuses such names too.
  const packed = await pack({ 'aa/b.md': Buffer.from('雨') });
  const hostile = Buffer.from(packed.toString('latin1').replaceAll('aa/b.md', '..\\b.md'), 'latin1');
  const entries = await listZipEntries(hostile, 1);
  expect(entries?.map(({ name, isFolder }) => [name, isFolder])).toEqual([['..\\b.md', false]]);
  expect((await readZipEntryWithBudget(entries![0]!, limits)).toString()).toBe('雨');
  expect(await listZipEntries(packed, 0)).toBeNull();
});

test('a file that unpacks to more than allowed is not unpacked, whatever size it claims', async () => {
  const bomb = await pack({ 'a.md': Buffer.alloc(6 * 1024 * 1024) });
  const [claimed] = (await listZipEntries(bomb, 9)) ?? [];
  await expect(readZipEntryWithBudget(claimed!, limits)).rejects.toThrow('技能包 单条目解压大小超过 5MB 上限: a.md');
  const [lying] = (await listZipEntries(bomb, 9)) ?? [];
  lying!.entry.uncompressedSize = 10;
  await expect(readZipEntryWithBudget(lying!, limits)).rejects.toThrow();
  await expect(
    readZipEntryWithBudget(claimed!, { ...limits, maxEntryBytes: 1e9, remainingTotalBytes: 9 }),
  ).rejects.toThrow('技能包 累计解压大小超过安全上限');
});
