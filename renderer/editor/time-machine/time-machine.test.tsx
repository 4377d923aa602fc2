// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { MAX_SNAPSHOTS_PER_CHAPTER, type TimeMachineSnapshotContent } from '#shared/records/time-machine';
import { HeldBridge } from '../../../tests/held-bridge';
import type { EditorPane } from '../feature-plugin';
import type { PaneBuffer } from '../pane-document';
import { groupByDay, TimeMachineDrawer } from './time-machine';
import { compareWithVersion } from './version-diff';

const version = (content: string): TimeMachineSnapshotContent => ({
  id: content,
  relPath: '正文/1.md',
  contentHash: `#${content}`,
  wordCount: content.length,
  trigger: 'save',
  createdAt: '2024-06-01T00:00:00Z',
  content,
});
const open = (content: string, identity: string = crypto.randomUUID()) => ({ identity, content }) as PaneBuffer;

let bridge: HeldBridge;
let root: Root;
let buffer: PaneBuffer;
const restored: string[] = [];
const paneOf = (relPath: string) =>
  ({
    book: { id: '.', bookRoot: '/书' },
    relPath,
    document: { buffer: () => buffer, subscribe: () => () => {} },
    notify: () => {},
  }) as unknown as EditorPane;
const show = (relPath: string) =>
  act(() =>
    root.render(
      <TimeMachineDrawer
        overlay={false}
        pane={paneOf(relPath)}
        onClose={() => {}}
        onRestored={(content) => restored.push(content)}
      />,
    ),
  );
const button = (name: string) =>
  [...globalThis.document.querySelectorAll('button')].find(({ textContent }) => textContent === name);
const restoreButton = () => button('恢复此版本');

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  bridge = new HeldBridge();
  restored.length = 0;
  buffer = open('现在');
  root = createRoot(globalThis.document.body.appendChild(globalThis.document.createElement('div')));
  show('正文/1.md');
  await act(() => bridge.answer('timeMachine:list', [version('从前')]));
  await act(() => bridge.answer('timeMachine:get', version('从前')));
});
afterEach(() => act(() => root.unmount()));

test('every version that is kept can be had back, also the oldest', () => {
  show('正文/2.md');
  expect(bridge.asked.at(-1)).toMatchObject({ sent: { relPath: '正文/2.md', limit: MAX_SNAPSHOTS_PER_CHAPTER } });
});

test('when versions cannot be read, the writer learns why, and is offered none of another chapter', async () => {
  expect(restoreButton()).toBeDefined();
  show('正文/2.md');
  await act(() => bridge.refuse('timeMachine:list', '数据库打不开'));
  expect(restoreButton()).toBeUndefined();
  expect(globalThis.document.querySelector('[role=status]')?.textContent).toContain('数据库打不开');
});

test('a copied version has no marks that the editor hides', async () => {
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  show('正文/2.md');
  const published = version('---\nstatus: 已发布\n---\n雪<span data-qv-color="red">落</span>');
  await act(() => bridge.answer('timeMachine:list', [published]));
  await act(() => bridge.answer('timeMachine:get', published));
  await act(async () => button('复制全文')!.click());
  expect(writeText).toHaveBeenCalledWith('雪落');
});

test('a passage that only has another colour now is shown in both colours, not with its tags', async () => {
  buffer = open('雪<span data-qv-color="red">落</span>');
  show('正文/2.md');
  const blue = version('雪<span data-qv-color="blue">落</span>');
  await act(() => bridge.answer('timeMachine:list', [blue]));
  await act(() => bridge.answer('timeMachine:get', blue));
  const lines = [...globalThis.document.querySelectorAll('.diff-line')];
  expect(lines.map(({ textContent }) => textContent)).toEqual(['-雪落', '+雪落']);
  expect(lines.map(({ innerHTML }) => /--mark-(\w+)\)/.exec(innerHTML)?.[1])).toEqual(['red', 'blue']);
});

describe('while a version is on its way back', () => {
  const answerRestore = () =>
    act(() =>
      bridge.answer('timeMachine:restore', {
        snapshot: version('从前'),
        backupSnapshot: null,
        restoredContent: '从前',
        relPath: '正文/1.md',
        contentHash: '#从前',
      }),
    );

  test('what is typed is kept as well', async () => {
    act(() => restoreButton()!.click());
    expect(bridge.waiting('timeMachine:restore')).toMatchObject([{ currentEditorContent: '现在' }]);
    buffer = open('现在又写', buffer.identity);
    await answerRestore();
    expect(restored).toEqual(['从前']);
    expect(bridge.waiting('timeMachine:record')).toMatchObject([{ content: '现在又写', trigger: 'before_restore' }]);
  });

  test('another book’s chapter under the same path stays as it is', async () => {
    act(() => restoreButton()!.click());
    buffer = open('另一本书');
    await answerRestore();
    expect(restored).toEqual([]);
  });
});

test('days begin at midnight', () => {
  const at = (day: number, hour: number, minute: number) => ({
    createdAt: new Date(2024, 5, day, hour, minute).toISOString(),
  });
  const versions = [at(10, 0, 0), at(9, 23, 59), at(9, 0, 0), at(8, 23, 59)];
  const days = groupByDay(versions, new Date(2024, 5, 10, 12));
  expect(days.map(({ label, versions }) => [label, versions.length])).toEqual([
    ['今天', 1],
    ['昨天', 2],
    ['更早', 1],
  ]);
});

test('a removed line is compared with the added one right behind it', () => {
  const { rows, ...counts } = compareWithVersion('甲一二三\n乙一二三', '丙一二三\n丁一二三');
  expect(counts).toEqual({ addedLines: 2, removedLines: 2 });
  const lines = rows.map(
    ({ type, segments = [] }) => `${type} ${segments.map((s) => (s.changed ? `[${s.text}]` : s.text)).join('')}`,
  );
  expect(lines).toEqual(['del [甲一二三]', 'del [乙]一二三', 'add [丙]一二三', 'add [丁一二三]']);
});
