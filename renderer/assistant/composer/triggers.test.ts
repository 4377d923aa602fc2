import { expect, test } from 'vitest';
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
  ['／se', { kind: 'slash', query: '/se' }],
  ['、se', { kind: 'slash', query: '/se' }],
  ['看看＠温', { kind: 'mention', query: '温' }],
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
