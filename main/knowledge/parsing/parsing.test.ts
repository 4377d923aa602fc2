import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { cpuTime } from '../../../tests/cpu-time';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { openArchive } from './archive';
import { parseCanvasToTextAndParagraphs } from './canvas';
import { decodeBufferSmart } from './decode';
import { decodeXmlEntities, inferHeadingLevelFromStyleName, parseDocxBuffer } from './docx';
import { chaptersIn, htmlToParagraphs, importEpubBuffer } from './epub';
import { type KbFileMeta, parseKbFile } from './knowledge-file';
import { decodeHtmlEntities } from './markup';
import { importMarkdownBuffer, parseReferenceFile } from './reference-file';
import { splitPlainTextToVolumes, workOf } from './volumes';

async function zip(files: Record<string, string | Buffer>): Promise<Buffer> {
  const archive = new ZipFile();
  for (const [name, content] of Object.entries(files)) archive.addBuffer(Buffer.from(content), name);
  archive.end();
  const pieces: Buffer[] = [];
  for await (const piece of archive.outputStream) pieces.push(piece as Buffer);
  return Buffer.concat(pieces);
}

const GBK_RAIN = Buffer.from([0xc1, 0xd6, 0xd6, 0xdb, 0xcd, 0xc6, 0xbf, 0xaa, 0xc3, 0xc5]);
const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, 'utf16le');

test.each<[string, Buffer, string]>([
  ['UTF-8', Buffer.from('林舟推开门'), '林舟推开门'],
  ['UTF-8 with its mark', Buffer.from('\uFEFF林舟推开门'), '林舟推开门'],
  ['UTF-16', utf16('林舟推开门'), '林舟推开门'],
  ['UTF-16 the other way round', utf16('林舟推开门').swap16(), '林舟推开门'],
  ['GBK', GBK_RAIN, '林舟推开门'],
  ['UTF-8 that tells of broken characters', Buffer.from('雨\uFFFD\uFFFD'), '雨\uFFFD\uFFFD'],
  ['UTF-8 with its last character cut off', Buffer.from('雨'.repeat(30)).subarray(0, -1), `${'雨'.repeat(29)}\uFFFD`],
  [
    'Big5',
    Buffer.from(
      'aa4cc340b1c0b66eaaf9a141adb7b8ccb1a5b5dbab42aabaaef0a8fda143a54cb77bb0a5a8bab07ea743aaaba8c6b1a1a143'.repeat(20),
      'hex',
    ),
    '林',
  ],
])('%s is read', async (_, bytes, text) => {
  expect((await decodeBufferSmart(bytes)).slice(0, Math.max(text.length, 1))).toBe(text);
});

test('volumes and chapters of a plain text', () => {
  const text = [
    '引子',
    '第一卷 空',
    '第１卷 风起',
    '卷首语',
    '第两百〇一章 初见',
    '第二章开端',
    '番外三 旧事',
    '番外篇',
    `第三章 ${'长'.repeat(80)}`,
    '第二部',
    '无章',
  ];
  const volumes = splitPlainTextToVolumes(text.join('\r\n'), '书名');
  expect(volumes.map(({ volumeId, title, chapterCount }) => [volumeId, title, chapterCount])).toEqual([
    ['vol_001', '正文', 0],
    ['vol_002', '第１卷 风起', 2],
    ['vol_003', '第二部', 0],
  ]);
  expect(workOf({ title: '书名', author: '', sourceFormat: 'txt' }, volumes).chapterCount).toBe(4);
  expect(volumes.flatMap(({ paragraphs }) => paragraphs.map(({ chapterTitle }) => chapterTitle))).toEqual([
    '书名',
    '书名',
    '第两百〇一章 初见',
    '第两百〇一章 初见',
    '番外三 旧事',
    '番外三 旧事',
    '番外三 旧事',
    '第二部',
  ]);
});

