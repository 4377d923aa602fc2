/*
 * Draws the bottom of a card, chosen by `origin.kind`: nothing for a manual card, a sparkline with
 * a jump back to the canvas for an exported storyline, and a link to the source document
 * otherwise. Points go through projectSparklinePoints first, so that shares and box coordinates
 * can both be drawn. Opening and jumping are left to the imported helpers, relinking to the
 * parent's callback.
 */
import { ArrowUpRight } from '#icon/ArrowUpRight';
import { FileText } from '#icon/FileText';
import { LinkBreak } from '#icon/LinkBreak';
import { documentTitle } from '#shared/document-file';
import type { CardOrigin } from '#shared/records/cards';
import { jumpToCardOrigin } from '../cards/card-origin';
import { openBoardLinkedFile } from '../cards/linked-documents';
import { PathToken } from '../controls/path-token';

interface StickyStoryCardFooterProps {
  origin: CardOrigin;
  isBrokenLink: boolean;
  onBrokenLinkClick: () => void;
}

/** Where the card came from, and the way back there. */
export function StickyStoryCardFooter({ origin, isBrokenLink, onBrokenLinkClick }: StickyStoryCardFooterProps) {
  switch (origin.kind) {
    case 'manual':
      return null;
    case 'storyline-export':
      return (
        <>
          <Sparkline points={projectSparklinePoints(origin.sparklinePoints)} />
          <button
            type="button"
            className="sticky-link"
            title={`跳转到画布「${origin.pageName}」并高亮 ${origin.nodeIds.length} 个源节点`}
            onClick={(event) => {
              // Without this the click would bubble on to the canvas around the card and count
              // there too.
              event.stopPropagation();
              jumpToCardOrigin(origin);
            }}
          >
            <ArrowUpRight className="icon" />
            <span className="cut">源自 {origin.nodeIds.length} 个节点 ↗</span>
          </button>
        </>
      );
    default:
      return (
        <button
          type="button"
          className={`sticky-link ${isBrokenLink ? 'is-broken' : ''}`}
          title={`${isBrokenLink ? '原文档不存在：' : '打开来源文档：'}${origin.relPath}`}
          onClick={(event) => {
            event.stopPropagation();
            // A broken link has nothing to open, so the click goes to the parent instead.
            if (isBrokenLink) onBrokenLinkClick();
            else void openBoardLinkedFile(origin.relPath);
          }}
        >
          {isBrokenLink ? <LinkBreak className="icon" /> : <FileText className="icon" />}
          {isBrokenLink ? (
            <span className="cut">断链 · 点击重绑</span>
          ) : (
            <PathToken className="cut">{documentTitle(origin.relPath)}</PathToken>
          )}
        </button>
      );
  }
}

interface Point {
  x: number;
  y: number;
}

/** The course of a storyline, in a box of 188 by 36. */
function Sparkline({ points }: { points: Point[] }) {
  if (points.length === 0) return null;
  return (
    <svg className="sticky-line" viewBox="0 0 188 36" preserveAspectRatio="none" role="img">
      <title>导出折线微缩走势</title>
      <path className="is-base" d="M6 18H182" />
      {points.length > 1 && <polyline points={points.map(({ x, y }) => `${x},${y}`).join(' ')} />}
      {points.map(({ x, y }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a point is nothing but its place in the line.
        <circle key={index} cx={x} cy={y} r="2.4" />
      ))}
    </svg>
  );
}

/** Points between 0 and 1 are spread over the box. Others lie in it already. */
export function projectSparklinePoints(points: readonly Point[] = []): Point[] {
  const isShare = (value: number) => value >= 0 && value <= 1;
  // One value outside 0 to 1 makes the whole list count as box coordinates, returned as an
  // unrounded copy. An empty list passes the test and comes back empty, which Sparkline draws as
  // nothing.
  if (!points.every(({ x, y }) => isShare(x) && isShare(y))) return [...points];
  const tenths = (value: number) => Math.round(value * 10) / 10;
  // x from 0 to 1 becomes 8 to 180. y is flipped because SVG counts downwards: 0 lies at 30 and 1
  // at 6. The share (0.5, 0.5) lands at (94, 18), on the base line.
  return points.map(({ x, y }) => ({ x: tenths(8 + 172 * x), y: tenths(30 - 24 * y) }));
}
