// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { WorkspaceTreeNode } from '#shared/records/workspace';
import { FileTreeActionsContext, FileTreeRow } from './file-tree-row';

test('a new name is taken once, also when its field is left because of that', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const node = { id: '1.md', relPath: '1.md', name: '1.md', kind: 'file', extension: '.md' } as WorkspaceTreeNode;
  const row = { node, level: 0, parent: null, siblings: [node], index: 0 };
  const endEditing = vi.fn(() => field.blur());
  const actions = { quickCreate() {}, createFolder() {}, openMenu() {}, endEditing };
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() =>
    root.render(
      <FileTreeActionsContext value={actions}>
        <FileTreeRow row={row} mode="single-book" isOpen={false} isEditing isDragged={false} top={0} height={28} />
      </FileTreeActionsContext>,
    ),
  );
  const field = document.querySelector('input')!;
  field.value = '雪夜';
  act(() => void field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  expect(endEditing.mock.calls).toEqual([[node, '雪夜']]);
});