test('a page of a book becomes lines', () => {
  const page = `<html><head><title>页名</title><style>p { color: red }</style></head><body>
    <!-- 隐 <p>藏</p> --><script src="a.js"/><h2>第一章<br/>雨 &amp;amp; 夜</h2><p>他说&nbsp;“好”。<br class="calibre2"/>她<b>走</b>了</p>
    <script>if (a<b) document.write('<p>脚本</p>')</script><p>尾`;
  expect(htmlToParagraphs(page)).toEqual({
    heading: '第一章 雨 &amp; 夜',
    lines: ['第一章', '雨 &amp; 夜', '他说 “好”。', '她走了', '尾'],
  });
  expect(htmlToParagraphs('<title>页名</title>一<p>二</p>')).toEqual({ heading: '页名', lines: ['页名一二'] });
  const withPicture = '<title>第一章 雨</title><body><h1><img alt=""/></h1>';
  expect(htmlToParagraphs(`${withPicture}<p>一</p>`)).toEqual({ heading: '第一章 雨', lines: ['一'] });
  expect(htmlToParagraphs(`${withPicture}<h2>雨</h2>`)).toEqual({ heading: '雨', lines: ['雨'] });
  const inOneLine =
    '<table><tr><th>生</th><th>卒</th></tr><tr><td>1611</td><td>1644</td></tr></table><dl><dt>甲</dt><dd>乙</dd></dl><pre>丙</pre>丁';
  expect(htmlToParagraphs(inOneLine).lines).toEqual(['生', '卒', '1611', '1644', '甲', '乙', '丙', '丁']);
  const withPinyin = '<p><ruby>鞑<rp>(</rp><rt>dá</rt><rp>)</rp>靼<rt>dá</ruby>犯边';
  expect(htmlToParagraphs(withPinyin).lines).toEqual(['鞑靼犯边']);
  // Most programs break long lines in the file, also within a paragraph.
  const wrapped = `<p>城北
    的<i>钟楼</i>
    敲响。</p><dl><dt>一</dt>
    <dd>二</dd></dl>
    <ul><li>三
    又三<pre>四\n五</pre></li></ul><p>六
    <p>七`;
  expect(htmlToParagraphs(wrapped).lines).toEqual([
    '城北 的钟楼 敲响。',
    '一',
    '二',
    '三 又三',
    '四',
    '五',
    '六',
    '七',
  ]);
});

test('a page of a book that a converter has put into one', () => {
  const page = '<body><p>卷一</p><h2>第一章</h2>\n<div><h2>风起</h2></div>雨<h3>一</h3>夜<h2>第二章</h2>灯';
  const chapters = chaptersIn(page).map(htmlToParagraphs);
  expect(chapters.map(({ heading, lines }) => `${heading}:${lines.join('/')}`)).toEqual([
    '第一章:卷一/第一章/风起/雨一/夜',
    '第二章:第二章/灯',
  ]);
});

test.each([
  ['&amp;#65;&#x1F600;&#xD800;&#0;&LT;', 'A😀<', '&#65;😀&LT;'],
  ['&amp;lt;', '&lt;', '&lt;'],
  [
    '&ldquo;&Eacute;&hellip;&rdquo;&mdash;&constructor;',
    '“É…”—&constructor;',
    '&ldquo;&Eacute;&hellip;&rdquo;&mdash;&constructor;',
  ],
])('%s', (text, inHtml, inXml) => {
  expect([decodeHtmlEntities(text), decodeXmlEntities(text)]).toEqual([inHtml, inXml]);
});

test.each([
  ['unclosed headings', '<h1>雨'],
  ['unclosed comments', '<!--雨'],
  ['unclosed scripts', '<script>雨'],
  ['tags without an end', '<p雨'],
  ['blanks', '<p   '],
  ['empty lines', '\n\n\n'],
])('%s cost no more than other text', (_, part) => {
  const started = cpuTime();
  for (const chapter of chaptersIn(`<h1>夜</h1>${part.repeat(100_000)}`)) htmlToParagraphs(chapter);
  expect(cpuTime() - started).toBeLessThan(4000);
});

