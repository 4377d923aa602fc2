import { describe, expect, test } from 'vitest';
import { dice } from '../../tests/dice';
import { computeLineChanges, computeLineDiff, splitNormalizedLines, withoutColorTags } from './line-diff';

const numbered = (count: number, name: string) => Array.from({ length: count }, (_, i) => `${name}${i}`);
const shown = (...args: Parameters<typeof computeLineDiff>) =>
  computeLineDiff(...args).diffLines.map(({ type, text }) => `${{ context: ' ', add: '+', del: '-' }[type]}${text}`);

test.each([
  ['', []],
  ['\n', []],
  ['一', ['一']],
  ['一\r\n', ['一']],
  ['一\n\n', ['一', '']],
  ['\n\n', ['', '']],
  ['一\r二\r\n三', ['一', '二', '三']],
])('lines of %j', (text, lines) => expect(splitNormalizedLines(text)).toEqual(lines));

describe('the difference of two texts', () => {
  test('is empty when only line breaks differ', () => {
    expect(computeLineDiff('一\r\n二\r\n', '一\n二')).toEqual({ addedLines: 0, removedLines: 0, diffLines: [] });
  });

  test('shows a changed line with two lines around it, the old one first', () => {
    expect(computeLineDiff('1\n2\n3\n4\n5\n6\n7', '1\n2\n3\n四\n5\n6\n7')).toMatchObject({
      addedLines: 1,
      removedLines: 1,
    });
    expect(shown('1\n2\n3\n4\n5\n6\n7', '1\n2\n3\n四\n5\n6\n7')).toEqual([' 2', ' 3', '-4', '+四', ' 5', ' 6']);
    expect(shown('1\n2\n3', '1\n二\n3', { contextLines: 0 })).toEqual(['-2', '+二']);
  });

  test('keeps the lines that both middles share, and repeats none between close changes', () => {
    expect(shown('a\nb\nc\nd', 'x\nb\nc\ny')).toEqual(['-a', '+x', ' b', ' c', '-d', '+y']);
    expect(shown('', '1\n2\n3')).toEqual(['+1', '+2', '+3']);
  });

  test.each([1, 40, 60])('is exact when %d new lines and a changed one are far apart', (count) => {
    const before = numbered(1200, '行');
    const after = [...numbered(count, '新'), ...before.with(1100, '改')];
    expect(computeLineDiff(before.join('\n'), after.join('\n'))).toMatchObject({
      addedLines: count + 1,
      removedLines: 1,
    });
  });

  test('counts everything but lists no more than asked', () => {
    const before = numbered(400, '旧').join('\n');
    const after = numbered(400, '新').join('\n');
    const diff = computeLineDiff(before, after);
    expect([diff.addedLines, diff.removedLines, diff.diffLines.length]).toEqual([400, 400, 160]);
    expect(shown(before, after, { maxLines: 0 })).toEqual(['-旧0']);
  });

  test('gives up looking for shared lines when the changed part is too large', () => {
    const before = ['a', ...numbered(1998, '旧'), 'b', 'same'].join('\n');
    const after = ['same', ...numbered(1498, '新'), 'c'].join('\n');
    const diff = computeLineDiff(before, after);
    expect([diff.removedLines, diff.addedLines]).toEqual([2001, 1500]);
  });

  test('is the same far inside a long text', () => {
    const around = numbered(50, '行').join('\n\n');
    for (const [before, after] of [
      ['甲\n\n乙', '甲\n乙'],
      ['\n', ''],
      ['甲\r\n乙', '甲\n丙'],
      ['甲', '甲\n甲\n'],
    ] as const) {
      const long = (text: string) => `${around}\n${text}\n${around}`;
      const changes = (...texts: [string, string]) => shown(...texts).filter((line) => !line.startsWith(' '));
      const context = { contextLines: 500, maxLines: 1000 };
      expect(changes(long(before), long(after))).toEqual(
        shown(long(before), long(after), context).filter((line) => !line.startsWith(' ')),
      );
    }
  });
});

test('colour tags stay only where nothing but the colour was changed', () => {
  const red = (text: string) => `<span data-qv-color="red">${text}</span>`;
  const { diffLines } = computeLineDiff(
    `${red('甲')}\n${red('乙')}一\n丙`,
    `${red('甲')}\n${red('乙')}二\n${red('丙')}`,
  );
  expect(withoutColorTags(diffLines).map(({ text }) => text)).toEqual(['甲', '乙一', '丙', '乙二', red('丙')]);
});

test('the changes of lines make the one text into the other, in order and without touching what stays', () => {
  const roll = dice(1);
  const text = () => Array.from({ length: roll(9) }, () => ['', '\n', '一', '二', '三'][roll(5)]).join('');
  for (let round = 0; round < 5000; round++) {
    const [before, after] = [text(), text()];
    let made = '';
    let done = 0;
    for (const { from, to, insert } of computeLineChanges(before, after)) {
      expect(from >= done && to >= from && to <= before.length).toBe(true);
      made += before.slice(done, from) + insert;
      done = to;
    }
    expect([before, made + before.slice(done)]).toEqual([before, after]);
  }
  expect(computeLineChanges('甲来\n乙\n甲走', '丙来\n乙\n丁\n丙走')).toEqual([
    { from: 0, to: 1, insert: '丙' },
    { from: 5, to: 6, insert: '丁\n丙' },
  ]);
  // Also in a chapter of many short lines, where a comparison of all with all would take long.
  const many = numbered(3000, '行');
  const changes = computeLineChanges(many.join('\n'), ['新', ...many.slice(0, -2), '改'].join('\n'));
  expect(changes.map(({ insert }) => insert)).toEqual(['新\n', '改']);
});
