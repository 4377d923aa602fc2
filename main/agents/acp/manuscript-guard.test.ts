/*
 * Fixes what the guard answers when an agent wants to touch the manuscript folder 正文. The tables
 * pass in plain tool calls and raw inputs, while the link and speed cases use a temporary folder
 * on the real disk. The rest covers malformed requests and the choice of a refusal.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { cpuTime } from '../../../tests/cpu-time';
import { temporaryFolder } from '../../../tests/temporary-folder';
import type { AcpToolCall } from '../driver';
import { checkAcpManuscriptGuard, hasMutatingOrShellRawInput, selectRejectOutcome } from './manuscript-guard';

const edit = (path: string): AcpToolCall => ({ kind: 'edit', locations: [{ path }] });

// Edited paths count by whole segments once `..` is resolved: 设定/../正/../正文 ends at 正文 and is
// blocked, 正文备份/x.md is not. Commands are judged more strictly, so there even 正文备份 blocks.
test.each<[blocked: boolean, toolCall: AcpToolCall]>([
  [false, { kind: 'read', title: 'Read 正文/第一章.md' }],
  [true, { kind: 'read', title: 'Read 正文/第一章.md', rawInput: { old_string: 'a', new_string: 'b' } }],
  [true, edit('正文/第一章.md')],
  [true, edit('/书/正文')],
  [true, edit('C:\\书\\正文\\第一章.md')],
  [false, edit('正文备份/x.md')],
  [true, { kind: 'execute', rawInput: { command: 'grep -r 线索 正文' } }],
  [true, { kind: 'execute', rawInput: { command: 'rm -r 正文备份' } }],
  [true, { kind: 'other', title: '整理正文' }],
  [false, { kind: 'think', title: '想想正文' }],
  [true, { name: 'show_file', title: 'cat "正文"' }],
  [true, { kind: 'move', rawInput: { to: ['./设定/../正文/x.md'] } }],
  [true, edit('设定/../正/../正文')],
])('blocks: %s for %j', (blocked, toolCall) => {
  expect(checkAcpManuscriptGuard({ toolCall }, '/书').blocked).toBe(blocked);
});

test('sees the manuscript through links, also for files that do not exist yet', () => {
  const book = temporaryFolder();
  mkdirSync(join(book, '正文'));
  symlinkSync(join(book, '正文'), join(book, 'link'));
  const isBlocked = (path: string, root: string | null = book) =>
    checkAcpManuscriptGuard({ toolCall: edit(path) }, root).blocked;
  // `..draft.md` only begins with two dots. It is a file name inside the link's target, not a step
  // out of it.
  const inside = ['link', join(book, 'link/new/chapter.md'), 'link/..draft.md'];
  expect(inside.map((path) => isBlocked(path))).toEqual([true, true, true]);
  expect([isBlocked('other/new.md'), isBlocked('link', null)]).toEqual([false, false]);
});

test('judges a long text with many links at once', () => {
  // Every line contains slashes, so parts of it could pass for paths.
  const content = '资料见 https://example.org/wiki/雨 。\n'.repeat(10_000);
  const toolCall = { kind: 'edit', rawInput: { path: '设定/资料.md', content } };
  const start = cpuTime();
  expect(checkAcpManuscriptGuard({ toolCall }, temporaryFolder()).blocked).toBe(false);
  // It takes a few milliseconds, and would take many seconds if every part of the text were looked for on the disk.
  expect(cpuTime() - start).toBeLessThan(2000);
});

test('fails for a request in another form than that of the protocol', () => {
  // The cast gets a number past the type check. Such a request must throw, not pass as unblocked;
  // one without a tool call does pass.
  const toolCall = { kind: 7 } as unknown as AcpToolCall;
  expect(() => checkAcpManuscriptGuard({ toolCall })).toThrow();
  expect(checkAcpManuscriptGuard({})).toEqual({ blocked: false });
});

test('refuses for good where that is offered', () => {
  const option = (kind: string) => ({ optionId: `id of ${kind}`, name: kind, kind });
  const [once, always, allow] = ['reject_once', 'reject_always', 'allow_once'].map(option);
  // `reject_always` comes last here, so the kind decides and not the position. Without any reject
  // option the outcome is `cancelled`, never the allowing one.
  expect(selectRejectOutcome([allow!, once!, always!])).toEqual({
    outcome: 'selected',
    optionId: 'id of reject_always',
  });
  expect(selectRejectOutcome([allow!, once!])).toEqual({ outcome: 'selected', optionId: 'id of reject_once' });
  expect(selectRejectOutcome([allow!])).toEqual({ outcome: 'cancelled' });
});

const nested = (levels: number): unknown => (levels > 0 ? { inner: nested(levels - 1) } : 'text');

// Input beyond the limits counts as a change: six levels or 30 items pass, seven or 31 do not. So
// does broken JSON.
test.each<[boolean, unknown]>([
  [false, undefined],
  [false, { path: 'a', limit: 3, force: true }],
  [true, { Content: '' }],
  [false, { content: null }],
  [false, '{"path":"a"}'],
  [true, '{"command":"ls"}'],
  [true, '{broken'],
  [false, nested(6)],
  [true, nested(7)],
  [false, Array(30).fill(1)],
  [true, Array(31).fill(1)],
  [true, Object.fromEntries(Array.from({ length: 101 }, (_, at) => [`key${at}`, 1]))],
])('changes something: %s for %j', (changes, rawInput) => expect(hasMutatingOrShellRawInput(rawInput)).toBe(changes));
