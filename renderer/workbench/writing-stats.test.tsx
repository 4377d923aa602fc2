// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { BookWritingStats } from '#shared/records/book';
import type { WorkspaceBook } from '#shared/records/workspace';
import { FakeBackEnd } from '../../tests/workspace-back-end';
import { setDockApi } from '../state/dock-tabs';
import { useEditorPrefsStore } from '../state/editor-prefs';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { useWritingStats } from './writing-stats';

const Stats = ({ book }: { book: WorkspaceBook }) => useWritingStats(book)?.date;

afterEach(() => vi.useRealTimers());

test('in a window that was left open overnight, the new day begins before its first words are saved, and only once', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2024, 4, 1, 22) });
  const backEnd = new FakeBackEnd({ '/书': { '一.md': '初稿' } });
  // The back end may see the clock differently.
  backEnd.back['book:getWritingStats'] = () => ({ date: '2024-05-01' }) as BookWritingStats;
  const { openWorkspace, openFile, updateFileContent } = useWorkspaceStore.getState();
  setDockApi({ panels: [] } as never);
  await openWorkspace('/书');
  await openFile('一.md');
  const book = activeBook(useWorkspaceStore.getState())!;
  await useEditorPrefsStore.getState().refreshWritingStats(book.id, book.bookRoot);
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Stats book={book} />));

  const write = (text: string) => act(async () => updateFileContent('一.md', text));
  for (const text of ['初稿，', '初稿']) await write(text);
  expect(backEnd.count('book:getWritingStats')).toBe(1);
  vi.setSystemTime(new Date(2024, 4, 2, 8));
  await write('初稿，改');
  expect(backEnd.count('book:getWritingStats')).toBe(2);
  act(() => root.unmount());
});
