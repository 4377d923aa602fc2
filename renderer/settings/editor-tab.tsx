/*
 * Shows the appearance settings of the manuscript: presets first, then single values, then the
 * section with the expansion rules. Presets and single values read the same preferences store and
 * write through its setters, keeping no copy here, so a change made in one section reaches the
 * other through the store. Choices draws a group of exclusive options from a table and an order,
 * while Stepper joins a slider with a minus and a plus button. For the line width, 0 is a special
 * value meaning the full width, and the code around it translates between 0 and the slider's
 * scale.
 */
import './rows.css';
import { type ReactNode, useId } from 'react';
import { Minus } from '#icon/Minus';
import { Plus } from '#icon/Plus';
import { Choice, ChoiceGroup } from '../controls/fields/choices';
import { Slider } from '../controls/fields/slider';
import { SwitchToggle } from '../controls/fields/switches';
import { GroupHead } from '../controls/group-head';
import { IconButton } from '../controls/icon-button';
import {
  EDITOR_COMFORT_PRESETS,
  EDITOR_FONT_PRESETS,
  EDITOR_WIDTH_PRESETS,
  type EditorComfort,
  type EditorFontPreset,
  type EditorGridLines,
  type EditorWidthPreset,
  useEditorPrefsStore,
} from '../state/editor-prefs';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { ExpansionPromptRulesSection } from './expansion-rules';

/**
 * The Record type demands a label for every grid value, so a new one fails to compile until it is
 * named here.
 */
const GRID_LINE_OPTIONS: Record<EditorGridLines, { label: string }> = {
  none: { label: '无横线' },
  dashed: { label: '虚线稿纸' },
  solid: { label: '实线稿纸' },
};

/**
 * Upper end of the slider, and also the place where full width is drawn, since 0 has no position
 * of its own on it.
 */
const WIDEST = 1200;
const NARROWEST = 560;
/**
 * Used when full width is switched off. The earlier width is not known any more, because 0 was
 * stored over it.
 */
const USUAL_WIDTH = 900;

/** How the manuscript looks, and how passages grow in it. Every change shows in the open chapter at once. */
export function EditorExpansionTab() {
  return (
    <div className="settings-page">
      <Paper />
      <FineTuning />
      <ExpansionPromptRulesSection />
    </div>
  );
}

/**
 * Puts the description in view beside the label; Choices sets it as the tooltip as well.
 */
const withNote = ({ label, desc }: { label: string; desc: string }) => (
  <>
    {label}
    <small>（{desc}）</small>
  </>
);

/**
 * The type parameter ties the table, the order, the chosen value and the callback to one set of
 * values, so options of different settings cannot be mixed.
 */
interface ChoicesProps<Value extends string> {
  label: string;
  options: Record<Value, { label: string; desc?: string }>;
  /** The order in which the options are shown. */
  order: readonly Value[];
  chosen: Value;
  onChoose(value: Value): void;
  /**
   * Without it the bare label is shown, centred. It gets desc as a string in every case, empty
   * where the option has none.
   */
  draw?(option: { label: string; desc: string }): ReactNode;
  className?: string;
}

/**
 * Only values named in order are shown. One that is in options but not in order is left out
 * without an error.
 */
const Choices = <Value extends string>({ label, options, order, chosen, ...props }: ChoicesProps<Value>) => (
  <ChoiceGroup label={label} className={`themes ${props.className ?? 'is-wide'}`}>
    {order.map((value) => {
      // The empty default spares draw a check, and turning it back into undefined below omits the
      // tooltip. The grid options, which have no description, take this path.
      const { label: text, desc = '' } = options[value];
      return (
        <Choice
          key={value}
          title={desc || undefined}
          className={props.draw ? '' : 'is-centred'}
          isChosen={value === chosen}
          onChoose={() => props.onChoose(value)}
        >
          {props.draw?.({ label: text, desc }) ?? text}
        </Choice>
      );
    })}
  </ChoiceGroup>
);

/**
 * These arrays set what is offered and in which order. The compiler does not notice a value
 * missing from them, so a new preset has to be added here by hand before it can be chosen.
 */
