import { describe, expect, test } from 'vitest';
import { suggestNextDocName, suggestNextDocStem, validateDocFilename } from './doc-naming';

test.each([
  ['chapter', [], '新章节'],
  ['chapter', ['新章节.MD'], '新章节 2'],
  ['chapter', ['第01章 开端.md', '第12章 风起.md'], '第13章 新章节'],
  ['chapter', ['第9章.md'], '第10章 新章节'],
  ['chapter', ['第003章 x.md'], '第004章 新章节'],
  ['chapter', ['01 序.md', '02_启程.md'], '03 新章节'],
  ['chapter', ['第02章_雨夜.md', '99 番外.md'], '第03章 新章节'],
  ['chapter', ['第01章 开端.md', '第02章 新章节', '第02章 新章节.md '], '第03章 新章节'],
  ['chapter', ['第10章节选.md', '3月.md', '第5章 卷首'], '新章节'],
  ['character', ['01 林海.md', '新人物.md', '新人物 2.md'], '新人物 3'],
  ['canvas', ['白板.canvas'], '白板 2'],
  ['nonsense', [], '新章节'],
])('a new %s beside %j', (category, names, stem) => expect(suggestNextDocStem(category, names)).toBe(stem));

test('a suggested file name carries its extension', () =>
  expect(suggestNextDocName('canvas', ['白板.canvas'])).toBe('白板 2.canvas'));

describe('a typed name', () => {
  test.each([
    ['abc', '.md', 'abc.md'],
    [' 风起 ', '.md', '风起.md'],
    ['ABC.MD', '.md', 'ABC.MD'],
    ['v1.2', '.md', 'v1.2.md'],
    ['线索', '.canvas', '线索.canvas'],
    ['console', '.md', 'console.md'],
  ] as const)('%j becomes a file', (typed, extension, finalName) =>
    expect(validateDocFilename(typed, extension, ['第一章.md'])).toEqual({ valid: true, finalName }),
  );

  test.each([
    ['  ', '', '名称不能为空'],
    ['..', '', '名称不能为 . 或 ..'],
    [' .md', '', '名称不能以点号开头'],
    ['a/b', '', '名称包含非法字符（如 / \\ : * ? " < > |）'],
    ['a\tb', '', '名称包含非法字符（如 / \\ : * ? " < > |）'],
    ['abc.canvas', 'abc.canvas', '当前分类仅支持 .md 扩展名'],
    ['con.md', 'con.md', '名称包含系统保留词或末尾点号，请更换其他名称'],
    ['LPT1.草稿', 'LPT1.草稿.md', '名称包含系统保留词或末尾点号，请更换其他名称'],
    ['名字..md', '名字..md', '名称包含系统保留词或末尾点号，请更换其他名称'],
    ['第一章.md', '第一章.md', '当前目录下已存在「第一章」，请更换名称'],
  ])('%j is refused', (typed, finalName, error) =>
    expect(validateDocFilename(typed, '.md', ['第一章.MD'])).toEqual({ valid: false, finalName, error }),
  );
});