describe('EPUB', () => {
  const opf = (items: string, spine: string) =>
    `<package xmlns:dc="x"><metadata><dc:title>旧城</dc:title><dc:creator>林舟</dc:creator></metadata>
     <manifest>${items}</manifest><spine>${spine}</spine></package>`;

  test('is read in the order of its spine, with and without a container', async () => {
    const files = {
      'OEBPS/book.OPF': opf(
        `<item id="a" href="%E4%B8%80.xhtml#x" media-type="application/xhtml+xml"/>
         <item id="p" href="p.jpg" media-type="image/jpeg"/><item id="b" href="../二.html"/>`,
        '<itemref idref="p"/><itemref idref="none"/><itemref idref="b"/><itemref idref="a"/>',
      ),
      'OEBPS/一.xhtml': '<body><h1>终章</h1><p>完</p></body>',
      '二.html': utf16('<body><p>始</p></body>'),
    };
    const work = await importEpubBuffer(await zip(files), '文件名');
    expect(work).toMatchObject({ title: '旧城', author: '林舟', chapterCount: 2, paragraphCount: 3 });
    expect(work.volumes[0]!.paragraphs.map(({ chapterTitle, text }) => `${chapterTitle}:${text}`)).toEqual([
      '第 1 节:始',
      '终章:终章',
      '终章:完',
    ]);
    const container = { 'META-INF/container.xml': '<rootfile full-path="gone.opf"/>' };
    await expect(importEpubBuffer(await zip({ ...files, ...container }), '')).rejects.toThrow(
      '找不到 OPF 文件: gone.opf',
    );
  });

  test('has no more pages than files, however often it names one', async () => {
    const list = opf('<item id="a" href="a.html"/>', '<itemref idref="a"/>'.repeat(1000));
    const { chapterCount } = await importEpubBuffer(await zip({ 'a.opf': list, 'a.html': '雨' }), '');
    expect(chapterCount).toBe(2);
  });

  test.each<[string, () => Buffer | Promise<Buffer>, string]>([
    ['no archive', () => Buffer.from('x'.repeat(99)), 'EPUB 文件已损坏，或不是有效的压缩包'],
    ['no list of files', () => zip({ a: '' }), 'EPUB 缺少 OPF 清单文件，无法解析书籍结构'],
    ['no text', () => zip({ 'a.opf': opf('', '') }), 'EPUB 中未提取到有效正文段落'],
    [
      'pages that only its shop can open',
      () =>
        zip({
          'a.opf': opf('<item id="a" href="一.html"/>', '<itemref idref="a"/>'),
          'META-INF/encryption.xml': '<enc:CipherReference URI="%E4%B8%80.html"/>',
          '一.html': GBK_RAIN,
        }),
      'EPUB 的正文已加密，只能用购书平台自己的阅读器打开',
    ],
    ['a bomb', () => zip({ 'a.opf': Buffer.alloc(11 * 1024 * 1024) }), 'EPUB 单条目解压大小超过 10MB 上限: a.opf'],
    [
      'a million paragraphs',
      () =>
        zip({
          'a.opf': opf('<item id="a" href="a.html"/>', '<itemref idref="a"/>'),
          'a.html': '<p>a'.repeat(1_000_001),
        }),
      'EPUB 的段落过多',
    ],
  ])('with %s is refused', async (_, make, message) => {
    await expect(importEpubBuffer(await make(), '')).rejects.toThrow(message);
  });
});

test('an archive with too many or too large files is refused', async () => {
  const archive = await zip({ a: '一', b: '二' });
  const limits = { label: 'X', maxEntries: 2, maxEntryBytes: 9, maxTotalBytes: 5 };
  const opened = await openArchive(archive, limits);
  expect(await opened.read('A')).toBe('一');
  await expect(opened.read('b')).rejects.toThrow('X 累计解压大小超过安全上限');
  for (const claimed of [3, 0xffff]) {
    archive.writeUInt16LE(claimed, archive.length - 12);
    await expect(openArchive(archive, limits)).rejects.toThrow('X 内部条目数超过上限（>2）');
  }
});

test('an archive whose list of files fills the memory is refused, whatever its end says', async () => {
  const header = Buffer.alloc(46);
  header.writeUInt32LE(0x02014b50, 0);
  for (const field of [28, 32]) header.writeUInt16LE(0xffff, field);
  const list = Array.from({ length: 130 }, () => [header, Buffer.alloc(2 * 0xffff, 'a')]).flat();
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50, 0);
  for (const field of [8, 10]) end.writeUInt16LE(130, field);
  await expect(importEpubBuffer(Buffer.concat([...list, end]), '')).rejects.toThrow(
    'EPUB 中央目录元数据过大，已拒绝解析',
  );
});

