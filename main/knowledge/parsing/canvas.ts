/*
 * Turns a JSON Canvas whiteboard into one text, a list of headings and numbered paragraphs. The
 * nodes are read first and leave their labels in a map, from which the edges then take the names
 * of their ends, so the two loops cannot change places. A running count of characters limits what
 * both add to the text.
 */
import { cutText } from '#shared/text/cut';
import { type CanvasNode, parseJsonCanvas } from '../../book';
import type { SourceParagraph } from '../passages';
import { linesOf } from './volumes';

const MAX_CANVAS_OUTPUT_CHARS = 180_000;
const MAX_CANVAS_EDGES = 1000;
const EDGES_TITLE = '连线关系';

/** The texts of a whiteboard in the order of its file, then its connections as lines "from --> to". */
export function parseCanvasToTextAndParagraphs(raw: string, title: string) {
  const canvas = parseJsonCanvas(raw);
  const sections: string[] = [];
  const headings: string[] = [];
  const paragraphs: SourceParagraph[] = [];
  const labels = new Map<string, string>();
  let used = 0;

  const addSection = (text: string): boolean => {
    const left = MAX_CANVAS_OUTPUT_CHARS - used;
    if (!text || left <= 0) return false;
    const section = text.length > left ? `${cutText(text, left - 1)}…` : text;
    sections.push(section);
    // The 2 is for the blank line between sections. A section that fills the rest leaves the count
    // 2 above the limit, so `left` can be negative.
    used += section.length + 2;
    return true;
  };
  const addParagraph = (chapterTitle: string, text: string) =>
    paragraphs.push({ ordinal: paragraphs.length + 1, chapterTitle, text });

  for (const node of canvas.nodes) {
    if (used >= MAX_CANVAS_OUTPUT_CHARS) break;
    const label = labelOf(node);
    if (node.type === 'text') {
      const text = node.text.trim();
      // A blank node gets no label, so connections to it show its id.
      if (!text) continue;
      labels.set(node.id, label);
      if (!addSection(text)) break;
      let taken = 0;
      for (const line of linesOf(text)) {
        taken += line.length;
        if (taken > MAX_CANVAS_OUTPUT_CHARS) break;
        addParagraph(label, line);
      }
      continue;
    }
    labels.set(node.id, label);
    if (node.type === 'group') {
      headings.push(label);
      if (addSection(`## ${label}`)) addParagraph(label, `[分组] ${label}`);
    } else {
      const text =
        node.type === 'file'
          ? `[引用文件] ${cutText(node.file, 260)}${cutText(node.subpath ?? '', 80)}`
          : `[链接] ${cutText(node.url, 260)}`;
      if (addSection(text)) addParagraph(title, text);
    }
  }

  const lines: string[] = [];
  for (const { fromNode, toNode, label } of canvas.edges.slice(0, MAX_CANVAS_EDGES)) {
    const end = (id: string) => cutText(labels.get(id) ?? id, 60);
    const name = cutText(label ?? '', 120);
    // With the name 友 this gives "甲 --[友]--> 乙", without a name "甲 --> 乙".
    const line = `${end(fromNode)} --${name && `[${name}]--`}> ${end(toNode)}`;
    if (used + line.length + 1 > MAX_CANVAS_OUTPUT_CHARS) break;
    used += line.length + 1;
    lines.push(line);
    addParagraph(EDGES_TITLE, line);
  }
  if (lines.length > 0) {
    headings.push(EDGES_TITLE);
    sections.push(`## ${EDGES_TITLE}\n${lines.join('\n')}`);
  }
  // The title above the connections was not counted in `used`, so the joined text can be slightly
  // too long and is cut once more.
  return { headings, text: cutText(sections.join('\n\n'), MAX_CANVAS_OUTPUT_CHARS), paragraphs };
}

/** How a node is called in the connections. */
function labelOf(node: CanvasNode): string {
  switch (node.type) {
    case 'group':
      return cutText(node.label ?? `分组 ${node.id.slice(0, 6)}`, 60);
    case 'text': {
      const [first = ''] = node.text.trim().split(/\r?\n/);
      // "## 雪城" becomes "雪城"; a first line of nothing but "#" leaves no words, and the id is used.
      return cutText(first.replace(/^[#\s]+/, '').trim() || node.id, 48);
    }
    case 'file':
      return cutText(node.file.split(/[/\\]/).at(-1) || node.file, 60);
    case 'link':
      return cutText(node.url, 60);
  }
}
