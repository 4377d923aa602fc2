import { expect, test } from 'vitest';
import { chapterContext, repeatedClause, trimRepeatedContext } from './expansion-context';

const prose = (length: number) => '雨'.repeat(length);
const around = (before: string, after: string) => {
  const text = `${before}((写))${after}`;
  return chapterContext(text, { from: before.length, to: before.length + 5 });
};

test.each([
  [100, 9895, 100, 5100],
  [6000, 0, 5200, 0],
  [4000, 3000, 3400, 1800],
  [4000, 1000, 4000, 1000],
])('around a gap with %d characters before and %d after', (before, after, sentBefore, sentAfter) => {
  expect(around(prose(before), prose(after))).toEqual({
    before: prose(sentBefore),
    after: prose(sentAfter),
    earlierTextOmitted: sentBefore < before,
    laterTextOmitted: sentAfter < after,
  });
});

test('no character is cut in half', () => {
  const { before, after } = around('𠮷'.repeat(3000), '𠮷'.repeat(3000).concat('。'));
  expect(before + after).toMatch(/^𠮷+$/u);
});

test('a comment that is cut by the edge is not sent, nor does its end hide the prose', () => {
  const note = `%%${prose(100)}只有我知道凶手是谁%%`;
  const head = `${prose(500)}${note}`;
  expect(around(head + '风'.repeat(3395), prose(3000)).before).toBe('风'.repeat(3395));
  expect(around(prose(3400), `${'风'.repeat(1750)}${note}${prose(500)}`).after).toBe('风'.repeat(1750));
  const whole = `%%甲%%${'风'.repeat(3000)}`;
  expect(around(`${prose(900)}${whole}`, prose(3000)).before).toBe(`${prose(395)}${whole}`);
});

test.each([
  ['what came before', '他推开门。雨停了，灯还亮着。\n她站了起来。', '她站了起来。'],
  ['what follows', '她站了起来。\n远处的钟敲了十二下。', '她站了起来。'],
  ['the beginning of what follows', '她站了起来。远处的钟敲了十二响，没有停。', '她站了起来。'],
  ['nothing', '灯还亮着。', '灯还亮着。'],
])('when the model repeats %s', (_, generated, kept) => {
  const context = { before: '夜深了。他推开门。雨停了，灯还亮着。\n', after: '\n远处的钟敲了十二下。' };
  const later = { ...context, after: '远处的钟敲了十二响，又响了一声。' };
  expect(trimRepeatedContext(generated, generated.includes('十二响') ? later : context)).toBe(kept);
});

test.each([
  ['他合上药箱，', '，起身下楼。', '手停了一停。', '手停了一停'],
  ['他合上药箱，', '，起身下楼。', '他合上药箱，手停了一停，起身下楼。', '手停了一停'],
  ['他合上药箱', '，起身下楼。', '他合上药箱时手停了一停，', '时手停了一停'],
  ['二叔说：“', '”\n\n她没有回答。', '“别查了。”他低下头，“回去。”', '别查了。”他低下头，“回去。'],
  ['二叔说：“', '”\n\n她没有回答。', '二叔说：“别查了。”', '别查了。'],
  ['二叔说：“', '”\n\n她没有回答。', '你父亲讲过“别查”', '你父亲讲过“别查”'],
  ['他说', '\n\n她没有回答。', '他说的是实话。', '他说的是实话。'],
  ['\n# 第一章', '', '# 第一章\n\n灯亮了。', '灯亮了。'],
  ['\n# 第一章', '', '# 第一章 灯\n\n灯亮了。', '# 第一章 灯\n\n灯亮了。'],
])('between %j and %j, %j fits as %j', (before, after, generated, kept) => {
  const context = { before: `雨停了。${before}`, after };
  const fitting = trimRepeatedContext(generated, context);
  expect([fitting, trimRepeatedContext(fitting, context)]).toEqual([kept, kept]);
});

test('a model that never ends its sentence does not stop the program', () => {
  const endless = prose(130_000);
  expect(trimRepeatedContext(endless, around(prose(100), prose(100)))).toBe(endless);
});

test.each([
  ['远处的钟敲了十二下。', '远处的钟又敲了十二下，', true],
  ['远处的钟敲了十二下', '远处的狗叫了十二声', false],
  ['他笑了。', '他笑了。', false],
])('clauses %s and %s', (a, b, same) => {
  expect([repeatedClause(a, b), repeatedClause(b, a)]).toEqual([same, same]);
});
