import type { Icon, IconWeight } from '@phosphor-icons/react';
import { Book } from '#icon/Book';
import { Compass } from '#icon/Compass';
import { Feather } from '#icon/Feather';
import { SlidersHorizontal } from '#icon/SlidersHorizontal';
import { Sparkle } from '#icon/Sparkle';
import { Stethoscope } from '#icon/Stethoscope';
import { TreeStructure } from '#icon/TreeStructure';
import { Users } from '#icon/Users';
import type { ModeSpec } from '#shared/records/assistant';

/** The icons among which the writer chooses for a creation mode, in this order. */
export const ASSISTANT_MODE_ICON_OPTIONS: readonly { id: ModeSpec['icon']; label: string; glyph: Icon }[] = [
  { id: 'sparkle', label: '灵光', glyph: Sparkle },
  { id: 'compass', label: '指南针', glyph: Compass },
  { id: 'tree', label: '结构树', glyph: TreeStructure },
  { id: 'users', label: '人物', glyph: Users },
  { id: 'stethoscope', label: '诊断', glyph: Stethoscope },
  { id: 'feather', label: '羽毛笔', glyph: Feather },
  { id: 'book', label: '书卷', glyph: Book },
  { id: 'sliders', label: '自定义', glyph: SlidersHorizontal },
];

interface AssistantModeIconGlyphProps {
  /** Of no mode, and of one that is not in the table, the sparkle is drawn. */
  icon?: string;
  size?: number;
  weight?: IconWeight;
}

export function AssistantModeIconGlyph({ icon, size = 13, weight = 'regular' }: AssistantModeIconGlyphProps) {
  const Glyph = ASSISTANT_MODE_ICON_OPTIONS.find(({ id }) => id === icon)?.glyph ?? Sparkle;
  return <Glyph className="icon" style={{ width: size, height: size }} weight={weight} aria-hidden="true" />;
}