const COMFORTS: EditorComfort[] = ['compact', 'standard', 'relaxed'];
const WIDTHS: EditorWidthPreset[] = ['standard', 'wide', 'full'];
/**
 * Choosing 'custom' also brings up the text field for a font name in Paper.
 */
const FONTS: EditorFontPreset[] = ['sans', 'lxgw-wenkai', 'noto-serif', 'custom'];
const GRIDS: EditorGridLines[] = ['none', 'dashed', 'solid'];

function Paper() {
  // Taken without a selector, so any changed preference renders the section again.
  const prefs = useEditorPrefsStore();
  return (
    <section>
      <GroupHead title="稿纸排版舒适度" note="调整中央稿纸的字号、行距、字距与行宽。" />
      <Choices
        label="稿纸排版舒适度"
        options={EDITOR_COMFORT_PRESETS}
        order={COMFORTS}
        chosen={prefs.editorComfort}
        onChoose={prefs.setEditorComfort}
        draw={withNote}
      />
      <div className="field">
        <span className="field-label">稿纸版幅宽窄</span>
        <Choices
          label="稿纸版幅宽窄"
          options={EDITOR_WIDTH_PRESETS}
          order={WIDTHS}
          chosen={prefs.editorWidthPreset}
          onChoose={prefs.setEditorWidthPreset}
          draw={withNote}
        />
      </div>
      <div className="field">
        <span className="field-label">正文字体</span>
        <Choices
          label="正文字体"
          options={EDITOR_FONT_PRESETS}
          order={FONTS}
          chosen={prefs.editorFontPreset}
          onChoose={prefs.setEditorFontPreset}
          className="is-four"
        />
      </div>
      {prefs.editorFontPreset === 'custom' && (
        <div className="field">
          <input
            className="input"
            aria-label="自定义正文字体名称"
            placeholder="输入本机已安装字体名称，例如：方正书宋、LXGW WenKai"
            value={prefs.customEditorFont}
            onChange={(event) => prefs.setCustomEditorFont(event.target.value)}
          />
        </div>
      )}
    </section>
  );
}

function FineTuning() {
  const prefs = useEditorPrefsStore();
  const book = useWorkspaceStore(activeBook);
  // Handed to the toggles for indentation and typewriter scrolling, which get the open book
  // instead of the switch's new value. The const tuple lets it be spread as exactly two arguments;
  // both are undefined when no book is open.
  const ofBook = [book?.id, book?.bookRoot] as const;
  const width = prefs.editorLineWidthPx;
  // For the slider alone; the stored width stays as it is and the chip shows that one. 0 becomes
  // 1200, 500 becomes 560, 1500 becomes 1200, and 900 stays 900.
  const shownWidth = width === 0 ? WIDEST : Math.min(WIDEST, Math.max(NARROWEST, width));
  // Chooses the current presets once more and relies on their setters to write the numbers that
  // belong to them. No preset numbers are repeated here, and the presets themselves stay chosen.
  const restore = () => {
    prefs.setEditorComfort(prefs.editorComfort);
    prefs.setEditorWidthPreset(prefs.editorWidthPreset);
  };
  return (
    <section>
      <GroupHead
        title="精细排版与稿纸外观"
        note="控制稿纸网格横线、字号、行高、版心最大宽度及段落书写行为，与编辑器快捷浮层实时同步。"
      >
        <button
          type="button"
          className="button is-small"
          title="将字号、行高与版心宽度恢复为当前预设默认数值"
          onClick={restore}
        >
          恢复预设数值
        </button>
      </GroupHead>
      <div className="lines">
        <span>稿纸背景横线</span>
        <Choices
          label="稿纸背景横线"
          options={GRID_LINE_OPTIONS}
          order={GRIDS}
          chosen={prefs.editorGridLines}
          onChoose={prefs.setEditorGridLines}
        />
        <Stepper
          label="字号"
          slider="调整正文字号"
          range={[13, 28, 0.5]}
          value={prefs.editorFontSize}
          onChange={prefs.setEditorFontSize}
        >
          <output>{prefs.editorFontSize}px</output>
        </Stepper>
        <Stepper
          label="行高"
          slider="调整正文行高"
          range={[1.4, 2.4, 0.05]}
          value={prefs.editorLineHeight}
          onChange={prefs.setEditorLineHeight}
        >
          <output>{prefs.editorLineHeight.toFixed(2)}</output>
        </Stepper>
        <Stepper
          label="版心最大宽度"
          short="版心宽度"
          slider="调整版心最大宽度"
          range={[NARROWEST, WIDEST, 20]}
          value={shownWidth}
          lessFrom={width || WIDEST}
          onChange={prefs.setEditorLineWidthPx}
        >
          <button
            type="button"
            className="chip"
            title="点击切换铺满全宽"
            aria-pressed={width === 0}
            onClick={() => prefs.setEditorLineWidthPx(width === 0 ? USUAL_WIDTH : 0)}
          >
            {width === 0 ? '铺满' : `${width}px`}
          </button>
        </Stepper>
      </div>
      <div className="settings-switches">
        <SwitchToggle
          label="正文文字加粗"
          description="增强正文笔画视觉重量，适合长时间高分辨率屏幕阅读。"
          checked={prefs.editorBoldText}
          onChange={prefs.setEditorBoldText}
        />
        <SwitchToggle
          label="段首两字缩进"
          description="视觉呈现首行空两格（包括新回车空白行），绝不在原稿插入全角空格。"
          checked={prefs.firstLineIndent}
          onChange={() => void prefs.toggleFirstLineIndent(...ofBook)}
        />
        <SwitchToggle
          label="段落之间留白空行"
          description="在各自然段之间增加呼吸间距，提升长篇连载阅读节奏。"
          checked={prefs.editorParagraphGap}
          onChange={prefs.setEditorParagraphGap}
        />
        <SwitchToggle
          label="打字机居中滚动"
          description="输入时将当前行平滑保持在视口中央附近，减少低头盯底部的疲劳。"
          checked={prefs.typewriterMode}
          onChange={() => void prefs.toggleTypewriterMode(...ofBook)}
        />
        <SwitchToggle
          label="无源码实时预览"
          description="默认隐藏 # 标题符号与 Frontmatter，还原纯粹清爽的所见即所得稿纸。"
          checked={prefs.livePreview}
          onChange={prefs.toggleLivePreview}
        />
      </div>
    </section>
  );
}

