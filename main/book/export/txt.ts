import type { ExportVolume } from './chapters';

export function buildTxtExport(bookTitle: string, author: string, volumes: readonly ExportVolume[]): string {
  const lines = [bookTitle, ...(author ? [`作者：${author}`] : []), ''];
  for (const { name, chapters } of volumes) {
    if (name) lines.push(`=== ${name} ===`, '');
    for (const { title, paragraphs, emitHeading } of chapters) {
      if (emitHeading) lines.push(title, '');
      for (const paragraph of paragraphs) lines.push(`\u3000\u3000${paragraph}`);
      lines.push('');
    }
  }
  return `${lines.join('\n').trimEnd()}\n`;
}
