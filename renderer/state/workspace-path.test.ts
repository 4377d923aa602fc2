import { expect, test } from 'vitest';
import { sameWorkspacePath } from './workspace-path';

test.each([
  ['D:\\书\\甲\\', 'd:/书/甲', 'win32', true],
  ['D:\\书\\甲\\', 'd:/书/甲', 'linux', false],
  ['/书/甲//', '/书/甲', 'linux', true],
  ['', '', 'linux', false],
  [null, undefined, 'linux', false],
])('%j and %j on %s', (a, b, platform, same) => expect(sameWorkspacePath(a, b, platform)).toBe(same));
