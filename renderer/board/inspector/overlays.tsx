/*
 * Gathers what is drawn above the canvas and decides from the stores which parts are present. Each
 * part appears when its field in the state is set and goes when that field is cleared, so the
 * handlers open and close things by writing state. The hint, the context menu, the inspector and
 * the dialogs do not exclude one another.
 */
import './overlays.css';
import { Plus } from '#icon/Plus';
import { TreeStructure } from '#icon/TreeStructure';
import { CardDetailEditorModal } from '../../cards/card-detail-editor';
import { ExportCardToDocModal } from '../../cards/export-card-to-doc';
import { isBoardWindow, useBoardStore } from '../../state/board-store';
import { useCardStore } from '../../state/card-store';
import { useOverlayStore } from '../../state/overlay-store';
import { useShownPage, useStorylineCanvasState } from '../canvas-state';
import { handleImportFromOutline } from '../canvas-transfer';
import { createCardAt } from '../card-actions';
import { WhiteboardContextMenu } from './context-menu';
import { StoryNodeInspector } from './node-inspector';

/** What lies over the canvas. */
export function StorylineCanvasOverlays() {
  // The hint needs a page with neither placements nor frames, so one empty frame is enough to hide
  // it. Without a page there is no hint either.
  const page = useShownPage();
  // The key is made of the pointer's position, so a press at another place mounts a new menu,
  // which then looks up anew where the focus was. At the same place the menu is kept.
  const contextTarget = useStorylineCanvasState((state) => state.contextTarget);
  const isPopout = useBoardStore(isBoardWindow);
  const message = useOverlayStore((state) => state.statusMessage);
  return (
    <>
      {page && page.placements.length + page.frames.length === 0 && <EmptyPageHint />}
      {contextTarget && <WhiteboardContextMenu key={keyOf(contextTarget.screenPos)} target={contextTarget} />}
      <StoryNodeInspector />
      {/* The main window shows it in its status bar. */}
      {isPopout && (
        <p className="toast canvas-toast" role="status">
          {message}
        </p>
      )}
      <CardDialogs />
    </>
  );
}

/** A menu that is opened elsewhere is another one. */
const keyOf = ({ x, y }: { x: number; y: number }) => `${x},${y}`;

/**
 * The first card goes to a fixed place in the coordinates of the canvas, the same kind of position
 * that the context menu passes to `createCardAt`.
 */
function EmptyPageHint() {
  const importingOutline = useStorylineCanvasState((state) => state.importingOutline);
  return (
    <div className="canvas-hint">
      <b>自由编排故事线</b>
      <p>双击空白处新建便签卡，从右侧「卡片盒」或左侧目录树拖入文档，或点击「从大纲导入」一键生成剧情卡片链。</p>
      <div>
        <button type="button" className="button is-primary" onClick={() => void createCardAt({ x: 80, y: 60 })}>
          <Plus className="icon" weight="bold" />
          新增卡片
        </button>
        <button type="button" className="button" disabled={importingOutline} onClick={handleImportFromOutline}>
          <TreeStructure className="icon" />
          从大纲导入
        </button>
      </div>
    </div>
  );
}

/** The large editor of a card, and the form that makes a document of cards. */
function CardDialogs() {
  // Only the id is kept and the card is looked up in the store, so the editor receives each new
  // state of it. If the card is no longer in the store, the editor disappears although the id is
  // still set.
  const detailCardId = useStorylineCanvasState((state) => state.detailCardId);
  const exportDocTarget = useStorylineCanvasState((state) => state.exportDocTarget);
  const detailCard = useCardStore(({ cards }) => cards.find(({ id }) => id === detailCardId));
  // The step from the editor to the export form clears one field and sets the other in a single
  // call, so there is no render with both dialogs or with neither.
  const { setState } = useStorylineCanvasState;
  return (
    <>
      {detailCard && (
        <CardDetailEditorModal
          key={detailCard.id}
          card={detailCard}
          onClose={() => setState({ detailCardId: null })}
          onRequestExportToMd={(target) => setState({ detailCardId: null, exportDocTarget: target })}
        />
      )}
      {exportDocTarget && (
        <ExportCardToDocModal target={exportDocTarget} onClose={() => setState({ exportDocTarget: null })} />
      )}
    </>
  );
}
