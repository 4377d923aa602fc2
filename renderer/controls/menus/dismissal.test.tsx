// @vitest-environment happy-dom
import { act, useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useModalDialog } from '../dialogs/modal-dialog';
import { useDismissal } from './dismissal';

const closeList = vi.fn();

function List() {
  const list = useRef<HTMLDivElement>(null);
  useDismissal(list, closeList);
  return <div ref={list} tabIndex={-1} />;
}

function Dialog({ hasList = false }) {
  return <dialog {...useModalDialog(() => {})}>{hasList && <List />}</dialog>;
}

test('Escape closes the list in the dialog that was opened last, wherever the page has it', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const show = (isUpperOpen: boolean) =>
    act(async () =>
      root.render(
        <>
          {isUpperOpen && <Dialog key="upper" hasList />}
          <Dialog key="lower" />
        </>,
      ),
    );
  await show(false);
  await show(true);
  const press = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true });
  document.querySelector('[tabindex]')!.dispatchEvent(press);
  expect(closeList).toHaveBeenCalledOnce();
  expect(press.defaultPrevented).toBe(true);
  await act(async () => root.unmount());
});
