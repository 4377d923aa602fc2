import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { listZipEntries } from './zip';

const pack = (files: Record<string, Buffer>) => {
  const archive = new ZipFile();
  for (const [name, bytes] of Object.entries(files)) archive.addBuffer(bytes, name);
  archive.end();
  return buffer(archive.outputStream);
};
const limits = { label: '技能包', maxEntries: 1, maxEntryBytes: 5 * 1024 * 1024, maxTotalBytes: 50 * 1024 * 1024 };

test('names come as they are stored, and no more than were asked for', async () => {
  // The writer refuses such names too.
  const packed = await pack({ 'aa/b.md': Buffer.from('雨') });
  const hostile = Buffer.from(packed.toString('latin1').replaceAll('aa/b.md', '..\\b.md'), 'latin1');
  const entries = await listZipEntries(hostile, limits);
  expect(entries).toMatchObject([{ name: '..\\b.md', isFolder: false }]);
  expect((await entries![0]!.read()).toString()).toBe('雨');
  expect(await listZipEntries(packed, { ...limits, maxEntries: 0 })).toBeNull();
});

test.each([
  ['a Mac', 'aaaaaa.md', Buffer.from('细则.md')],
  ['a Chinese Windows', 'aaaa.md', Buffer.from([0xcf, 0xb8, 0xd4, 0xf2, 0x2e, 0x6d, 0x64])],
])('Chinese names are read also from an archive that %s has made', async (_, placeholder, name) => {
  const packed = await pack({ [placeholder]: Buffer.from('雨') });
  for (let at = packed.indexOf(placeholder); at >= 0; at = packed.indexOf(placeholder, at)) name.copy(packed, at);
  // Neither says how names are written.
  packed.writeUInt16LE(0, packed.indexOf('PK\x01\x02') + 8);
  expect(await listZipEntries(packed, limits)).toMatchObject([{ name: '细则.md' }]);
});

test('a file that unpacks to more than allowed is not unpacked, whatever size it claims', async () => {
  const bomb = await pack({ 'a.md': Buffer.alloc(6 * 1024 * 1024) });
  const read = async (limit = {}) => (await listZipEntries(bomb, { ...limits, ...limit }))![0]!.read();
  await expect(read()).rejects.toThrow('技能包 单条目解压大小超过 5MB 上限: a.md');
  await expect(read({ maxEntryBytes: 1e9, maxTotalBytes: 9 })).rejects.toThrow('技能包 累计解压大小超过安全上限');
  bomb.writeUInt32LE(10, bomb.indexOf('PK\x01\x02') + 24);
  await expect(read()).rejects.toThrow();
});
