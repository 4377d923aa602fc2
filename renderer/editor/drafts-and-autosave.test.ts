// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { HeldBridge } from '../../tests/held-bridge';
import { autosave, keepDrafts } from './drafts-and-autosave';
import type { PaneBuffer } from './pane-document';

let buffer: PaneBuffer;
let bridge: HeldBridge;
let end = () => {};
const listeners = new Set<() => void>();

const document = {
  buffer: () => buffer,
  subscribe(listener: () => void) {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
};

function change(fields: Partial<PaneBuffer>): void {
  buffer = { ...buffer, ...fields };
  for (const listener of listeners) listener();
}
const type = (content: string) => change({ content, dirty: true });
const drafts = () => bridge.asked.map(({ sent }) => (sent as { content: string }).content);

beforeEach(() => {
  vi.useFakeTimers();
  bridge = new HeldBridge();
  const clean = { content: '', dirty: false, loading: false, saving: false };
  buffer = { identity: 'document', relPath: '正文/1.md', name: '1.md', ...clean };
});
afterEach(() => {
  end();
  vi.useRealTimers();
});

test('a draft is written after a pause, and every four seconds while nobody pauses', () => {
  end = keepDrafts(document);
  type('一');
  vi.advanceTimersByTime(1199);
  expect(drafts()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(drafts()).toEqual(['一']);

  for (let second = 0.5; second <= 12; second += 0.5) {
    type(`一${second}`);
    vi.advanceTimersByTime(500);
  }
  expect(drafts()).toEqual(['一', '一4', '一8', '一12']);
});

test('a clock that is set back does not put off the next draft', () => {
  end = keepDrafts(document);
  type('一');
  vi.setSystemTime(Date.now() - 3_600_000);
  for (let second = 0.5; second <= 4; second += 0.5) {
    vi.advanceTimersByTime(500);
    type(`一${second}`);
  }
  expect(drafts()).toHaveLength(1);
});

test('a draft that found no room is written once there is some', async () => {
  bridge.back['drafts:save'] = () => {
    throw new Error('磁盘空间已满');
  };
  end = keepDrafts(document);
  type('一');
  await vi.advanceTimersByTimeAsync(2400);
  expect(drafts()).toEqual(['一', '一']);
});

test('a pane that goes writes its draft at once, unless the text was saved or dropped', () => {
  end = keepDrafts(document);
  type('一');
  end();
  expect(drafts()).toEqual(['一']);

  end = keepDrafts(document);
  change({ content: '', dirty: false });
  end();
  expect(drafts()).toEqual(['一']);
});

test('a text is saved after a pause, and one that could not be saved only when it changes', async () => {
  const save = vi.fn(async () => {
    change({ saving: true });
    change({ saving: false });
    return false;
  });
  end = autosave(document, save);
  type('一');
  await vi.advanceTimersByTimeAsync(1499);
  expect(save).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(save).toHaveBeenCalledTimes(1);
  type('一二');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(save).toHaveBeenCalledTimes(2);
});

test('a text in conflict with its file is saved once that is over', async () => {
  const save = vi.fn(async () => {
    change({ failure: { kind: 'conflict', message: '' } });
    return false;
  });
  end = autosave(document, save);
  type('一');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(save).toHaveBeenCalledTimes(1);
  change({ failure: undefined });
  await vi.advanceTimersByTimeAsync(1500);
  expect(save).toHaveBeenCalledTimes(2);
});

test('a text that the disk did not take is saved once that is possible', async () => {
  let isFull = true;
  const save = vi.fn(async () => {
    change(isFull ? { failure: { kind: 'disk', message: '' } } : { dirty: false, failure: undefined });
    return !isFull;
  });
  end = autosave(document, save);
  type('一');
  await vi.advanceTimersByTimeAsync(31_500);
  expect(save).toHaveBeenCalledTimes(2);
  isFull = false;
  await vi.advanceTimersByTimeAsync(120_000);
  expect(buffer.dirty).toBe(false);
  expect(save).toHaveBeenCalledTimes(3);
});

test.each([false, true])('who turns to another window finds the newest text there; in review: %s', (isReviewing) => {
  const save = vi.fn(async () => true);
  end = autosave(document, save, isReviewing);
  window.dispatchEvent(new Event('blur'));
  type('一');
  vi.advanceTimersByTime(isReviewing ? 10_000 : 1000);
  expect(save).not.toHaveBeenCalled();
  window.dispatchEvent(new Event('blur'));
  window.dispatchEvent(new Event('blur'));
  expect(save).toHaveBeenCalledTimes(1);
});

test.each([
  ['that was put back from a draft', { recoveredFromDraft: true }],
  ['whose file has gone, maybe to another name,', { isGone: true }],
])('a text %s is left to the writer', async (_, state) => {
  const save = vi.fn(async () => true);
  end = autosave(document, save);
  change({ content: '一', dirty: true, ...state });
  type('一二');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(save).not.toHaveBeenCalled();
});

test('a draft that was refused once is not put off by typing on', async () => {
  let refusals = 1;
  const kept: number[] = [];
  const start = performance.now();
  bridge.back['drafts:save'] = (draft) => {
    if (refusals-- > 0) throw new Error('副窗口仅允许访问绑定文件的草稿');
    kept.push(performance.now() - start);
    return { ...draft, workspaceRoot: '', updatedAt: '' };
  };
  end = keepDrafts(document);
  for (let i = 0; i < 20; i++) {
    type('字'.repeat(i + 1));
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(kept[0]).toBeLessThan(5500);
});
