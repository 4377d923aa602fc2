import { lstat, readFile } from 'node:fs/promises';
import { parse } from 'node:path';
import { cleanMarkdownForPureCopy } from '#shared/text/clean-text';
import { parseSimpleFrontmatter } from '#shared/text/front-matter';
import { trimmedText } from '#shared/values';
import { MAX_REFERENCE_FILE_BYTES } from '../../sources';
import { decodeBufferSmart, decodeMarkdown } from './decode';
import { importEpubBuffer } from './epub';
import { addParagraph, linesOf, newVolume, type ParsedReferenceWork, splitPlainTextToVolumes, workOf } from './volumes';

/** Reads a work that the writer imports for study: plain text, EPUB or Markdown. */
export async function parseReferenceFile(filePath: string): Promise<ParsedReferenceWork> {
  const found = await lstat(filePath);
  if (found.isSymbolicLink()) throw new Error('禁止导入符号链接参考书文件');
  if (!found.isFile()) throw new Error('仅支持导入常规参考书文件');
  if (found.size > MAX_REFERENCE_FILE_BYTES) throw new Error('参考书文件大小超过 64MB 安全上限');
  const { name, ext } = parse(filePath);
  const title = name.trim() || '未命名参考书';
  switch (ext.toLowerCase()) {
    case '.epub':
      return importEpubBuffer(await readFile(filePath), title);
    case '.md':
    case '.markdown':
      return importMarkdownBuffer(await readFile(filePath), title);
    case '.txt':
      return importPlainText(await readFile(filePath), title);
    default:
      throw new Error(`不支持的参考书格式: ${ext || '(无扩展名)'}，仅支持 .txt / .epub / .md`);
  }
}

async function importPlainText(bytes: Buffer, title: string): Promise<ParsedReferenceWork> {
  const work = workOf(
    { title, author: '', sourceFormat: 'txt' },
    splitPlainTextToVolumes(await decodeBufferSmart(bytes), title),
  );
  if (work.paragraphCount === 0) throw new Error('TXT 文件内容为空，未提取到正文段落');
  return work;
}

export async function importMarkdownBuffer(bytes: Buffer, fallbackTitle: string): Promise<ParsedReferenceWork> {
  const { frontmatter, body } = parseSimpleFrontmatter(await decodeMarkdown(bytes));
  const givenTitle = trimmedText(frontmatter.title);
  let title = givenTitle ?? fallbackTitle;
  let chapter: string | null = null;
  const volume = newVolume(1);
  for (const line of linesOf(body)) {
    const [, marks, heading = ''] = /^(#{1,3})\s+(.+)$/.exec(line) ?? [];
    if (marks === '#' && !givenTitle && volume.paragraphs.length === 0) {
      title = heading;
    } else if (marks) {
      chapter = heading;
      volume.chapterCount++;
      addParagraph(volume, chapter, heading);
    } else {
      const text = cleanMarkdownForPureCopy(line);
      if (text) addParagraph(volume, chapter ?? title, text);
    }
  }
  return workOf({ title, author: trimmedText(frontmatter.author) ?? '', sourceFormat: 'md' }, [volume]);
}
