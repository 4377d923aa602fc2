// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { FlatSelect } from './flat-select';

test.each([
  ['the select has the focus again', false],
  ['but not when the next field has it by then', true],
])('after a choice by pointer %s', async (_, isQuick) => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => act(() => root.unmount()));
  const options = [{ value: 'a', label: '甲' }];
  await act(async () =>
    root.render(
      <>
        <FlatSelect ariaLabel="字" value="" options={options} onChange={() => {}} />
        <input />
      </>,
    ),
  );
  const [select, input] = [document.querySelector('button')!, document.querySelector('input')!];
  act(() => select.click());
  const option = document.querySelector<HTMLElement>('[role=option]')!;
  option.focus();
  act(() => option.click());
  if (isQuick) input.focus();
  await new Promise(requestAnimationFrame);
  expect(document.activeElement).toBe(isQuick ? input : select);
});
