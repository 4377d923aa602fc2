import { expect, test } from 'vitest';
import { parsePopoutRoute } from './route';

test.each([
  ['', { kind: 'main' }],
  ['#', { kind: 'main' }],
  ['#popout', { kind: 'main' }],
  ['#popout?file=%20', { kind: 'main' }],
  ['#popout?file=a%2Fb.md', { kind: 'file', relPath: 'a/b.md' }],
  ['#popout-board', { kind: 'board' }],
  ['#popout-board?bookId=%20&tab=&pageId=p2', { kind: 'board', pageId: 'p2' }],
  ['#popout-board?tab=t1&pageId=p2&bookRoot=%2Fb', { kind: 'board', bookRoot: '/b', pageId: 't1' }],
  ['#popout-board?file=a.md', { kind: 'board' }],
])('%s', (hash, route) => expect(parsePopoutRoute(hash)).toEqual(route));
