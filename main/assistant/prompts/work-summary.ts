import type { AssistantMessage, FileChange } from '#shared/records/assistant';
import { ellipsis, escapeXmlText } from './text';

/** Which files and knowledge a conversation has used, in few words. `shown` makes names fit for their place. */

const WRITE_TOOL_NAME_RE = /write|edit|patch|delete|remove|move|rename|append|restore/i;
const MAX_READ_PATHS = 12;
const MAX_CHANGED_PATHS = 10;
const MAX_REFERENCES = 8;

export const NO_KB_REFERENCES = '暂无知识库引用';

export function summarizeTouchedFiles(
  messages: readonly AssistantMessage[],
  maxChars: number,
  shown = escapeXmlText,
): string {
  const steps = messages.flatMap(({ toolSteps }) => toolSteps ?? []);
  const readPaths = new Set(
    steps.filter(({ tool }) => !WRITE_TOOL_NAME_RE.test(tool)).flatMap(({ targetPath }) => targetPath?.trim() || []),
  );
  const lines = [
    listLine('已读', [...readPaths].map(shown), MAX_READ_PATHS),
    listLine('已改', changedPaths(messages).map(shown), MAX_CHANGED_PATHS),
  ].filter(Boolean);
  return ellipsis(lines.join('\n') || '- 暂无文件读写记录', maxChars);
}

function changedPaths(messages: readonly AssistantMessage[]): string[] {
  const byPath = new Map<string, FileChange[]>();
  for (const change of messages.flatMap(({ fileChanges }) => fileChanges ?? [])) {
    const path = change.relPath?.trim();
    if (path) byPath.set(path, [...(byPath.get(path) ?? []), change]);
  }
  return [...byPath].map(([path, changes]) => {
    const sum = (count: 'addedLines' | 'removedLines') => changes.reduce((total, change) => total + change[count], 0);
    const undone = changes.every((change) => change.undone) ? ', 已撤回' : '';
    return `${path} (+${sum('addedLines')}/-${sum('removedLines')}${undone})`;
  });
}

function listLine(label: string, items: readonly string[], max: number): string {
  if (items.length === 0) return '';
  const more = items.length > max ? ` 等 ${items.length} 项` : '';
  return `- ${label}：${items.slice(0, max).join('、')}${more}`;
}

export function summarizeKbReferences(
  messages: readonly AssistantMessage[],
  maxChars: number,
  shown = escapeXmlText,
): string {
  const byDocument = new Map<string, { text: string; automatic: boolean }>();
  for (const citation of messages.flatMap(({ kbCitations }) => kbCitations ?? [])) {
    const { docId, mountName, relPath, title, source } = citation;
    const key = docId?.trim() || `${mountName}:${relPath}`;
    const automatic = source !== 'tool_read';
    const before = byDocument.get(key);
    if (before && (!before.automatic || automatic)) continue;
    const path = relPath ? ` (${shown(relPath)})` : '';
    byDocument.set(key, { text: `${shown(mountName || '知识库')}/${shown(title || relPath)}${path}`, automatic });
  }
  const texts = [...byDocument.values()].slice(0, MAX_REFERENCES).map(({ text }) => text);
  return texts.length > 0 ? ellipsis(texts.join('；'), maxChars) : NO_KB_REFERENCES;
}
