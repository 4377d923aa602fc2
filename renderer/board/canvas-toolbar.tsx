/*
 * Turns presses on buttons into calls that change the board, and keeps no state of its own. The
 * page comes in as a prop and settles the line style and the places for new items, while the
 * selection and the import flag come from the canvas store. The called functions write to the
 * stores, and the new values come back through the prop and the two subscriptions.
 */
import { BezierCurve } from '#icon/BezierCurve';
import { BoundingBox } from '#icon/BoundingBox';
import { LineSegments } from '#icon/LineSegments';
import { Plus } from '#icon/Plus';
import { StackPlus } from '#icon/StackPlus';
import { TreeStructure } from '#icon/TreeStructure';
import type { CanvasPage } from '#shared/records/board';
import { useStorylineCanvasState } from './canvas-state';
import { handleExportToCard, handleImportFromOutline } from './canvas-transfer';
import { createCardAt, updatePageContent } from './card-actions';
import { createFrameAt } from './frame-edge-actions';

/** The row of tools above the canvas. */
export function StoryCanvasToolbar({ page }: { page: CanvasPage }) {
  // Subscribing to the length alone avoids a new render when other cards are selected but the
  // count stays equal; the export button therefore reads the ids at the press.
  const selectedCount = useStorylineCanvasState((state) => state.selectedPlacementIds.length);
  const importingOutline = useStorylineCanvasState((state) => state.importingOutline);
  const isSmooth = page.edgeStyle === 'smooth';
  const cards = page.placements.length;
  // Fills rows of four by count alone: with 5 cards, x is 80 + 224 * 1 = 304 and y is 70 + 200 * 1
  // = 270. Cards already lying there are not considered.
  const nextCard = { x: 80 + 224 * (cards % 4), y: 70 + 200 * Math.floor(cards / 4) };
  // The row never changes, so a fourth frame starts at x 60 again, like the first.
  const nextFrame = { x: 60 + 460 * (page.frames.length % 3), y: 50 };
  const EdgeIcon = isSmooth ? BezierCurve : LineSegments;

  // The whole-page export is wrapped in an arrow function because the click event would otherwise
  // arrive as the list of selected ids.
  return (
    <div className="board-tools" role="toolbar" aria-label="白板工具">
      <button
        type="button"
        className="tool is-accent"
        title="新建便签卡并放置到画布"
        onClick={() => void createCardAt(nextCard)}
      >
        <Plus className="icon" weight="bold" />
        卡片
      </button>
      <button type="button" className="tool" title="添加自由缩放背景画框" onClick={() => createFrameAt(nextFrame)}>
        <BoundingBox className="icon" />
        画框
      </button>
      <button
        type="button"
        className="tool"
        title="切换折线 / 平滑曲线"
        aria-pressed={isSmooth}
        onClick={() => updatePageContent((now) => ({ ...now, edgeStyle: isSmooth ? 'polyline' : 'smooth' }))}
      >
        <EdgeIcon className="icon" />
        {isSmooth ? '平滑线' : '折线'}
      </button>
      <i className="line" />
      {selectedCount >= 2 && (
        <button
          type="button"
          className="tool is-accent"
          title="将框选的局部折线段汇总导出为卡片盒中的新便签卡"
          onClick={() => void handleExportToCard(useStorylineCanvasState.getState().selectedPlacementIds)}
        >
          <StackPlus className="icon" />
          导出选中为卡片 ({selectedCount})
        </button>
      )}
      <button
        type="button"
        className="tool"
        title="将整张故事线画布导出为一张汇总卡片存入卡片盒"
        disabled={cards === 0}
        onClick={() => void handleExportToCard()}
      >
        <StackPlus className="icon" />
        整图导出为卡片
      </button>
      <button
        type="button"
        className="tool"
        title="一次性读取 大纲/ 目录文档生成便签卡并串联放置到画布"
        disabled={importingOutline}
        onClick={handleImportFromOutline}
      >
        <TreeStructure className="icon" />
        {importingOutline ? '导入中…' : '从大纲导入'}
      </button>
      <span className="board-hint">滚轮缩放 · 左键点选/框选 · 中键平移 · 右键菜单</span>
    </div>
  );
}
