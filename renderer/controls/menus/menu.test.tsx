// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { Menu } from './menu';

test('a menu at the pointer closes when the window changes its size, that of a button at a press elsewhere', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const [closeAtPointer, closeOfButton] = [vi.fn(), vi.fn()];
  const root = createRoot(document.createElement('div'));
  const menus = (
    <>
      <Menu onClose={closeAtPointer} />
      <Menu onClose={closeOfButton} opener={document.createElement('button')} />
    </>
  );
  act(() => root.render(menus));
  window.dispatchEvent(new Event('resize'));
  expect(closeAtPointer).toHaveBeenCalledOnce();
  expect(closeOfButton).not.toHaveBeenCalled();
  // Of a press on the edge of a panel no more is heard.
  act(() => void document.body.dispatchEvent(new Event('pointerdown', { bubbles: true })));
  expect(closeOfButton).toHaveBeenCalledOnce();
  act(() => root.unmount());
});
