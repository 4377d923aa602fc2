/*
 * Draws one placement of a card as a React Flow node, with one of three faces: a notice when the
 * card is missing, input fields while it is edited in place, and the readable card otherwise.
 * Which face shows follows from `data`, so a double click does not switch it here: it calls
 * handleStartInlineEdit, and the fields appear when `data` comes back with `isInlineEditing`. Both
 * card faces share CardTools, and changes go out through the card actions by placement id, except
 * pinning, which goes by card id.
 */
import { Handle, type NodeProps, NodeResizer, Position, type ResizeParams } from '@xyflow/react';
import { type CSSProperties, type MouseEvent, memo, type ReactNode, useState } from 'react';
import { ArrowsOutSimple } from '#icon/ArrowsOutSimple';
import { PencilSimple } from '#icon/PencilSimple';
import { PushPin } from '#icon/PushPin';
import { X } from '#icon/X';
import { type BookCard, MAX_CARD_CONTENT_CHARS, MAX_CARD_TITLE_CHARS } from '#shared/records/cards';
import { linkedRelPath, openBoardLinkedFile } from '../cards/linked-documents';
import { IconButton } from '../controls/icon-button';
import { isBoardWindow, useBoardStore } from '../state/board-store';
import { useCardStore } from '../state/card-store';
import { type StickyCardNode, useStorylineCanvasState } from './canvas-state';
import {
  handleOpenDetailModal,
  handlePinCard,
  handleRemovePlacement,
  handleResizeCardEnd,
  handleStartInlineEdit,
} from './card-actions';
import { MISSING_CARD } from './flow-graph';
import { useStickyCardInlineEdit } from './inline-edit';
import { StickyStoryCardFooter } from './sticky-card-footer';

type Part = 'title' | 'body';

/** A card on the board. It is drawn again when it shows something else, not when it only moves. */
export const StickyStoryCardNode = memo(
  function StickyStoryCardNode({ id, data, selected }: NodeProps<StickyCardNode>) {
    // Whatever is drawn must come from `data` or `selected`, because the comparison below looks at
    // nothing else. `data` is compared by identity, so a change made inside the same object would
    // not show.
    const { card, isActiveFile, isInlineEditing } = data;
    // Kept here and not in ShownCard, which is unmounted when WrittenCard takes its place.
    const [prefers, prefer] = useState<Part>('body');
    const startEditing = (part: Part) => {
      // Set before editing starts, so that WrittenCard has the right part from its first render.
      prefer(part);
      handleStartInlineEdit(id);
    };
    const state = `${isActiveFile ? 'is-active' : ''} ${isInlineEditing ? 'is-editing' : ''}`;

    return (
      <>
        <article
          className={`sticky ${state}`}
          style={{ '--note': `var(--note-${card?.color ?? 'gray'})` } as CSSProperties}
        >
          {!card && <MissingCard id={id} />}
          {card && isInlineEditing && <WrittenCard key={card.id} id={id} card={card} prefers={prefers} />}
          {card && !isInlineEditing && (
            <ShownCard id={id} {...data} card={card} selected={selected} onEdit={startEditing} />
          )}
        </article>
        {selected && <Resizer id={id} />}
        <CardHandles />
      </>
    );
  },
  (before, after) => before.data === after.data && before.selected === after.selected,
);

/**
 * The card is required here, while in the node's data it can be missing.
 */
interface ShownCardProps extends Omit<StickyCardNode['data'], 'card'> {
  id: string;
  card: BookCard;
  selected: boolean;
  onEdit: (part: Part) => void;
}

/**
 * `wasHovered` does not go back to false, so the tools stay once the pointer has been over the
 * card. After an edit this face is mounted anew and starts without them.
 */
function ShownCard({ id, card, docPreview, isBrokenLink, selected, onEdit }: ShownCardProps) {
  // A thousand cards open sooner without the buttons that nobody sees.
  const [wasHovered, setWasHovered] = useState(false);
  // A broken link counts as no link, so a double click then edits the card instead of opening a
  // document.
  const linked = isBrokenLink ? undefined : linkedRelPath(card.origin);
  // Content of nothing but spaces is trimmed to an empty string and gives way to the preview, then
  // to the placeholder.
  const text = card.content.trim() || docPreview?.trim();
  const openOrEdit = (event: MouseEvent) => {
    // The canvas has a double-click handler of its own further up, which would otherwise run as
    // well.
    event.stopPropagation();
    if (linked) void openBoardLinkedFile(linked);
    else onEdit((event.target as Element).closest('h4') ? 'title' : 'body');
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons do the same for the keyboard.
    <div
      className="sticky-face"
      title={linked ? `双击打开 ${linked}` : `${card.title}（双击原位编辑）`}
      onPointerEnter={() => setWasHovered(true)}
      onDoubleClick={openOrEdit}
    >
      <h4>{card.title}</h4>
      {(selected || wasHovered) && (
        <CardTools id={id} card={card} onExpand={() => handleOpenDetailModal(id)}>
          <IconButton icon={PencilSimple} title="原位编辑" onClick={() => onEdit('body')} />
        </CardTools>
      )}
      <p className={text ? '' : 'is-blank'}>{text || '双击直接输入内容…'}</p>
      <StickyStoryCardFooter
        origin={card.origin}
        isBrokenLink={isBrokenLink}
        onBrokenLinkClick={() => handleOpenDetailModal(id)}
      />
    </div>
  );
}

