import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from 'react';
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
import { moveInMenu } from '../../controls/arrow-keys';
import { useDismissal } from '../../controls/menus/dismissal';
import { Floating } from '../../controls/menus/floating';
import { computeCursorContextMenuPosition } from '../../editor/floating-places';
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

type TargetOf<Kind> = Extract<CanvasContextTarget, { kind: Kind }>;

/** What can be done where the canvas was pressed with the right button. It closes as soon as one does anything else. */
export function WhiteboardContextMenu({ target }: { target: CanvasContextTarget }) {
  const canvas = document.querySelector<HTMLElement>('.story-canvas')!;
  const [opener] = useState(() => document.activeElement);
  const menu = useRef<HTMLDivElement>(null);
  useDismissal(
    true,
    () => [menu.current],
    (by) => leave(by === 'escape'),
  );
  useEffect(() => {
    const listening = new AbortController();
    for (const event of ['resize', 'blur']) window.addEventListener(event, closeContextMenu, listening);
    return () => listening.abort();
  }, []);
  useEffect(() => menu.current?.querySelector<HTMLElement>('.menu-item')?.focus(), []);

  function leave(takesKeys = true): void {
    closeContextMenu();
    const back = opener instanceof HTMLElement && canvas.contains(opener) ? opener : canvas;
    if (takesKeys) back.focus({ preventScroll: true });
  }

  return (
    <Floating
      ref={menu}
      near={canvas}
      place={(size, viewport) => computeCursorContextMenuPosition(target.screenPos, size, viewport)}
      role="menu"
      aria-label="白板右键菜单"
      tabIndex={-1}
      className="menu board-menu"
      onContextMenu={(event) => event.preventDefault()}
      onKeyDown={(event) => moveInMenu(event, leave)}
      onClick={({ target }) => (target as Element).closest('[role^=menuitem]') && leave()}
    >
      {target.kind === 'pane' && <PaneItems {...target} />}
      {target.kind === 'card' && <CardItems {...target} />}
      {target.kind === 'frame' && <FrameItems {...target} />}
    </Floating>
  );
}

function PaneItems({ flowPos }: TargetOf<'pane'>) {
  const importingOutline = useStorylineCanvasState((state) => state.importingOutline);
  return (
    <>
      <Item icon={<Plus className="icon" />} onClick={() => void createCardAt(flowPos)}>
        在此处新建卡片
      </Item>
      <Item icon={<BoundingBox className="icon" />} onClick={() => createFrameAt(flowPos)}>
        在此处新建画框
      </Item>
      <div className="menu-line" />
      <Item
        icon={<TreeStructure className="icon" />}
        disabled={importingOutline}
        onClick={() => void handleImportFromOutline()}
      >
        {importingOutline ? '正在导入大纲…' : '从大纲导入卡片链'}
      </Item>
      <Item icon={<CornersOut className="icon" />} onClick={fitStoryView}>
        适应视图
      </Item>
    </>
  );
}

function CardItems({ card, placementId, selectedPlacementIds: ids }: TargetOf<'card'>) {
  return (
    <>
      {card && <PresentCardItems card={card} placementId={placementId} ids={ids} />}
      <Item icon={<X className="icon" />} danger onClick={() => handleRemovePlacement(placementId)}>
        从白板移出
      </Item>
    </>
  );
}

function PresentCardItems({ card, placementId, ids }: { card: BookCard; placementId: string; ids: string[] }) {
  const isPopout = useStorylineCanvasState((state) => state.isPopout);
  const isPinned = useCardStore((state) => state.floatingCardIds.includes(card.id));
  return (
    <>
      <Item icon={<PencilSimple className="icon" />} onClick={() => handleStartInlineEdit(placementId)}>
        原位编辑内容
      </Item>
      <Item icon={<ArrowsOutSimple className="icon" />} onClick={() => handleOpenDetailModal(placementId)}>
        展开详情编辑
      </Item>
      <Colors
        label="切换颜色"
        group="切换卡片颜色"
        prefix="颜色"
        value={card.color}
        onPick={(color) => void handleChangeCardColor(card.id, color)}
      />
      {!isPopout && (
        <Item
          icon={<PushPin className="icon" weight={isPinned ? 'fill' : 'regular'} />}
          onClick={() => handlePinCard(card.id)}
        >
          {isPinned ? '取消悬浮便签' : '钉为悬浮便签'}
        </Item>
      )}
      {ids.length >= 2 ? (
        <>
          <Item icon={<StackPlus className="icon" />} onClick={() => void handleExportToCard(ids)}>
            汇总为新卡片 ({ids.length})
          </Item>
          <Item icon={<FileText className="icon" />} onClick={() => handleExportToMd(ids)}>
            导出为文档 (.md) ({ids.length})
          </Item>
        </>
      ) : (
        <Item icon={<FileText className="icon" />} onClick={() => handleExportSingleCardToMd(card.id)}>
          导出为文档 (.md)
        </Item>
      )}
      <div className="menu-line" />
    </>
  );
}

const FrameItems = ({ frame }: TargetOf<'frame'>) => (
  <>
    <Item icon={<PencilSimple className="icon" />} onClick={() => handleRenameFrame(frame)}>
      重命名画框
    </Item>
    <Colors
      label="切换色标"
      group="切换画框色标"
      prefix="色标"
      value={frame.color ?? 'gray'}
      onPick={(color) => handleUpdateFrame(frame.id, { color })}
    />
    <div className="menu-line" />
    <Item icon={<Trash className="icon" />} danger onClick={() => handleDeleteFrame(frame.id)}>
      删除画框（保留框内卡片）
    </Item>
  </>
);

interface ItemProps {
  icon: ReactNode;
  danger?: boolean;
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
}

const Item = ({ icon, danger, children, ...button }: ItemProps) => (
  <button type="button" role="menuitem" tabIndex={-1} className={`menu-item ${danger ? 'is-danger' : ''}`} {...button}>
    {icon}
    <span className="cut">{children}</span>
  </button>
);

interface ColorsProps {
  label: string;
  group: string;
  /** Stands before each colour's accessible name. */
  prefix: string;
  value: BookCardColor;
  onPick: (color: BookCardColor) => void;
}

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
