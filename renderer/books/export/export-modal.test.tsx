// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ExportPreview } from '#shared/records/export';
import { HeldBridge } from '../../../tests/held-bridge';
import type { OpenFileBuffer } from '../../state/open-document';
import { useOverlayStore } from '../../state/overlay-store';
import { useWorkspaceStore } from '../../state/workspace-store';
import { ExportBookModal } from './export-modal';

const book = { id: '甲', title: '甲', bookRoot: '/书库/甲', workspaceMode: 'vault' as const };
const chapter = (name: string) => {
  const relPath = `正文/${name}.md`;
  return { relPath, bookRelPath: relPath, volumeTitle: '正文', title: name, wordCount: 1, hasLeadingH1: false };
};
const previewOf = (...names: string[]): ExportPreview => ({
  volumeCount: 1,
  chapterCount: names.length,
  wordCount: names.length,
  chapters: names.map(chapter),
});

let bridge: HeldBridge;
let root: Root;
let popouts: string[];
const saveFile = vi.fn(async () => false);
const texts = (selector: string) => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent);

async function click(text: string): Promise<void> {
  const found = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === text);
  await act(async () => found!.click());
}

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  popouts = [];
  bridge = new HeldBridge({
    'export:listVolumes': () => [{ name: '正文', relPath: '正文', chapterCount: 2 }],
    'window:getDirtyPopoutPaths': () => popouts,
  });
  useWorkspaceStore.setState({
    snapshot: { workspaceRoot: '/书库', workspaceName: '书库', mode: 'vault', books: [book], tree: [] },
    activeBookId: '甲',
    openFiles: { '甲/正文/雪夜.md': { dirty: true } as OpenFileBuffer },
    saveFile,
  });
  useOverlayStore.setState({ errorMessage: null });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<ExportBookModal />));
});
afterEach(() => act(() => root.unmount()));

test('a chapter that cannot be saved ends the export', async () => {
  await act(() => bridge.answer('export:preview', previewOf('雪夜', '借灯')));
  await click('选择保存位置并导出');
  expect(texts('[role=alertdialog] li')).toEqual(['雪夜（甲/正文/雪夜.md）']);
  await click('保存全部并导出');
  expect(saveFile).toHaveBeenCalledWith('甲/正文/雪夜.md');
  expect(texts('[role=alert]')).toEqual(['保存章节「雪夜」失败，已中止导出。']);
  expect(bridge.count('export:run')).toBe(0);
});

test('text that only another window can save is left out when the writer says so', async () => {
  await act(() => bridge.answer('export:preview', previewOf('借灯')));
  popouts = ['甲/正文/借灯.md'];
  await click('选择保存位置并导出');
  expect(texts('[role=alertdialog] li')).toEqual(['借灯（甲/正文/借灯.md · 独立副窗口）']);
  await click('保存全部并导出');
  expect(bridge.count('export:run')).toBe(0);
  await click('仅导出已保存版本');
  expect(bridge.waiting('export:run')).toMatchObject([{ bookId: '甲', bookTitle: '甲', format: 'epub' }]);
});

test('text that was saved in its own window while the question stood is not asked about again', async () => {
  await act(() => bridge.answer('export:preview', previewOf('借灯')));
  popouts = ['甲/正文/借灯.md'];
  await click('选择保存位置并导出');
  popouts = [];
  await click('保存全部并导出');
  await act(() => bridge.answer('export:preview', previewOf('借灯')));
  expect(texts('[role=alert]')).toEqual([]);
  expect(bridge.count('export:run')).toBe(1);
});

test('a preview that comes late does not replace the newer one', async () => {
  await act(async () => document.querySelector<HTMLInputElement>('input[type=checkbox]')!.click());
  await act(() => bridge.answer('export:preview', previewOf('借灯'), 1));
  await act(() => bridge.answer('export:preview', previewOf('雪夜', '借灯', '渡口')));
  expect(texts('.field-label').join()).toContain('共 1 章');
});
