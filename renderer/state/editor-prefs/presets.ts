/** The ready-made settings of the manuscript's look, as the settings screens offer them. */

export const EDITOR_COMFORT_PRESETS = {
  compact: {
    label: '紧凑',
    desc: '15.5px · 1.75 行高 · 40字宽',
    fontSize: '15.5px',
    lineHeight: '1.75',
    measure: '40em',
    letterSpacing: '0.01em',
  },
  standard: {
    label: '标准',
    desc: '17px · 1.9 行高 · 36字宽',
    fontSize: '17px',
    lineHeight: '1.9',
    measure: '36em',
    letterSpacing: '0.02em',
  },
  relaxed: {
    label: '宽松',
    desc: '18.5px · 2.05 行高 · 33字宽',
    fontSize: '18.5px',
    lineHeight: '2.05',
    measure: '33em',
    letterSpacing: '0.03em',
  },
} as const;

export const EDITOR_WIDTH_PRESETS = {
  standard: {
    label: '标准',
    desc: '78% · 上限 740px',
    width: 'min(78%, 740px)',
    padX: 'clamp(20px, 3.6vw, 44px)',
    lineWidthPx: 740,
  },
  wide: {
    label: '宽幅（默认）',
    desc: '84% · 上限 920px',
    width: 'min(84%, 920px)',
    padX: 'clamp(24px, 4.5vw, 56px)',
    lineWidthPx: 900,
  },
  full: {
    label: '铺满',
    desc: '100% 全幅舒展',
    width: '100%',
    padX: 'clamp(24px, 4.5vw, 56px)',
    lineWidthPx: 0,
  },
} as const;

const SANS_STACK =
  '"Inter", "Noto Sans SC", "Noto Sans SC Rare", "PingFang SC", "Microsoft YaHei UI", system-ui, sans-serif';

export const EDITOR_FONT_PRESETS = {
  sans: { label: '思源黑体（默认）', desc: '清晰现代开源无衬线黑体', stack: SANS_STACK },
  'lxgw-wenkai': {
    label: '霞鹜文楷',
    desc: '温润书卷手写楷韵',
    stack: '"LXGW WenKai Lite", "LXGW WenKai", "Kaiti SC", "STKaiti", "Noto Serif SC", serif',
  },
  'noto-serif': {
    label: '思源宋体',
    desc: '典雅出版印刷衬线体',
    stack: '"Noto Serif SC", "Noto Serif CJK SC", "Source Han Serif SC", "Songti SC", "Georgia", serif',
  },
  custom: { label: '自定义字体', desc: '填写本机已安装字体名称', stack: SANS_STACK },
} as const;

export type EditorComfort = keyof typeof EDITOR_COMFORT_PRESETS;
export type EditorWidthPreset = keyof typeof EDITOR_WIDTH_PRESETS;
export type EditorFontPreset = keyof typeof EDITOR_FONT_PRESETS;
