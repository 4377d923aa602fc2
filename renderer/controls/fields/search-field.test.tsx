// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { SearchField } from './search-field';

test('nothing is looked for before the input method has made words of the letters', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const search = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<SearchField value="" clearLabel="清空" onChange={search} />));
  const field = document.querySelector('input')!;
  const compose = (text: string) =>
    act(() => {
      // Sets the value in a way that React does not notice; otherwise it would ignore the event.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text);
      field.dispatchEvent(new InputEvent('input', { bubbles: true, isComposing: true }));
    });

  compose('gui');
  compose('归雁楼');
  expect(field.value).toBe('归雁楼');
  expect(search).not.toHaveBeenCalled();
  act(() => void field.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true })));
  expect(search.mock.calls).toEqual([['归雁楼']]);
});