describe('DOCX', () => {
  const W = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
  const body = `
    <w:p><w:r><w:t>卷首</w:t></w:r></w:p><w:p/><w:p><w:r><w:t> </w:t></w:r></w:p>
    <w:p><w:pPr><w:pStyle w:val="a3"/></w:pPr><w:r><w:t>小</w:t><w:br/><w:t>节</w:t></w:r></w:p>
    <w:p><w:pPr><w:pStyle w:val="a3"/><w:outlineLvl w:val="0"/></w:pPr><w:r><w:t>大章</w:t></w:r></w:p>
    <w:p><w:pPr><w:tabs><w:tab/></w:tabs><w:outlineLvl w:val="9"/></w:pPr><w:r><w:t>甲</w:t><w:noBreakHyphen/><w:t>乙</w:t><w:tab/><w:t>&amp;lt;</w:t><w:br/>
      <w:del><w:r><w:t>删</w:t></w:r></w:del><w:moveFrom><w:r><w:t>移</w:t></w:r></w:moveFrom><w:instrText>PAGE</w:instrText>
      <w:ruby><w:rt><w:r><w:t>bǐng</w:t></w:r></w:rt><w:rubyBase><w:r><w:t>丙</w:t></w:r></w:rubyBase></w:ruby></w:r></w:p>`;
  const styles = `<w:styles xmlns:w="${W}"><w:style w:styleId="a3"><w:name w:val="Heading 2"/></w:style></w:styles>`;
  const parts = (change: (xml: string) => string = (xml) => xml, main = 'document.xml') =>
    zip({
      [`word/${main}`]: change(`<w:document xmlns:w="${W}"><w:body>${body}</w:body></w:document>`),
      'word/styles.xml': change(styles),
    });

  test('has headings, whatever prefix its elements have and whatever its main part is called', async () => {
    const document = await parseDocxBuffer(await parts(), '文件名');
    expect(document).toEqual({
      title: '大章',
      headings: ['小 节', '大章'],
      paragraphs: [
        { ordinal: 1, chapterTitle: '文件名', text: '卷首' },
        { ordinal: 2, chapterTitle: '小 节', text: '小 节' },
        { ordinal: 3, chapterTitle: '大章', text: '大章' },
        { ordinal: 4, chapterTitle: '大章', text: '甲-乙 &lt;\n丙' },
      ],
      fullText: '卷首\n\n## 小 节\n\n# 大章\n\n甲-乙 &lt;\n丙',
    });
    const renamed = await parts((xml) => xml.replace('xmlns:w=', 'xmlns:ns0=').replaceAll('w:', 'ns0:'));
    expect(await parseDocxBuffer(renamed, '文件名')).toEqual(document);
    const bare = await parts((xml) => xml.replace('xmlns:w=', 'xmlns=').replaceAll('w:', ''), 'document2.xml');
    expect(await parseDocxBuffer(bare, '文件名')).toEqual(document);
  });

  test('keeps the sentence that a text box hangs on', async () => {
    const box = '<w:txbxContent><w:p><w:r><w:t>旁注</w:t></w:r></w:p></w:txbxContent>';
    const drawn = `<mc:AlternateContent><mc:Choice>${box}</mc:Choice><mc:Fallback>${box}</mc:Fallback></mc:AlternateContent>`;
    const hanging = await parts((xml) => xml.replace('<w:t>大章', `${drawn}$&`));
    const { paragraphs } = await parseDocxBuffer(hanging, '');
    expect(paragraphs.map(({ chapterTitle, text }) => [chapterTitle, text]).slice(1, 4)).toEqual([
      ['小 节', '小 节'],
      ['小 节', '旁注'],
      ['大章', '大章'],
    ]);
  });

  test('with declarations is refused', async () => {
    await expect(parseDocxBuffer(await parts((xml) => `<!DOCTYPE x>${xml}`), '')).rejects.toThrow('DTD/实体声明');
    await expect(parseDocxBuffer(await zip({ a: '' }), '')).rejects.toThrow('DOCX 缺少 word/document.xml 正文内容');
    await expect(parseDocxBuffer(Buffer.from('d0cf11e0a1b11ae1', 'hex'), '')).rejects.toThrow('DOCX 设有打开密码');
  });

  test.each([
    ['heading2', 2],
    ['H3', 3],
    ['标题 1', 1],
    ['Title', 1],
    ['Subtitle', undefined],
    ['TOC 1', undefined],
    ['heading 7', undefined],
  ])('the style %s', (name, level) => {
    expect(inferHeadingLevelFromStyleName(name)).toBe(level);
  });
});

