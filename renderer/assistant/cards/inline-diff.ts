import { charDiff } from '#shared/text/char-diff';
import { type DiffLine, withoutColorTags } from '#shared/text/line-diff';
import type { DiffRow } from '../../controls/diff-lines';

/**
 * The lines of a change as they are shown: each removed line is followed by the one that was written in its place, and
 * both tell what differs.
 */
export function buildInlineDiffRows(changedLines: readonly DiffLine[]): DiffRow[] {
  const diffLines = withoutColorTags(changedLines);
  const rows: DiffRow[] = [];
  for (let at = 0; at < diffLines.length; ) {
    const removed = run(diffLines, at, 'del');
    const added = run(diffLines, at + removed.length, 'add');
    if (removed.length + added.length === 0) {
      const { text } = diffLines[at++]!;
      rows.push({ type: 'context', text });
      continue;
    }
    const pairs = Math.min(removed.length, added.length);
    for (let pair = 0; pair < pairs; pair++) {
      const [old, now] = [removed[pair]!, added[pair]!];
      const { a, b } = charDiff(old.text, now.text);
      rows.push({ ...old, segments: a }, { ...now, segments: b });
    }
    rows.push(...removed.slice(pairs), ...added.slice(pairs));
    at += removed.length + added.length;
  }
  return rows;
}

function run(lines: readonly DiffLine[], from: number, type: DiffLine['type']): DiffLine[] {
  let to = from;
  while (lines[to]?.type === type) to++;
  return lines.slice(from, to);
}
