import { expect, test } from 'vitest';
import { computeModeMenuGeometry } from './mode-menu-geometry';
import { mentionCandidates, mentionStart, slashCandidates, triggerAt } from './triggers';

test.each([
  ['/', { kind: 'slash', query: '/' }],
  [' \n/se', { kind: 'slash', query: '/se' }],
  ['/search ', null],
  ['看/se', null],
  ['@', { kind: 'mention', query: '' }],
  ['看看 @温', { kind: 'mention', query: '温' }],
  ['看看\n@人物/温', { kind: 'mention', query: '人物/温' }],
  ['看看@温', { kind: 'mention', query: '温' }],
  ['他说：“@温', { kind: 'mention', query: '温' }],
  ['信箱是a@b', null],
  ['@温 ', null],
  ['@温@', null],
])('%j before the caret opens %j', (text, trigger) => {
  expect(triggerAt(`${text}后面`, text.length)).toEqual(trigger);
});

test('a popup lists what contains the typed text', () => {
  expect(slashCandidates('/')).toHaveLength(7);
  expect(slashCandidates('/SE').map(({ cmd }) => cmd)).toEqual(['/search']);
  const files = Array.from({ length: 30 }, (_, n) => ({ relPath: `人物/${n}.md`, title: n % 2 ? '温伯' : 'Luo' }));
  expect(mentionCandidates(files, '')).toHaveLength(12);
  expect(mentionCandidates(files, 'lUO')[1]).toBe(files[2]);
  expect(mentionCandidates(files, '/29.')).toEqual([files[29]]);
  expect([mentionStart('看 @温伯', 5), mentionStart('看温伯', 3)]).toEqual([2, -1]);
});

const viewport = { width: 1400, height: 880 };
test.each([
  [
    'above, where there is room',
    { top: 700, bottom: 724, left: 1037 },
    viewport,
    { bottom: 186, left: 1037, width: 308, maxHeight: 360 },
  ],
  [
    'below a button at the top',
    { top: 60, bottom: 84, left: 1200 },
    viewport,
    { top: 90, left: 1084, width: 308, maxHeight: 360 },
  ],
  [
    'in a tiny window',
    { top: 100, bottom: 124, left: 90 },
    { width: 200, height: 200 },
    { bottom: 106, left: 8, width: 252, maxHeight: 140 },
  ],
])('the menu of modes lies %s', (_, button, window, geometry) => {
  expect(computeModeMenuGeometry(button, 5, window)).toEqual(geometry);
});
