// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { TimeAgo } from './time-ago';

test('in a window that was left open overnight, what was just now was yesterday', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers({ now: new Date(2024, 4, 1, 22) });
  const place = document.createElement('div');
  const root = createRoot(place);
  act(() => root.render(<TimeAgo of={new Date().toISOString()} />));
  expect(place.textContent).toBe('刚刚');
  vi.setSystemTime(new Date(2024, 4, 2, 8));
  act(() => vi.advanceTimersByTime(60_000));
  expect(place.textContent).toBe('昨天');
  act(() => root.unmount());
  vi.useRealTimers();
});
