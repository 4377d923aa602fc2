import { expect, test } from 'vitest';
import { compareNames } from './name-order';

test.each([
  [['第一卷', '第二卷', '第三卷', '第十卷', '第十一卷', '第二十卷', '第一百零二卷', '第一千卷']],
  [['第二章 重逢.md', '第八章 雨.md', '第九章.md', '第10章.md', '第十二章.md', '第一〇一章.md', '第两百章.md']],
  [['第2章.md', '第10章.md', '第一万零三章.md']],
  [['第１章.md', '第１０章.md']],
  [['卷一 盐仓', '卷二 灯下', '卷三', '卷十 退潮', '卷十二']],
  [['番外一 归乡.md', '番外二.md', '番外三.md', '番外十 灯.md', '番外篇一.md', '番外篇二.md']],
  [['上卷', '中卷 夏', '下卷', '重逢（上）.md', '重逢（中）.md', '重逢（下）.md']],
  [['第三章 上.md', '第三章 中.md', '第三章 下.md', '第四章上.md', '第四章中.md', '第四章下.md']],
  [['尾声.md', '尾声 下.md', '新章节.md', '新章节 2.md', '新章节 10.md']],
  [['一.md', '二、重逢.md', '三 灯/一.md', '三 灯/十.md', '十一.md', '三国.md']],
  [['第三章（一）.md', '第三章（二）.md', '第三章（十）.md', '外传一.md', '外传二.md', '重逢 一.md', '重逢 二.md']],
  [['一卷', '二卷', '十卷', '第一天.md', '第二天.md']],
  [['第一部/第九回', '第一部/第十回', '第二部/第一回']],
])('%j', (names) => {
  expect([...names].reverse().sort(compareNames)).toEqual(names);
});

test('a numeral within a word keeps its place in the plain collation', () => {
  const plain = new Intl.Collator('zh-CN', { numeric: true }).compare;
  const names = ['三国', '二手', '一生', '万历', '一部分'];
  expect([...names].sort(compareNames)).toEqual([...names].sort(plain));
});
