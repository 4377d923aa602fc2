/*
 * Exercises the conversation store on real files in a temporary folder. Calling `open` again
 * builds a second store over the same folder, which stands for a restart: what it finds must have
 * come from disk. The helpers read the index and the thread files directly, and count the copies
 * made of files that were not understood. Several tests create a second thread first, because the
 * active one is served from memory and would not be read again.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { AssistantMessage, FileChange } from '#shared/records/assistant';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { AssistantSessionStore } from './store';

// With `spy` the real functions still run, but a single call can be made to fail.
vi.mock('node:fs', { spy: true });

let folder: string;
const open = () => new AssistantSessionStore(folder);
const fileOf = (id: string) => join(folder, 'threads', `${id}.json`);
const readJson = (path: string) => JSON.parse(readFileSync(path, 'utf8'));
const index = () => readJson(join(folder, 'threads.json'));
/**
 * Looks in one folder only: copies of the index lie in the session folder, those of a conversation
 * in `threads`.
 */
const copies = (path = folder) => readdirSync(path).filter((name) => name.includes('.bad-'));

const message = (over: Partial<AssistantMessage> = {}): AssistantMessage => ({
  id: 'm',
  kind: 'chat',
  role: 'user',
  text: '你好',
  createdAt: '2026-01-02T00:00:00.000Z',
  ...over,
});

beforeEach(() => {
  folder = join(temporaryFolder(), 'session');
});

test('a conversation is there again after a restart', () => {
  const store = open();
  const first = store.getActiveThread();
  expect(first).toMatchObject({ title: '新对话', modeId: 'free', acpSessionId: null, compactedSummary: '' });
  expect(index()).toMatchObject({ version: 1, activeThreadId: first.id, threads: [{ id: first.id, messageCount: 0 }] });

  // The record is shared, so the message is already in the store, but the file and the count in
  // the index follow only with `saveThread`.
  first.messages.push(message());
  store.saveThread();
  const second = store.createThread({ title: ' 第二个 ' });
  expect(store.getThreads().map(({ title, messageCount }) => [title, messageCount])).toEqual([
    ['第二个', 0],
    ['新对话', 1],
  ]);
  const again = open();
  expect(again.getActiveThread()).toEqual(second);
  expect(again.selectThread(first.id).messages).toHaveLength(1);
  // Selecting has to store the index too, or this third store would start with the second thread.
  expect(open().getActiveThread().id).toBe(first.id);
});

test('there is always an active thread', () => {
  const store = open();
  const a = store.getActiveThread().id;
  const b = store.createThread().id;
  // Writes a second file for `b`, the active thread. Deleting `b` must remove both, which the
  // folder listing below proves.
  store.keepBeforeCompaction();
  expect(store.deleteThread(b).id).toBe(a);
  expect(readdirSync(join(folder, 'threads'))).toEqual([`${a}.json`]);
  const fresh = store.deleteThread(a);
  expect(fresh.id).not.toBe(a);
  expect(
    open()
      .getThreads()
      .map(({ id }) => id),
  ).toEqual([fresh.id]);
});

test('titles are one line of at most 40 characters', () => {
  const store = open();
  const { id } = store.getActiveThread();
  // The line break becomes one space and the outer space goes, so 一 and a space take 2 of the 40
  // characters and leave 38.
  expect(store.renameThread(id, ` 一\r\n${'长'.repeat(50)}`).title).toBe(`一 ${'长'.repeat(38)}`);
  // The title is checked before the thread is looked up, so a blank one is reported even for an
  // unknown id.
  expect(() => store.renameThread('nobody', ' \n')).toThrow(expect.objectContaining({ code: 'INVALID_TITLE' }));
  expect(() => store.renameThread('nobody', 'x')).toThrow(expect.objectContaining({ code: 'THREAD_NOT_FOUND' }));
});

