import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { packArchive } from '../main/book/export/archive';
import { exportBook } from '../main/book/export/export-book';
import { readBookOrderSafe } from '../main/files';
import { temporaryFolder } from '../tests/temporary-folder';

const makeChapters = (folder: string, path = process.env.PATH) =>
  execFileSync(process.execPath, ['scripts/chapters.mjs', folder], { env: { PATH: path }, stdio: 'pipe' });

function chaptersIn(folder: string): Record<string, string> {
  const paths = readdirSync(join(folder, '正文'), { recursive: true, encoding: 'utf8' });
  const files = paths.filter((path) => path.endsWith('.md'));
  return Object.fromEntries(files.map((path) => [path, readFileSync(join(folder, '正文', path), 'utf8')]));
}

test('texts in old encodings become chapters, also while Word has a document open', () => {
  const folder = temporaryFolder();
  const texts = {
    'UTF-8': Buffer.from('第一章，雨'),
    'UTF-16': Buffer.from('\uFEFF第一章，雨', 'utf16le'),
    'UTF-16BE': Buffer.from('\uFEFF第一章，雨', 'utf16le').swap16(),
    GB18030: Buffer.from('b5dad2bbd5c2a3acd3ea', 'hex'),
    Big5: Buffer.from('b2c4a440b3b9a141ab42', 'hex'),
  };
  for (const [name, bytes] of Object.entries(texts)) writeFileSync(join(folder, `${name}.txt`), bytes);
  writeFileSync(join(folder, '~$二章.docx'), 'the name of who has it open');
  makeChapters(folder);
  for (const name of Object.keys(texts)) {
    expect(readFileSync(join(folder, `${name}.md`), 'utf8'), name).toBe('# 第一章，雨');
  }
});

test('documents that can not be read are named, unless a newer copy lies beside them', () => {
  const folder = temporaryFolder();
  for (const name of ['一.doc', '一.txt']) writeFileSync(join(folder, name), '');
  makeChapters(folder);
  writeFileSync(join(folder, '二.doc'), '');
  expect(() => makeChapters(folder)).toThrow('二.doc');
});

test('the names and links in a downloaded novel are neither run nor followed', () => {
  const [folder, outside] = [temporaryFolder(), temporaryFolder()];
  const pandoc = `#!/bin/sh\ncat\necho "$@" >> '${outside}/asked'\necho '{"blocks":[]}'`;
  writeFileSync(join(outside, 'pandoc'), pandoc, { mode: 0o755 });
  writeFileSync(join(outside, 'secret'), '');
  writeFileSync(join(folder, '--lua-filter=a.docx'), '');
  writeFileSync(join(folder, '一.txt'), '');
  symlinkSync(join(outside, 'new'), join(folder, '一.md'));
  symlinkSync(join(outside, 'secret'), join(folder, '二.txt'));
  makeChapters(folder, `${outside}:${process.env.PATH}`);
  expect(readFileSync(join(outside, 'asked'), 'utf8')).toContain(
    ` json ${realpathSync(join(folder, '--lua-filter=a.docx'))}\n`,
  );
  expect([join(outside, 'new'), join(folder, '二.md')].filter(existsSync)).toEqual([]);
});

test('a book in one file becomes volumes and chapters, whose names are their titles', () => {
  const folder = temporaryFolder();
  const book =
    '　　他走了。\r\n冷\r\n第一卷 雨夜\r\n　　第一章\r\n第三章他写得很差。\r\n\f\r\n第2章 是你？\r\n灯\r\n第二卷\r\n题记\r\n第三章归人\r\n雪\r\n第二卷 第四章\r\n月\r\n第五章\r\n　　---\r\n星';
  writeFileSync(join(folder, '正文.txt.txt'), book);
  makeChapters(folder);
  makeChapters(folder);
  expect(chaptersIn(folder)).toEqual({
    '他走了。.md': '他走了。\r\n冷\r\n',
    '第一卷 雨夜/第一章.md': '第三章他写得很差。\r\n\n',
    '第一卷 雨夜/第2章 是你？.md': '灯\r\n',
    '第二卷/第二卷.md': '题记\r\n',
    '第二卷/第三章归人.md': '雪\r\n',
    '第二卷/第二卷 第四章.md': '月\r\n',
    '第二卷/第五章.md': '# 第五章\r\n　　---\r\n星',
  });
  expect(readBookOrderSafe(folder).orderByDir).toEqual({
    正文: ['他走了。.md', '第一卷 雨夜', '第二卷'],
    '正文/第一卷 雨夜': ['第一章.md', '第2章 是你？.md'],
    '正文/第二卷': ['第二卷.md', '第三章归人.md', '第二卷 第四章.md', '第五章.md'],
  });
});

