import { expect, test } from 'vitest';
import type { WorkspaceSnapshot, WorkspaceTreeFile } from '#shared/records/workspace';
import { getBookMarkdownNodes, groupCompareFiles } from './compare-documents';

test('the notes of the book are offered by what they are about', () => {
  const file = (relPath: string): WorkspaceTreeFile => {
    const name = relPath.slice(relPath.lastIndexOf('/') + 1);
    return { id: relPath, relPath, name, kind: 'file', extension: name.endsWith('.md') ? '.md' : '.canvas' };
  };
  const inBook = [
    '正文/第一卷/第1章.md',
    '大纲/总纲.md',
    '人设/主角.md',
    '世界观/地理.md',
    '灵感.md',
    'AGENTS.md',
    '图.canvas',
  ];
  const book = { id: 'B', title: 'B', bookRoot: '/v/B', workspaceMode: 'vault' as const };
  const folder = (id: string, children: WorkspaceTreeFile[]) =>
    ({ id, relPath: id, name: id, kind: 'folder', children }) as const;
  const snapshot: WorkspaceSnapshot = {
    workspaceRoot: '/v',
    workspaceName: 'v',
    mode: 'vault',
    books: [book],
    tree: [
      folder('A', [file('A/正文/1.md')]),
      folder(
        'B',
        inBook.map((path) => file(`B/${path}`)),
      ),
    ],
  };
  const groups = groupCompareFiles(getBookMarkdownNodes(snapshot, book), book, 'vault');
  expect(
    groups.map(({ label, options }) => [label, ...options.map((option) => [option.label, option.description])]),
  ).toEqual([
    ['正文章节', ['第1章', '正文/第一卷/第1章']],
    ['分卷大纲', ['总纲', '大纲/总纲']],
    ['人物档案', ['主角', '人设/主角']],
    ['世界设定', ['地理', '世界观/地理']],
    ['其他笔记', ['灵感', undefined]],
  ]);
});
