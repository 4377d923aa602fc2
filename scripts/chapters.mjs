// npm run chapters FOLDER: makes chapters of the TXT and Word files in a book's folder. These stay as they are, and so do
// the chapters that are there already.
import { execFileSync } from 'node:child_process';
import { appendFileSync, lstatSync, mkdirSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { stop } from './setup.mjs';

const NUMBER = '[^\\S\\n]*[\\d０-９〇零一二两三四五六七八九十百千万]+[^\\S\\n]*';
/** A line that begins with the number of a chapter or volume, and what follows that. */
const NUMBERED = new RegExp(`^[^\\S\\n]*(第${NUMBER}[卷章])(.*)`, 'gm');
/** Begins a paragraph of a Word document that is empty, which pandoc would leave out, or that can't be a heading. */
const PARAGRAPH = '\uFDD0';

/** Pandoc can't read what Word and WPS wrote formerly. */
const isOld = (file) => /[.](doc|wps)$/i.test(file);

const given = process.argv[2];
if (!given) stop('请在后面加上书的文件夹，例如：npm run chapters "D:\\小说\\渡口"');
const book = resolve(process.env.INIT_CWD ?? '.', given);
if (!look(book)?.isDirectory()) stop(`没有找到这个文件夹：${book}`);

let made = 0;
/** How far Word itself counts in the document that is read, with numbers such as "第一章". Pandoc makes "1." of them. */
let counted = 0;
// A newer copy may lie beside an old document, and comes first.
for (const file of readdirSync(book, { recursive: true }).sort((a, b) => isOld(a) - isOld(b))) {
  // Windows hides the end of a name, so whoever adds or changes one gets two.
  const name = file.replace(/([.](md|txt|docx))*[.](txt|docx?|wps)$/i, '');
  // The whole book may lie in one file.
  const isBook = name === '正文';
  const isThere = look(join(book, isBook ? name : `${name}.md`));
  // Word keeps a file "~$…" beside each document that is open.
  if (name === file || file.includes('~$') || !look(join(book, file)).isFile()) continue;
  if (isThere) {
    if (isBook) console.log(`已经有「正文」，所以没有再转换「${file}」。要重新分章，先把「正文」移走。`);
    continue;
  }
  try {
    counted = 0;
    const text = textOf(join(book, file));
    if (isBook) split(text);
    else save(`${name}.md`, withoutTitle(text.replace(/^\s*##? /, '# '), basename(name)));
    if (isBook && counted > text.split(/^# *\S/m).length) {
      console.log(
        `「${file}」里有 Word 自动编的号，没有按它们分章。如果那是章号，先在 Word 里另存为纯文本（.txt），放进一个新的文件夹，再转换一次。`,
      );
    }
  } catch (error) {
    console.error(`没能转换「${file}」：${error.stderr || error.message}`);
    process.exitCode = 1;
  }
}
console.log(
  made > 0 || process.exitCode ? `做好了 ${made} 章，原来的文件没有动。` : '没有找到还要转换的 TXT 或 Word 文档。',
);

function look(path) {
  return lstatSync(path, { throwIfNoEntry: false });
}

function save(relPath, text) {
  if (!look(join(book, relPath))) made++;
  appendFileSync(join(book, relPath), text);
}

/** A chapter's file bears its title. Repeated in the text, it would stay there when the chapter is renamed. */
function withoutTitle(text, title) {
  // What has no heading may be named after its first sentence.
  if (!text.startsWith('#') && /[，。！？；：、…—”」』]$/.test(title)) return text;
  const lines = text.split('\n');
  const start = lines.findIndex((line) => line.trim() && line.replace(/^#|\s+/g, ' ').trim() !== title);
  // As the first line, another heading would be taken for the title, and a line between scenes for hidden front matter.
  return start > 0 && !/^\s*(#\s|---)/.test(lines[start]) ? lines.slice(start).join('\n') : text;
}

/** The text of a document, with a "#" before its headings. */
function textOf(file) {
  if (isOld(file)) throw new Error('先在 Word 或 WPS 里把它另存为 .docx。');
  // In its plain text, Word has control characters for page breaks, and for line breaks within a paragraph.
  const text = /x$/i.test(file) ? readWord(file) : decode(readFileSync(file)).replace(/[\v\f](\r?\n)?/g, '\n');
  // A page break above a heading is often a heading itself, with nothing in it.
  return text
    .replace(NUMBERED, (line, number, rest) => (isHeading(number, rest) ? `# ${number}${rest}` : line))
    .replaceAll(PARAGRAPH, '')
    .replace(/^#+ \s*\n(?=#)/gm, '');
}

/** Whether a line is only the name of a chapter or volume. */
function isHeading(number, rest) {
  // In a table of contents, its page follows. But 第一章 may be called 1988.
  if (/(\t|[.…·]{2} *)\d+$/.test(rest) && !/章\t\d{4,}$/.test(number + rest)) return false;
  // So a volume ends: 第一卷（完）
  if (number.endsWith('卷') && /^.?完）?$/.test(rest)) return false;
  if (/^(\s|：|$)/.test(rest)) return true;
  // A sentence may begin with a number, too, but one that ends like this hardly has digits there.
  if (/[！？]$/.test(rest) && !/^第[ \d０-９]+章$/.test(number)) return false;
  return rest.length <= 31 && !/[\s，。；：、…”]$/.test(rest);
}

function decode(bytes) {
  const read = (encoding) => new TextDecoder(encoding).decode(bytes);
  if (bytes[0] === 0xff) return read('utf-16le');
  if (bytes[0] === 0xfe) return read('utf-16be');
  const text = read('utf-8');
  const countBeside = (others) => text.replace(others, '').length;
  // A few broken characters are damage. In another encoding, hardly any could be read.
  if (countBeside(/[^\uFFFD]+/g) <= countBeside(/\P{Script=Han}+/gu) / 20) return text;
  return read(read('big5').includes('，') ? 'big5' : 'gb18030');
}

function readWord(file) {
  const word = JSON.parse(pandoc('', '-f', 'docx+empty_paragraphs', '-t', 'json', realpathSync(file)));
  for (const { t, c } of word.blocks) {
    // Nothing but its number stood there.
    if (t === 'Header' && c[2].length === 0) counted++;
    if (t === 'Header') c[2].unshift({ t: 'Str', c: `${'#'.repeat(c[0])} ` });
    if (t === 'OrderedList' && c[0][2].t === 'DefaultDelim') counted = Math.max(counted, c[0][0]);
    // In the table of contents, each line leads to its heading and is none itself.
    if (t === 'Para' && (c.length === 0 || JSON.stringify(c).includes('["#'))) c.unshift({ t: 'Str', c: PARAGRAPH });
  }
  const text = pandoc(JSON.stringify(word), '-s', '-f', 'json', '-t', 'plain', '--reference-location=section');
  // On Windows, pandoc writes both characters.
  return text.replace(/[\r\n]+/g, '\n');
}

function pandoc(input, ...options) {
  try {
    return execFileSync('pandoc', ['--wrap=none', ...options], {
      input,
      encoding: 'utf8',
      maxBuffer: 1e9,
      stdio: 'pipe',
    });
  } catch (error) {
    if (error.code !== 'ENOENT') throw error;
    return stop('读 Word 文档要先安装 pandoc：https://pandoc.org');
  }
}

/** Makes volumes and chapters of a whole book, in its order. */
function split(text) {
  const orderByDir = { 正文: [] };
  let folder = '正文';
  // Above the chapters may stand volumes and the book's own title.
  const [{ length: depth }] = text.match(/^#+(?= 第.+章)/m) ?? ['##'];
  for (const part of text.trimStart().split(new RegExp(`^(?=#{1,${depth}} |#+ 第${NUMBER}章)`, 'm'))) {
    const [heading, ...prose] = part.trim().split('\n');
    const title =
      heading
        .replace(/[#*/:<>?|"\\\s\p{Cc}]+/gu, ' ')
        .replace(/^[\s.]+/, '')
        .slice(0, 60)
        // Windows could not open a folder with a point at its end.
        .replace(/[\s.]+$/, '') || '无题';
    const isVolume = /^#[^章]*$/.test(heading) && (prose.length === 0 || /第.+卷/.test(heading));
    if (isVolume) {
      orderByDir.正文.push(title);
      folder = `正文/${title}`;
      orderByDir[folder] ??= [];
    }
    mkdirSync(join(book, folder), { recursive: true });
    if (isVolume && prose.length === 0) continue;
    const name = freeName(folder, title, orderByDir[folder].at(-1));
    save(`${folder}/${name}`, part.replace(/^#+/, '#'));
    orderByDir[folder].push(name);
  }
  // A table of contents has named them before, but not what stands between them.
  for (const [dir, names] of Object.entries(orderByDir)) {
    orderByDir[dir] = [...new Set(names.reverse())].reverse();
    for (const name of orderByDir[dir].filter((one) => one.endsWith('.md'))) {
      const path = join(book, dir, name);
      writeFileSync(path, withoutTitle(readFileSync(path, 'utf8'), name.slice(0, -'.md'.length)));
    }
  }
  const config = join(book, '.quilvane');
  if (!mkdirSync(config, { recursive: true })) return;
  writeFileSync(join(config, 'order.json'), JSON.stringify({ version: 1, updatedAt: new Date(), orderByDir }));
}

/**
 * The parts of a book may number their chapters anew, so a second chapter of a name gets one of its own. But what follows
 * the same title at once, as websites repeat it below the date, or in a table of contents, belongs to the first.
 */
function freeName(folder, title, last) {
  for (let count = 1; ; count++) {
    const name = `${title}${count > 1 ? ` ${count}` : ''}.md`;
    const path = join(book, folder, name);
    if (name === last || !look(path) || !readFileSync(path, 'utf8').trim().includes('\n')) return name;
  }
}