interface StepperProps {
  /**
   * Shown beside the controls and used as the accessible name of their group.
   */
  label: string;
  /** In the names of the buttons, where it differs. */
  short?: string;
  /**
   * The slider's own accessible name, apart from the one of the group.
   */
  slider: string;
  /**
   * Smallest value, largest value and step, in this order. The slider and both buttons share it.
   */
  range: readonly [number, number, number];
  /**
   * Where the slider stands and what the plus button counts from.
   */
  value: number;
  /** What the minus button counts from, where the slider shows less. */
  lessFrom?: number;
  /**
   * Receives the complete new value, not a difference, from the slider and the buttons alike.
   */
  onChange(value: number): void;
  children: ReactNode;
}

/**
 * The defaults short = label and lessFrom = value need those two named earlier in the list;
 * putting them later would throw. At full width the slider gets 1200: plus is disabled, and minus
 * gives 1200 - 20 = 1180, which leaves full width. A stored 1500 also shows as 1200, but minus
 * counts from the real value and gives 1480.
 */
function Stepper({ label, short = label, slider, range, value, lessFrom = value, onChange, children }: StepperProps) {
  const [min, max, step] = range;
  // Several steppers stand on one page, so each needs an id of its own for aria-labelledby to find
  // the right label.
  const id = useId();
  // A fragment keeps the label and the controls as two separate children of the surrounding grid.
  // A wrapping element would turn them into one cell.
  return (
    <>
      <span id={id}>{label}</span>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as a row of the grid. */}
      <div className="range" role="group" aria-labelledby={id}>
        <IconButton
          data-repeats
          icon={Minus}
          title={`减小${short}`}
          disabled={lessFrom <= min}
          onClick={() => onChange(lessFrom - step)}
        />
        <Slider label={slider} range={range} value={value} onChange={onChange} />
        <IconButton
          data-repeats
          icon={Plus}
          title={`增大${short}`}
          disabled={value >= max}
          onClick={() => onChange(value + step)}
        />
        {children}
      </div>
    </>
  );
}