test('chapters are found by every kind of number, and those of the same name keep their own text', () => {
  const folder = temporaryFolder();
  const book =
    '第一百章\n第一百〇一章\t灯\n第一百章\n雨\n第三章\t12\n第四章 ……19\n第一卷 完\n第二卷（完）\n# 微博\n冷\n第一百〇一章\t灯\n灯\n## 第二节 印章\n第 １０２ 章\n第三章里说过，\n第三章写完了！\n###\n#雪\n第103章他来了！\n昨日\n第103章他来了！\n冰\n第二部\n第一百章\n月\n第104章 第一卷完\n\t1\n星\n第105章\t1988\n夜';
  writeFileSync(join(folder, '正文.txt'), book);
  makeChapters(folder);
  const chapters = {
    '第一百章.md': '雨\n第三章\t12\n第四章 ……19\n第一卷 完\n第二卷（完）\n',
    '微博.md': '冷\n',
    '第一百〇一章 灯.md': '灯\n## 第二节 印章\n',
    '第 １０２ 章.md': '第三章里说过，\n第三章写完了！\n###\n#雪\n',
    '第103章他来了！.md': '昨日\n# 第103章他来了！\n冰\n第二部\n',
    '第一百章 2.md': '# 第一百章\n月\n',
    '第104章 第一卷完.md': '\t1\n星\n',
    '第105章 1988.md': '夜',
  };
  expect(chaptersIn(folder)).toEqual(chapters);
  expect(readBookOrderSafe(folder).orderByDir.正文).toEqual(Object.keys(chapters));
});

const hasPandoc = spawnSync('pandoc', ['--version']).status === 0;

const word = (style: string, content: string) => `<w:p><w:pPr>${style}</w:pPr>${content}</w:p>`;
const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
const heading = (level: number, content = '') => word(`<w:pStyle w:val="${level}"/>`, content);

/** The documents of pandoc lack what Word itself writes. */
function writeWord(path: string, body: string): void {
  const part = (name: string, content: string) =>
    [
      `word/${name}.xml`,
      `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${content}</w:${name}>`,
    ] as const;
  const style = (level: number) =>
    `<w:style w:type="paragraph" w:styleId="${level}"><w:name w:val="heading ${level}"/></w:style>`;
  const archive = packArchive([
    [
      '_rels/.rels',
      '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="a" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>',
    ],
    part('document', `<w:body>${body}</w:body>`),
    part('styles', [1, 2, 3].map(style).join('')),
    part('footnotes', `<w:footnote w:id="1">${word('', run('古地名'))}</w:footnote>`),
    part(
      'numbering',
      '<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="chineseCounting"/><w:lvlText w:val="第%1章"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>',
    ),
  ]);
  writeFileSync(path, archive);
}

test.skipIf(!hasPandoc)('a broken character or document leaves the rest readable', () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, '一.docx'), 'no document');
  writeFileSync(join(folder, '二.txt'), Buffer.from(`第二章\n${'雨停了。'.repeat(9)}冷`).subarray(0, -1));
  expect(() => makeChapters(folder)).toThrow('一.docx');
  expect(readFileSync(join(folder, '二.md'), 'utf8')).toMatch(/^# 第二章\n(雨停了。){9}\uFFFD$/);
});

