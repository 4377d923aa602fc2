// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BookshelfCatalog, BookshelfEntry } from '#shared/records/bookshelf';
import type { AppSettings } from '#shared/records/settings';
import { HeldBridge } from '../../../tests/held-bridge';
import type { OpenFileBuffer } from '../../state/open-document';
import { flashStatus, useOverlayStore } from '../../state/overlay-store';
import { useSettingsStore } from '../../state/settings-store';
import { useWorkspaceStore } from '../../state/workspace-store';
import { BookshelfHomeView } from './home-view';
import { importDroppedFolders, pickAndImportBook } from './shelf-actions';

const entry = (title: string, fields: Partial<BookshelfEntry> = {}) =>
  ({
    title,
    bookRoot: `/书库/${title}`,
    source: 'primary-vault',
    wordCount: 0,
    chapterCount: 1,
    ...fields,
  }) as BookshelfEntry;
const shelf = (...books: BookshelfEntry[]): BookshelfCatalog => ({
  primaryVaultPath: '/书库',
  primaryVaultName: '书库',
  books,
});

let bridge: HeldBridge;
let root: Root;
const status = () => useOverlayStore.getState().statusMessage;
const titles = () => [...document.querySelectorAll('.book-title')].map((title) => title.textContent);

async function click(text: string) {
  const buttons = [...document.querySelectorAll<HTMLElement>('button')];
  const found = buttons.find((button) => button.getAttribute('aria-label') === text || button.textContent === text);
  await act(() => found!.click());
}

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  HTMLElement.prototype.showPopover = () => {};
  bridge = new HeldBridge();
  useWorkspaceStore.setState({ bookshelfCatalog: shelf(entry('旧作')) });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<BookshelfHomeView />));
});
afterEach(() => act(() => root.unmount()));

test('of several dropped folders one may fail', async () => {
  void importDroppedFolders(['/甲', '/乙', '/丙']);
  const said = [];
  await act(() => bridge.answer('bookshelf:importLocalBook', { canceled: false, catalog: shelf(entry('甲')) }));
  await act(() => bridge.refuse('bookshelf:importLocalBook', '不是文件夹'));
  said.push(status(), titles());
  const catalog = shelf(entry('甲'), entry('丙'));
  await act(() => bridge.answer('bookshelf:importLocalBook', { canceled: false, catalog }));
  said.push(status(), titles());
  expect(said).toEqual(['导入失败：不是文件夹', ['旧作'], '已导入 2 个本地作品文件夹到书架', ['甲', '丙']]);
});

test('a folder that brings no book onto the shelf is not called imported', async () => {
  act(() => flashStatus(''));
  void pickAndImportBook();
  const catalog = shelf(entry('旧作'));
  await act(() => bridge.answer('bookshelf:importLocalBook', { canceled: false, nothingShown: true, catalog }));
  expect([status(), useOverlayStore.getState().errorMessage]).toEqual(['', expect.stringContaining('「正文」')]);
  void pickAndImportBook();
  await act(() => bridge.answer('bookshelf:importLocalBook', { canceled: false, noChapters: true, catalog }));
  expect(useOverlayStore.getState().errorMessage).toContain('.md');
});

test("a cover that is the writer's own file is not called restored", async () => {
  const book = entry('旧作', { coverVersion: '1', coverDataUrl: 'data:image/png;base64,' });
  act(() => useWorkspaceStore.setState({ bookshelfCatalog: shelf(book) }));
  await click('《旧作》更多操作');
  await click('恢复默认封面');
  await act(() => bridge.answer('bookshelf:clearCover', shelf(book)));
  expect(status()).toBe('《旧作》的封面是作品文件夹里自带的图片，可改选内置海报');
});

test('a book that leaves the shelf with unsaved text in it is not closed before the writer was asked', async () => {
  const book = entry('旧作', { source: 'standalone' });
  act(() => {
    useSettingsStore.setState({ settings: { autoSaveEnabled: false } as AppSettings });
    useWorkspaceStore.setState({
      bookshelfCatalog: shelf(book),
      snapshot: { workspaceRoot: book.bookRoot, workspaceName: '旧作', mode: 'single-book', books: [], tree: [] },
      openFiles: { '正文/1.md': { relPath: '正文/1.md', name: '1.md', dirty: true } as OpenFileBuffer },
    });
  });
  await click('《旧作》更多操作');
  await click('从书架移除（不删文件）');
  await act(() => bridge.answer('bookshelf:removeFromShelf', shelf()));
  expect(useOverlayStore.getState().unsavedModal?.files).toMatchObject([{ relPath: '正文/1.md' }]);
  expect(bridge.count('workspace:close')).toBe(0);
});

test('a book whose words are not counted yet is deleted by its title only', async () => {
  act(() => useWorkspaceStore.setState({ bookshelfCatalog: shelf(entry('旧作', { counting: true })) }));
  await click('《旧作》更多操作');
  await click('删除作品（移入回收站）');
  const confirm = document.querySelector<HTMLButtonElement>('.button.is-danger')!;
  expect(confirm.disabled).toBe(true);
  act(() => useWorkspaceStore.setState({ bookshelfCatalog: shelf(entry('旧作')) }));
  expect(confirm.disabled).toBe(false);
});

test('the focus that goes with a book goes to the next one', async () => {
  act(() => useWorkspaceStore.setState({ bookshelfCatalog: shelf(entry('甲'), entry('乙'), entry('丙')) }));
  document.querySelector<HTMLElement>('[aria-label="《乙》更多操作"]')!.focus();
  act(() => useWorkspaceStore.setState({ bookshelfCatalog: shelf(entry('甲'), entry('丙')) }));
  await vi.waitFor(() => expect(document.activeElement).toHaveProperty('title', '打开《丙》'));
});

test.each([
  [{ missingVaultPath: '/移动硬盘/书库' }, '/移动硬盘/书库'],
  [{ missingBookPaths: ['/移动硬盘/长夜'] }, '《长夜》'],
  [{ maskedVault: { path: '/书库', bookMark: 'AGENTS.md' } }, '「AGENTS.md」'],
])('a shelf without %o does not call itself empty', async (missing, named) => {
  await act(() => useWorkspaceStore.setState({ bookshelfCatalog: { ...shelf(), ...missing } }));
  expect(document.querySelector('.home')!.textContent).toContain(named);
  expect(document.querySelector('.shelf-empty')).toBeNull();
});
