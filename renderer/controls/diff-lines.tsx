import './diff-lines.css';
import { memo } from 'react';
import type { DiffSegment } from '#shared/text/char-diff';
import { colorTags, findBalancedColorSpans } from '#shared/text/color-marks';
import type { DiffLine } from '#shared/text/line-diff';

export interface DiffRow extends DiffLine {
  /** The line in pieces, of which the changed ones are marked. */
  segments?: readonly DiffSegment[];
}

const SIGNS = { add: '+', del: '-', context: '' };
const LINE_CLASSES = { add: 'is-added', del: 'is-removed', context: '' };

/** Shows which lines a change has removed and added. */
export const DiffLines = memo(function DiffLines({ rows, label }: { rows: readonly DiffRow[]; label: string }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for controls.
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled with the keyboard.
    <div className="diff" role="group" aria-label={label} tabIndex={0}>
      {rows.map(({ type, text, segments }, row) => (
        // These are no paragraphs, because in what is copied the browser puts an empty line between paragraphs.
        // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing else of their own.
        <div key={row} className={`diff-line ${LINE_CLASSES[type]}`}>
          <i>{SIGNS[type]}</i>
          {/* An empty line is as high as the others. */}
          <span>{text === '' ? <br /> : (inColors(text) ?? segments?.map(piece) ?? text)}</span>
        </div>
      ))}
    </div>
  );
});

const piece = ({ text, changed }: DiffSegment, at: number) => (changed ? <mark key={at}>{text}</mark> : text);

/** Where only the colour was changed, a line still has its colour tags: those colours are what there is to see. */
function inColors(line: string) {
  const tags = colorTags(findBalancedColorSpans(line));
  if (tags.length === 0) return null;
  return [{ to: 0, color: undefined }, ...tags].map(({ to, color }, at) => {
    const mark = `--mark-${color?.toLowerCase()}`;
    return (
      <span key={to} style={color ? { color: `var(${mark})`, background: `var(${mark}-bg)` } : undefined}>
        {line.slice(to, tags[at]?.from)}
      </span>
    );
  });
}