describe('knowledge files', () => {
  const parse = (relPath: string, text: string) =>
    parseKbFile({ relPath, folderPath: '', format: relPath.split('.').at(-1) } as KbFileMeta, Buffer.from(text));

  test('a note', async () => {
    const note = await parse(
      '设定/北境.md',
      '---\ntags: 城市，#北境\naliases: [北境地图, "雪城，旧称"]\n---\n## 第一节 ##\n\n**雪**\n```\n正文',
    );
    expect(note).toMatchObject({
      title: '第一节',
      docKind: 'note',
      tags: ['城市', '北境'],
      aliases: ['北境地图', '雪城，旧称'],
      headings: ['第一节'],
      fullText: '## 第一节 ##\n\n**雪**\n```\n正文',
    });
    expect(note!.paragraphs.map(({ text }) => text)).toEqual(['第一节 ##', '雪', '```', '正文']);
    expect([...note!.chunks][0]!.searchText).toContain(
      '第一节 设定 北境.md 城市 北境 北境地图 雪城,旧称 第一节 第一节 ## 第一节 ##',
    );
  });

  test('a long text has no full text', async () => {
    const long = await parse('甲.txt', `开头\n第一章\n${'雨'.repeat(24_000)}\n第二章\n完`);
    expect(long).toMatchObject({ docKind: 'long_work', fullText: '', headings: ['第一章', '第二章'], title: '甲' });
    expect((await parse('甲.md', '雨'.repeat(24_000)))?.docKind).toBe('note');
    const withPicture = await parse('甲.md', `雨\n![照片](data:image/png;base64,${'A+/'.repeat(10_000)}=)`);
    expect(withPicture).toMatchObject({ docKind: 'note', fullText: '雨\n![照片]()' });
  });

  test.each(['甲.md', '甲.txt', '甲.canvas'])('%s without text is nothing', async (relPath) => {
    expect(await parse(relPath, ' \n\n ')).toBeNull();
  });

  test('a whiteboard tells its connections', () => {
    const at = { x: 0, y: 0, width: 1, height: 1 };
    const canvas = {
      nodes: [
        { id: 'a', type: 'text', text: '# 人物关系\n师徒二人', ...at },
        { id: 'b', type: 'file', file: '人物/林舟.md', ...at },
        { id: 'group-1', type: 'group', ...at },
      ],
      edges: [
        { id: '1', fromNode: 'a', toNode: 'b', label: '师徒' },
        { id: '2', fromNode: 'b', toNode: 'x' },
      ],
    };
    const { text, headings, paragraphs } = parseCanvasToTextAndParagraphs(JSON.stringify(canvas), '板');
    expect(text).toBe(
      '# 人物关系\n师徒二人\n\n[引用文件] 人物/林舟.md\n\n## 分组 group-\n\n## 连线关系\n人物关系 --[师徒]--> 林舟.md\n林舟.md --> x',
    );
    expect(headings).toEqual(['分组 group-', '连线关系']);
    expect(paragraphs).toHaveLength(6);
    expect(() => parseCanvasToTextAndParagraphs('{"nodes":[{}]}', '')).toThrow('Canvas 解析失败: ');
    const many = { ...canvas, edges: Array.from({ length: 1200 }, (_, id) => ({ ...canvas.edges[0], id: `${id}` })) };
    expect(parseCanvasToTextAndParagraphs(JSON.stringify(many), '').paragraphs).toHaveLength(4 + 1000);
  });
});

test('a Markdown work', async () => {
  const read = async (text: string) => {
    const { title, chapterCount, volumes } = await importMarkdownBuffer(Buffer.from(text), '文件名');
    return [title, chapterCount, volumes[0]!.paragraphs.map(({ chapterTitle, text }) => `${chapterTitle}:${text}`)];
  };
  expect(await read('# 书\n序\n## 一\n**正**\n---\n#### 四')).toEqual(['书', 1, ['书:序', '一:一', '一:正', '一:四']]);
  expect(await read('---\ntitle: 名\n---\n# 书')).toEqual(['名', 1, ['书:书']]);
  expect(await read('---\ntitle: 名\n---\n')).toEqual(['名', 1, []]);
});

test('only texts, books and Markdown are imported, and no links', async () => {
  const folder = temporaryFolder();
  const file = (name: string, text = '雨') => {
    writeFileSync(join(folder, name), text);
    return parseReferenceFile(join(folder, name));
  };
  expect(await file('故事.markdown')).toMatchObject({ sourceFormat: 'md', title: '故事' });
  expect(await file('故事.TXT')).toMatchObject({ sourceFormat: 'txt', chapterCount: 1, paragraphCount: 1 });
  await expect(file('空.txt', ' \n')).rejects.toThrow('TXT 文件内容为空，未提取到正文段落');
  await expect(file('故事.pdf')).rejects.toThrow('不支持的参考书格式: .pdf，');
  await expect(file('README')).rejects.toThrow('(无扩展名)');
  symlinkSync(join(folder, '故事.TXT'), join(folder, '链.txt'));
  await expect(parseReferenceFile(join(folder, '链.txt'))).rejects.toThrow('禁止导入符号链接参考书文件');
});
