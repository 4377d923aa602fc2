/*
 * Chooses one bar from the state of the canvas: for a line, for a frame, or for a selection of
 * cards. The state holds only ids, and the line or frame is looked up in the shown page at each
 * render, so a bar disappears with its item. The panels keep no data of their own except a label
 * that is being typed, which `CommitInput` holds until it is left. Changes go out through the
 * handlers and come back as new props.
 */
import { BoundingBox } from '#icon/BoundingBox';
import { FileText } from '#icon/FileText';
import { StackPlus } from '#icon/StackPlus';
import { Trash } from '#icon/Trash';
import { X } from '#icon/X';
import type { BoardFrame, StoryEdge } from '#shared/records/board';
import { CARD_PALETTE_NAMES } from '../../cards/card-colors';
import { ColorDots } from '../../controls/fields/color-dots';
import { SwitchToggle } from '../../controls/fields/switches';
import { IconButton } from '../../controls/icon-button';
import { focusItem } from '../canvas-keys';
import { useShownPage, useStorylineCanvasState } from '../canvas-state';
import { handleExportToCard, handleExportToMd } from '../canvas-transfer';
import { handleRemoveSelectedPlacements } from '../card-actions';
import {
  handleDeleteEdge,
  handleDeleteFrame,
  handleUpdateEdge,
  handleUpdateFrame,
  handleWrapSelectedInFrame,
} from '../frame-edge-actions';
import { CommitInput } from './commit-input';

/** A bar at the foot of the canvas with what can be done to the clicked line or frame, or to several cards. */
export function StoryNodeInspector() {
  // The order of the checks decides: a line goes before a frame, and a frame before the selection.
  // An id that is not on the shown page finds nothing, and the next check has its turn.
  const page = useShownPage();
  const editingEdgeId = useStorylineCanvasState((state) => state.editingEdgeId);
  const editingFrameId = useStorylineCanvasState((state) => state.editingFrameId);
  const selectedPlacementIds = useStorylineCanvasState((state) => state.selectedPlacementIds);
  const edge = page?.edges.find(({ id }) => id === editingEdgeId);
  const frame = page?.frames.find(({ id }) => id === editingFrameId);
  // The key gives each line its own `CommitInput`. When another line is clicked, the old field
  // unmounts and commits its text to the old line; without the key, the draft would carry over to
  // the new one.
  if (edge) return <EdgePanel key={edge.id} edge={edge} pageId={page!.id} />;
  if (frame) return <FramePanel frame={frame} />;
  return selectedPlacementIds.length >= 2 && <SelectionBar ids={selectedPlacementIds} />;
}

/** The focus returns to the item that the bar was opened for. */
const Close = ({ title, id }: { title: string; id: string }) => (
  <IconButton
    icon={X}
    title={title}
    onClick={() => {
      // Read at the click through `getState`, so the button does not render again with each change
      // of the canvas.
      useStorylineCanvasState.getState().clearSelectionAndInspector();
      focusItem(id);
    }}
  />
);

/**
 * `ids` must not be empty, as the closing button returns the focus to the first of them. The
 * inspector shows this bar from two cards on.
 */
const SelectionBar = ({ ids }: { ids: readonly string[] }) => (
  <section className="inspector is-pill" aria-label="所选卡片">
    <b>已选 {ids.length} 张卡片</b>
    <button type="button" className="button is-primary" onClick={() => void handleExportToCard(ids)}>
      <StackPlus className="icon" />
      汇总为新卡片
    </button>
    <button type="button" className="tool" title="导出为文档 (.md)" onClick={() => handleExportToMd(ids)}>
      <FileText className="icon" />
      <span className="word">导出为文档 (.md)</span>
    </button>
    <button type="button" className="tool" title="打包成画框" onClick={handleWrapSelectedInFrame}>
      <BoundingBox className="icon" />
      <span className="word">打包成画框</span>
    </button>
    <button
      type="button"
      className="tool is-danger"
      title="从画布移除选中的节点（保留卡片盒原件）"
      onClick={() => handleRemoveSelectedPlacements()}
    >
      <Trash className="icon" />
      <span className="word">删除</span>
    </button>
    <Close title="取消选择" id={ids[0]!} />
  </section>
);

/**
 * Each change sends the whole line with one field replaced, so the other fields stay as they are.
 * The text is trimmed only here, after `CommitInput` has compared it: "因果 " typed over "因果" counts
 * as changed and is sent as "因果". `pageId` goes along because the field also commits while it
 * unmounts, and by then another page may be shown.
 */
const EdgePanel = ({ edge, pageId }: { edge: StoryEdge; pageId: string }) => (
  <section className="inspector" aria-label="连线">
    <label>
      <span className="word">连线注释</span>
      <CommitInput
        value={edge.label ?? ''}
        placeholder="因果 / 转折 / 伏笔…"
        ariaLabel="连线注释"
        onCommit={(text) => handleUpdateEdge({ ...edge, label: text.trim() }, pageId)}
        onDone={() => focusItem(edge.id)}
      />
    </label>
    <label>
      <SwitchToggle
        size="sm"
        checked={edge.dashed ?? false}
        onChange={(dashed) => handleUpdateEdge({ ...edge, dashed }, pageId)}
      />
      虚线暗线
    </label>
    <button type="button" className="tool is-danger" title="删除连线" onClick={() => handleDeleteEdge(edge.id)}>
      <Trash className="icon" />
      <span className="word">删除连线</span>
    </button>
    <Close title="收起" id={edge.id} />
  </section>
);

/**
 * Unlike the panel of a line, it sends only the id and the changed field. A missing colour is
 * shown as gray.
 */
const FramePanel = ({ frame: { id, title, color = 'gray' } }: { frame: BoardFrame }) => (
  <section className="inspector" aria-label="画框">
    <b className="cut" title={title}>
      {title}
    </b>
    <ColorDots
      label="画框色标"
      value={color}
      nameOf={(each) => CARD_PALETTE_NAMES[each]}
      onPick={(each) => handleUpdateFrame(id, { color: each })}
    />
    <button
      type="button"
      className="tool is-danger"
      title="仅删除背景画框，保留框内所有卡片"
      onClick={() => handleDeleteFrame(id)}
    >
      <Trash className="icon" />
      <span className="word">删除画框</span>
    </button>
    <Close title="收起" id={id} />
  </section>
);
