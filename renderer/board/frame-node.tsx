import { type NodeProps, NodeResizer, useOnViewportChange } from '@xyflow/react';
import { type CSSProperties, memo, useEffect, useRef, useState } from 'react';
import { Palette } from '#icon/Palette';
import { Trash } from '#icon/Trash';
import { CARD_PALETTE_NAMES } from '../cards/card-colors';
import { ColorDots } from '../controls/fields/color-dots';
import { IconButton } from '../controls/icon-button';
import { Floating } from '../controls/menus/floating';
import { type StoryFrameNode as FrameNode, useStorylineCanvasState } from './canvas-state';
import { handleDeleteFrame, handleResizeFrameEnd, handleUpdateFrame } from './frame-edge-actions';
import { NameField } from './name-field';
import { wholeBox } from './sticky-card-node';

/** A titled area behind the cards. Only its head and its edges can be grasped; the rest belongs to what lies in it. */
export const StoryFrameNode = memo(
  function StoryFrameNode({ id, data: { title, color }, selected }: NodeProps<FrameNode>) {
    const [isRenaming, setIsRenaming] = useRenaming(id);
    const rename = (written: string) => {
      setIsRenaming(false);
      const name = written.trim();
      if (name && name !== title) handleUpdateFrame(id, { title: name });
    };
    return (
      <section className="frame" aria-label={title} style={{ '--note': `var(--note-${color})` } as CSSProperties}>
        {GRIPS.map((side) => (
          <i key={side} className={`frame-grip is-${side}`} />
        ))}
        <header className="frame-grip" title="拖动标题栏或边框可连同框内卡片一起移动 · 双击标题改名">
          {isRenaming ? (
            <NameField className="nodrag nopan" name={title} aria-label="画框名称" onClose={rename} />
          ) : (
            // biome-ignore lint/a11y/noStaticElementInteractions: the frame's menu renames it too.
            <b
              className="cut"
              onDoubleClick={(event) => {
                event.stopPropagation();
                setIsRenaming(true);
              }}
            >
              {title}
            </b>
          )}
          <ColorButton id={id} color={color} />
          <IconButton
            className="tool nodrag"
            icon={Trash}
            title="删除画框（保留框内卡片）"
            aria-label="删除画框"
            onClick={(event) => {
              event.stopPropagation();
              handleDeleteFrame(id);
            }}
          />
        </header>
        {selected && (
          <NodeResizer
            minWidth={200}
            minHeight={140}
            onResizeEnd={(_, box) => handleResizeFrameEnd(id, ...wholeBox(box))}
          />
        )}
      </section>
    );
  },
  (before, after) => before.data === after.data && before.selected === after.selected,
);

const GRIPS = ['top', 'right', 'bottom', 'left'];

/** Renaming begins with a double click, and whenever it was asked for since the frame was first drawn. */
function useRenaming(id: string) {
  const [isRenaming, setIsRenaming] = useState(false);
  const asked = useStorylineCanvasState((state) => state.renameFrameSignalById[id] ?? 0);
  const answered = useRef(asked);
  useEffect(() => {
    if (asked > answered.current) setIsRenaming(true);
    answered.current = asked;
  }, [asked]);
  return [isRenaming, setIsRenaming] as const;
}

function ColorButton({ id, color }: { id: string; color: FrameNode['data']['color'] }) {
  const [isOpen, setIsOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it keeps the clicks of its buttons from the canvas.
    <span className="frame-color nodrag" onClick={(event) => event.stopPropagation()}>
      <IconButton
        ref={button}
        icon={Palette}
        title="切换画框色标"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      />
      {isOpen && <Colors id={id} color={color} opener={button.current!} onClose={() => setIsOpen(false)} />}
    </span>
  );
}

interface ColorsProps {
  id: string;
  color: FrameNode['data']['color'];
  opener: HTMLButtonElement;
  onClose: () => void;
}

/** Lies above the cards in the frame, and is as large as ever when the frame is seen from afar. */
function Colors({ id, color, opener, onClose }: ColorsProps) {
  const popover = useRef<HTMLDivElement>(null);
  const leave = () => {
    opener.focus();
    onClose();
  };
  useOnViewportChange({ onStart: onClose });
  useEffect(() => popover.current?.querySelector<HTMLElement>(':checked')?.focus(), []);
  return (
    <Floating
      ref={popover}
      opener={opener}
      onClose={onClose}
      className="popover frame-colors"
      // The arrow keys go through the colours, which count as clicks without a button.
      onClick={({ detail }) => detail > 0 && leave()}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' && event.key !== 'Tab') return;
        event.preventDefault();
        leave();
      }}
    >
      <ColorDots
        label="画框色标"
        value={color}
        nameOf={(each) => CARD_PALETTE_NAMES[each]}
        onPick={(each) => handleUpdateFrame(id, { color: each })}
      />
    </Floating>
  );
}