test.skipIf(!hasPandoc)(
  'a chapter from Word keeps its title, its paragraphs and the blank lines between scenes',
  () => {
    const folder = temporaryFolder();
    const input = '<h2>第一章 雨</h2><p>　　“走吧。”——*她*</p><p>灯……</p><p></p><p>1. 船</p>';
    const options = ['-f', 'html+empty_paragraphs', '-t', 'docx+empty_paragraphs', '-o', '一.docx'];
    execFileSync('pandoc', options, { cwd: folder, input });
    const asOnWindows = `#!/bin/sh\nPATH='${process.env.PATH}' exec pandoc --eol=crlf "$@"`;
    writeFileSync(join(folder, 'pandoc'), asOnWindows, { mode: 0o755 });
    makeChapters(folder, `${folder}:${process.env.PATH}`);
    expect(readFileSync(join(folder, '一.md'), 'utf8')).toBe('# 第一章 雨\n　　“走吧。”——*她*\n灯……\n\n1. 船\n');
  },
);

test.skipIf(!hasPandoc)(
  'whoever lets Word number the chapters is told how to get them; a short list is no chapter',
  () => {
    const numbered = word('<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>', '');
    const prose = word('', run('雨'));
    const isTold = (body: string) => {
      const folder = temporaryFolder();
      writeWord(join(folder, '正文.docx'), body);
      return String(makeChapters(folder)).includes('另存为纯文本');
    };
    const chapters = [numbered, heading(1)].map((number) => (number + prose).repeat(3));
    expect([...chapters, prose + numbered + numbered].map(isTold)).toEqual([true, true, false]);
  },
);

test.skipIf(!hasPandoc)('a Word book has the chapters that its reader sees', () => {
  const contents = `<w:hyperlink w:anchor="_Toc1">${run('第一章 雨')}<w:r><w:tab/></w:r>${run('1')}</w:hyperlink>`;
  const target = '<w:bookmarkStart w:id="1" w:name="_Toc1"/><w:bookmarkEnd w:id="1"/>';
  const prose = word('', run('冷'));
  const withNote = word('', `${run('渡口')}<w:r><w:footnoteReference w:id="1"/></w:r>`) + prose;
  const pageBreak = heading(2, '<w:r><w:br w:type="page"/></w:r>');
  const cases: [body: string[], chapters: Record<string, string>][] = [
    [
      [heading(1, run('目录')), word('', contents), heading(1, target + run('雨')), prose],
      { '目录.md': '第一章 雨 1\n', '雨.md': '冷\n' },
    ],
    [
      [heading(1, run('渡口')), heading(2, run('第一卷')), heading(3, run('第一章')), prose],
      { '第一卷/第一章.md': '冷\n' },
    ],
    [
      [heading(1, run('第一卷')), heading(2, run('第一章')), withNote, pageBreak, word('', run('第二章')), prose],
      { '第一卷/第一章.md': '渡口[1]\n冷\n[1] 古地名\n', '第一卷/第二章.md': '冷\n' },
    ],
  ];
  for (const [body, chapters] of cases) {
    const folder = temporaryFolder();
    writeWord(join(folder, '正文.docx'), body.join(''));
    makeChapters(folder);
    expect(chaptersIn(folder)).toEqual(chapters);
  }
});

test.skipIf(!hasPandoc)('an exported Word document comes back chapter by chapter', () => {
  const [book, folder] = [temporaryFolder(), temporaryFolder()];
  const chapters = {
    '第一卷/第1章 雨.md': '“走吧。”她说——没有人回答……\n＊＊＊\n1. 船 & 灯\n',
    '第一卷/第2章 灯.md': '「灯。」\n',
    '雪/尾声.md': '雪\n',
  };
  for (const [path, text] of Object.entries(chapters)) {
    mkdirSync(dirname(join(book, '正文', path)), { recursive: true });
    writeFileSync(join(book, '正文', path), text);
  }
  exportBook({ bookRoot: book, bookTitle: '渡口', format: 'docx', outputPath: join(folder, '正文.docx'), prompts: {} });
  makeChapters(folder);
  expect(chaptersIn(folder)).toEqual({ '渡口.md': '渡口\n', ...chapters });
});