test('a thread file is never looked for outside the threads folder', () => {
  const store = open();
  // The form of an id is checked before the list, hence this code and not `THREAD_NOT_FOUND`. An
  // id of 81 characters is already too long.
  for (const id of ['../x', 'a/b', 'a\\b', '', 'a'.repeat(81)]) {
    expect(() => store.deleteThread(id)).toThrow(expect.objectContaining({ code: 'INVALID_THREAD_ID' }));
  }
  const { id } = store.getActiveThread();
  const outside = join(folder, 'outside.json');
  rmSync(fileOf(id));
  writeFileSync(outside, 'kept');
  symlinkSync(outside, fileOf(id));
  expect(() => store.saveThread()).toThrow('线程文件不允许为符号链接');
  rmSync(join(folder, 'threads'), { recursive: true });
  symlinkSync(folder, join(folder, 'threads'));
  expect(() => store.saveThread()).toThrow('线程目录不允许为符号链接或非目录');
  expect(readFileSync(outside, 'utf8')).toBe('kept');
});

test('a conversation that cannot be read for a moment is not taken for an empty one', () => {
  const store = open();
  const { id, messages } = store.getActiveThread();
  messages.push(message());
  store.saveThread();
  // Makes another thread active, so that selecting the first one must read its file.
  store.createThread();
  const tooManyFilesOpen = () => {
    throw Object.assign(new Error('EMFILE: too many open files'), { code: 'EMFILE' });
  };
  vi.mocked(readFileSync).mockImplementationOnce(tooManyFilesOpen);
  expect(() => store.selectThread(id)).toThrow('EMFILE');
  vi.mocked(readFileSync).mockImplementationOnce(tooManyFilesOpen);
  // Here the index is the file that fails. Taking it for a missing one would start a new list and
  // overwrite the old.
  expect(open).toThrow('EMFILE');
  expect(open().selectThread(id).messages).toHaveLength(1);
});

test('files that cannot be understood are copied before they are replaced', () => {
  const { id } = open().getActiveThread();
  writeFileSync(fileOf(id), '{"messages":[');
  expect(open().getActiveThread()).toMatchObject({ id, messages: [] });
  expect(copies(join(folder, 'threads'))).toHaveLength(1);

  // A newer version whose list is still usable: the unlisted active id `x` gives way to the listed
  // thread, and merely opening writes nothing to the index.
  writeFileSync(join(folder, 'threads.json'), JSON.stringify({ version: 2, activeThreadId: 'x', threads: [{ id }] }));
  const newer = open();
  expect(newer.getActiveThread().id).toBe(id);
  expect(copies()).toHaveLength(0);
  newer.saveThread();
  // The first save copies the foreign index and forgets that it was foreign, so the second makes
  // no further copy.
  newer.saveThread();
  expect(copies()).toHaveLength(1);

  // No usable thread is left in this list, so the constructor starts a new one and replaces the
  // index at once, which makes the second copy.
  writeFileSync(join(folder, 'threads.json'), JSON.stringify({ version: 1, threads: [{ id: '../x' }] }));
  expect(open().getActiveThread().id).not.toBe(id);
  expect(copies()).toHaveLength(2);
  expect(existsSync(fileOf(id))).toBe(true);
});

test('a listed thread whose file is gone is empty, and an incomplete file is made whole', () => {
  const store = open();
  const { id } = store.getActiveThread();
  store.createThread();
  mkdirSync(join(folder, 'threads'), { recursive: true });
  // The id asked for wins over the one in the file, and the unusable title and mode get their
  // defaults.
  writeFileSync(fileOf(id), JSON.stringify({ id: 'other', title: null, modeId: '  ', messages: [] }));
  expect(store.selectThread(id)).toMatchObject({ id, title: '新对话', modeId: 'free', messages: [] });
  rmSync(fileOf(id));
  expect(open().getActiveThread()).toMatchObject({ id, messages: [] });
  expect(existsSync(fileOf(id))).toBe(true);
});

test('an undone change is marked in every thread that shows it', () => {
  const store = open();
  const change = (changeId: string) => ({ changeId, undone: false }) as FileChange;
  const first = store.getActiveThread();
  first.messages.push(message({ role: 'assistant', fileChanges: [change('a'), change('b')] }));
  store.saveThread();
  store.createThread();
  // `gone` is not listed and is skipped. `first` is no longer active, so the mark is made on a
  // record read from disk, and the check must read the file again.
  store.markFileChangesUndone([first.id, 'gone'], new Set(['b']));
  expect(store.readThreadFile(first.id).messages[0]!.fileChanges!.map(({ undone }) => undone)).toEqual([false, true]);
});