/**
 * Rendered with the card's id as key, so a different card under the same placement gets a fresh
 * draft and not the text typed for the last one.
 */
function WrittenCard({ id, card, prefers }: { id: string; card: BookCard; prefers: Part }) {
  const edit = useStickyCardInlineEdit(id, card, prefers);
  const expand = () => {
    // What was typed is committed first, before the modal opens on the same placement.
    edit.commit();
    handleOpenDetailModal(id);
  };
  return (
    <div className="sticky-face nodrag nopan nowheel" {...edit.container}>
      <input
        ref={edit.titleField}
        value={edit.title}
        placeholder="卡片标题…"
        aria-label="卡片标题"
        maxLength={MAX_CARD_TITLE_CHARS}
        onChange={({ target }) => edit.draft.type({ title: target.value })}
      />
      <CardTools id={id} card={card} onExpand={expand} onRemove={edit.cancel} />
      <textarea
        ref={edit.bodyField}
        value={edit.content}
        placeholder="输入内容…（Ctrl/Cmd+Enter 保存，Esc 取消）"
        aria-label="卡片内容"
        maxLength={MAX_CARD_CONTENT_CHARS}
        onChange={({ target }) => edit.draft.type({ content: target.value })}
      />
    </div>
  );
}

interface CardToolsProps {
  id: string;
  card: BookCard;
  onExpand: () => void;
  /** Called before the card is removed from the board. */
  onRemove?: () => void;
  children?: ReactNode;
}

function CardTools({ id, card, onExpand, onRemove, children }: CardToolsProps) {
  const isPopout = useBoardStore(isBoardWindow);
  // The selector gives a boolean, so pinning some other card does not draw this one again.
  const isPinned = useCardStore((state) => state.floatingCardIds.includes(card.id));
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it keeps the clicks of its buttons from the canvas.
    <div className="sticky-tools nodrag" onClick={(event) => event.stopPropagation()}>
      {children}
      <IconButton icon={ArrowsOutSimple} title="展开编辑" onClick={onExpand} />
      {!isPopout && (
        <IconButton
          icon={PushPin}
          weight={isPinned ? 'fill' : 'regular'}
          title={isPinned ? '取消置顶悬浮便签' : '钉为悬浮便签'}
          aria-pressed={isPinned}
          onClick={() => handlePinCard(card.id)}
        />
      )}
      <IconButton
        icon={X}
        title="从当前画布移除（不删除卡片盒原件）"
        aria-label="从当前画布移除"
        onClick={() => {
          // While editing, this is `edit.cancel`: the draft is ended while its placement is still
          // on the board.
          onRemove?.();
          handleRemovePlacement(id);
        }}
      />
    </div>
  );
}

const MissingCard = ({ id }: { id: string }) => (
  <div className="sticky-face">
    <h4>{MISSING_CARD}</h4>
    <div className="sticky-tools nodrag">
      <IconButton icon={X} title="从画布移除" onClick={() => handleRemovePlacement(id)} />
    </div>
    <p className="is-blank">原卡片可能已被删除，可点击右上角移除此占位节点。</p>
  </div>
);

/**
 * The side names double as handle ids, so a line can say which side it is tied to. Every handle is
 * a source, and two sources can be joined only because the canvas uses ConnectionMode.Loose.
 */
const SIDES = Object.values(Position);

/** Where lines begin and end. Each side takes both. */
const CardHandles = memo(() => SIDES.map((side) => <Handle key={side} id={side} type="source" position={side} />));

/** For a card that is selected alone. */
function Resizer({ id }: { id: string }) {
  // Compared inside the selector, so the resizer is drawn again only when the answer flips, not at
  // each change of the selection.
  const isOneOfSeveral = useStorylineCanvasState((state) => state.selectedPlacementIds.length > 1);
  if (isOneOfSeveral) return null;
  return (
    <NodeResizer
      minWidth={150}
      minHeight={120}
      maxWidth={480}
      maxHeight={420}
      onResizeEnd={(_, box) => handleResizeCardEnd(id, ...wholeBox(box))}
    />
  );
}

/**
 * The order must match the arguments of handleResizeCardEnd, into which the tuple is spread. x and
 * y belong to it because pulling at the left or top edge also moves the card. A width of 200.4 at
 * x 31.7 becomes 200 at 32.
 */
export const wholeBox = ({ width, height, x, y }: ResizeParams) =>
  [Math.round(width), Math.round(height), Math.round(x), Math.round(y)] as const;
