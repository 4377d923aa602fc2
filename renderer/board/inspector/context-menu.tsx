/*
 * Draws the menu for one target on the canvas and hands each choice to the board's handlers. The
 * `kind` of the target picks the group of items: empty canvas, card or frame. The groups take ids
 * and positions from the target, and read from the stores only what can change while the menu is
 * open, such as a running import or a pinned card. A click first runs the handler of its item,
 * then bubbles up to the menu, which closes.
 */
import { type CSSProperties, useState } from 'react';
import { ArrowsOutSimple } from '#icon/ArrowsOutSimple';
import { BoundingBox } from '#icon/BoundingBox';
import { CornersOut } from '#icon/CornersOut';
import { FileText } from '#icon/FileText';
import { PencilSimple } from '#icon/PencilSimple';
import { Plus } from '#icon/Plus';
import { PushPin } from '#icon/PushPin';
import { StackPlus } from '#icon/StackPlus';
import { Trash } from '#icon/Trash';
import { TreeStructure } from '#icon/TreeStructure';
import { X } from '#icon/X';
import { BOOK_CARD_COLORS, type BookCard, type BookCardColor } from '#shared/records/cards';
import { CARD_PALETTE_NAMES } from '../../cards/card-colors';
import { Menu, MenuItem } from '../../controls/menus/menu';
import { atPointer } from '../../controls/menus/places';
import { isBoardWindow, useBoardStore } from '../../state/board-store';
import { useCardStore } from '../../state/card-store';
import { closeContextMenu } from '../canvas-events';
import { type CanvasContextTarget, fitStoryView, useStorylineCanvasState } from '../canvas-state';
import {
  handleExportSingleCardToMd,
  handleExportToCard,
  handleExportToMd,
  handleImportFromOutline,
} from '../canvas-transfer';
import {
  createCardAt,
  handleChangeCardColor,
  handleOpenDetailModal,
  handlePinCard,
  handleRemovePlacement,
  handleStartInlineEdit,
} from '../card-actions';
import { createFrameAt, handleDeleteFrame, handleRenameFrame, handleUpdateFrame } from '../frame-edge-actions';

/**
 * Narrows the union to the member with this `kind`, so each group of items can destructure the
 * fields that only its own target has.
 */
type TargetOf<Kind> = Extract<CanvasContextTarget, { kind: Kind }>;

/** What can be done where the canvas was pressed with the right button. It closes as soon as one does anything else. */
export function WhiteboardContextMenu({ target }: { target: CanvasContextTarget }) {
  // The initializer runs once, at the first render, so later renders keep this element even when
  // the focus has moved on. If nothing inside the canvas has the focus, the canvas itself is
  // taken. An element with the class `story-canvas` must be in the document by then.
  const [back] = useState(() => {
    const canvas = document.querySelector<HTMLElement>('.story-canvas')!;
    return canvas.querySelector<HTMLElement>(':focus') ?? canvas;
  });
  // The test `^=menuitem` matches the start of the role, so it also takes in `menuitemradio`, the
  // role of the colour buttons. A click on a dividing line or on the word beside the colours finds
  // no such element and leaves the menu open.
  return (
    <Menu
      place={atPointer(target.screenPos)}
      back={back}
      onClose={closeContextMenu}
      aria-label="白板右键菜单"
      className="board-menu"
      onClick={({ target }) => (target as Element).closest('[role^=menuitem]') && closeContextMenu()}
    >
      {target.kind === 'pane' && <PaneItems {...target} />}
      {target.kind === 'card' && <CardItems {...target} />}
      {target.kind === 'frame' && <FrameItems {...target} />}
    </Menu>
  );
}

/**
 * The new card or frame is put at `flowPos`, the place on the canvas, while the menu itself stands
 * at `screenPos`. During an import the outline item is disabled and says so, which keeps a second
 * import from being started here.
 */
function PaneItems({ flowPos }: TargetOf<'pane'>) {
  const importingOutline = useStorylineCanvasState((state) => state.importingOutline);
  return (
    <>
      <MenuItem icon={<Plus className="icon" />} label="在此处新建卡片" onClick={() => void createCardAt(flowPos)} />
      <MenuItem icon={<BoundingBox className="icon" />} label="在此处新建画框" onClick={() => createFrameAt(flowPos)} />
      <div className="menu-line" />
      <MenuItem
        icon={<TreeStructure className="icon" />}
        label={importingOutline ? '正在导入大纲…' : '从大纲导入卡片链'}
        disabled={importingOutline}
        onClick={() => void handleImportFromOutline()}
      />
      <MenuItem icon={<CornersOut className="icon" />} label="适应视图" onClick={fitStoryView} />
    </>
  );
}

/**
 * A placement can be there without its card. Then `card` is empty and only the removal is offered,
 * which needs nothing but the placement's id.
 */
function CardItems({ card, placementId, selectedPlacementIds: ids }: TargetOf<'card'>) {
  return (
    <>
      {card && <PresentCardItems card={card} placementId={placementId} ids={ids} />}
      <MenuItem
        icon={<X className="icon" />}
        label="从白板移出"
        danger
        onClick={() => handleRemovePlacement(placementId)}
      />
    </>
  );
}

/**
 * A component of its own, because its hooks need a card that is present. With two or more `ids`
 * the exports work on the whole selection and show its size, so three ids give "(3)". With fewer,
 * the export takes this card by its own id and ignores `ids`.
 */
function PresentCardItems({ card, placementId, ids }: { card: BookCard; placementId: string; ids: string[] }) {
  // In a window of the board the item for pinning is left out.
  const isPopout = useBoardStore(isBoardWindow);
  const isPinned = useCardStore((state) => state.floatingCardIds.includes(card.id));
  return (
    <>
      <MenuItem
        icon={<PencilSimple className="icon" />}
        label="原位编辑内容"
        onClick={() => handleStartInlineEdit(placementId)}
      />
      <MenuItem
        icon={<ArrowsOutSimple className="icon" />}
        label="展开详情编辑"
        onClick={() => handleOpenDetailModal(placementId)}
      />
      <Colors
        label="切换颜色"
        group="切换卡片颜色"
        prefix="颜色"
        value={card.color}
        onPick={(color) => void handleChangeCardColor(card.id, color)}
      />
      {!isPopout && (
        <MenuItem
          icon={<PushPin className="icon" weight={isPinned ? 'fill' : 'regular'} />}
          label={isPinned ? '取消悬浮便签' : '钉为悬浮便签'}
          onClick={() => handlePinCard(card.id)}
        />
      )}
      {ids.length >= 2 ? (
        <>
          <MenuItem
            icon={<StackPlus className="icon" />}
            label={`汇总为新卡片 (${ids.length})`}
            onClick={() => void handleExportToCard(ids)}
          />
          <MenuItem
            icon={<FileText className="icon" />}
            label={`导出为文档 (.md) (${ids.length})`}
            onClick={() => handleExportToMd(ids)}
          />
        </>
      ) : (
        <MenuItem
          icon={<FileText className="icon" />}
          label="导出为文档 (.md)"
          onClick={() => handleExportSingleCardToMd(card.id)}
        />
      )}
      <div className="menu-line" />
    </>
  );
}

/**
 * A frame without a colour has gray checked; nothing is written to it until a colour is picked.
 */
const FrameItems = ({ frame }: TargetOf<'frame'>) => (
  <>
    <MenuItem icon={<PencilSimple className="icon" />} label="重命名画框" onClick={() => handleRenameFrame(frame)} />
    <Colors
      label="切换色标"
      group="切换画框色标"
      prefix="色标"
      value={frame.color ?? 'gray'}
      onPick={(color) => handleUpdateFrame(frame.id, { color })}
    />
    <div className="menu-line" />
    <MenuItem
      icon={<Trash className="icon" />}
      label="删除画框（保留框内卡片）"
      danger
      onClick={() => handleDeleteFrame(frame.id)}
    />
  </>
);

interface ColorsProps {
  /**
   * The visible word before the dots; `group` is what assistive technology reads for the set.
   */
  label: string;
  group: string;
  /** Stands before each colour's accessible name. */
  prefix: string;
  value: BookCardColor;
  /**
   * Also called when the colour that is already checked is clicked.
   */
  onPick: (color: BookCardColor) => void;
}

/**
 * The buttons act as one set of radio items, of which the one equal to `value` is checked.
 * `tabIndex` -1 keeps them out of the Tab order. Each passes its colour to the style sheet through
 * `--colour`: for `blue` that is `var(--note-blue)`. The cast is needed because `CSSProperties`
 * knows no custom properties.
 */
const Colors = ({ label, group, prefix, value, onPick }: ColorsProps) => (
  <div className="board-menu-colours">
    {label}
    {/* biome-ignore lint/a11y/useSemanticElements: a fieldset has no place in a menu. */}
    <div className="colours" role="group" aria-label={group}>
      {BOOK_CARD_COLORS.map((color) => (
        <button
          key={color}
          type="button"
          role="menuitemradio"
          tabIndex={-1}
          className="colour"
          title={CARD_PALETTE_NAMES[color]}
          aria-label={`${prefix}：${CARD_PALETTE_NAMES[color]}`}
          aria-checked={color === value}
          style={{ '--colour': `var(--note-${color})` } as CSSProperties}
          onClick={() => onPick(color)}
        />
      ))}
    </div>
  </div>
);
