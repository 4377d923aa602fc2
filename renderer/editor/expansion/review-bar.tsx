import { ArrowsClockwise } from '#icon/ArrowsClockwise';
import { CaretLeft } from '#icon/CaretLeft';
import { CaretRight } from '#icon/CaretRight';
import { Check } from '#icon/Check';
import { MagicWand } from '#icon/MagicWand';
import { PencilSimple } from '#icon/PencilSimple';
import { SlidersHorizontal } from '#icon/SlidersHorizontal';
import { Stop } from '#icon/Stop';
import { WarningCircle } from '#icon/WarningCircle';
import { CalmSign } from '../../controls/calm-sign';
import { IconButton } from '../../controls/icon-button';
import { formatShortcut } from '../../controls/shortcut';
import type { ExpansionSession, InlineExpansion } from './inline-expansion';
import { openSettings } from './open-settings';
import { countPreviewChars, extractPromptPreview } from './prompt-preview';

interface InlineReviewBarProps {
  session: ExpansionSession;
  expansion: InlineExpansion;
}

/** Floats over the foot of the text and holds what can be done with the draft. */
export function InlineReviewBar(props: InlineReviewBarProps) {
  const { status } = props.session;
  const Row = status === 'generating' ? Generating : status === 'error' ? Failed : Review;
  return (
    <section
      className={`review-bar ${status === 'error' ? 'is-failed' : ''}`}
      aria-label="AI 扩写内联预览控制栏"
      // A press here leaves the caret in the text.
      onMouseDown={(event) => event.preventDefault()}
    >
      <Row {...props} />
    </section>
  );
}

const Generating = ({ session, expansion }: InlineReviewBarProps) => (
  <div className="review-row">
    <span className="review-status" role="status">
      <CalmSign className="spinner" />
      正在扩写：「{extractPromptPreview(session.target.originalSlice, session.promptOverride)}」
    </span>
    <button type="button" className="tool" title="停止生成 (Esc)" onClick={expansion.stopGenerating}>
      <Stop className="icon" weight="fill" />
      停止
    </button>
  </div>
);

function Failed({ session: { error }, expansion }: InlineReviewBarProps) {
  const isUnconfigured = error?.code === 'EXPAND_NOT_CONFIGURED';
  return (
    <div className="review-row">
      <span className="review-status" role="alert">
        <WarningCircle className="icon" />
        {isUnconfigured ? '尚未配置 AI 模型' : error?.message || '扩写失败，请重试。'}
      </span>
      {isUnconfigured ? (
        <button type="button" className="button is-primary" onClick={() => openSettings(expansion.pane(), 'providers')}>
          <SlidersHorizontal className="icon" />
          去配置
        </button>
      ) : (
        <button type="button" className="button is-primary" onClick={expansion.regenerate}>
          <ArrowsClockwise className="icon" />
          重试
        </button>
      )}
      <IconButton icon={SlidersHorizontal} title="扩写设定" onClick={expansion.reopenSettings} />
      <button type="button" className="tool" onClick={expansion.discard}>
        关闭
      </button>
    </div>
  );
}

function Review({ session, expansion }: InlineReviewBarProps) {
  const { status, draftText, versions, versionIdx, escArmed, error } = session;
  const isEditing = status === 'editing';
  return (
    <>
      <div className="review-row">
        <button
          type="button"
          className="tool review-badge"
          title="点击定位到正文中的扩写预览位置"
          onClick={expansion.scrollToPreview}
        >
          <MagicWand className="icon" />
          扩写预览 · {countPreviewChars(draftText)}字
        </button>
        {versions.length > 1 && (
          <span className="review-versions">
            <IconButton
              data-repeats
              icon={CaretLeft}
              weight="bold"
              title="上一版本"
              disabled={versionIdx <= 0}
              onClick={() => expansion.switchVersion(-1)}
            />
            {versionIdx + 1}/{versions.length}
            <IconButton
              data-repeats
              icon={CaretRight}
              weight="bold"
              title="下一版本"
              disabled={versionIdx >= versions.length - 1}
              onClick={() => expansion.switchVersion(1)}
            />
          </span>
        )}
        <IconButton
          icon={isEditing ? Check : PencilSimple}
          title={isEditing ? '完成微调' : '原位微调'}
          aria-pressed={isEditing}
          onClick={expansion.toggleEditing}
        />
        <IconButton icon={SlidersHorizontal} title="调整扩写设定" onClick={expansion.reopenSettings} />
        <button type="button" className="tool" onClick={expansion.regenerate}>
          <ArrowsClockwise className="icon" />
          重新生成
        </button>
        <i className="line" />
        <button type="button" className="tool" onClick={expansion.discard}>
          放弃<kbd className="kbd">Esc</kbd>
        </button>
        <button type="button" className="button is-primary" onClick={expansion.commit}>
          保留<kbd>{formatShortcut('Mod+Enter')}</kbd>
        </button>
        {escArmed && (
          <span className="review-warning" role="status">
            再按一次 Esc 放弃
          </span>
        )}
      </div>
      {error && (
        <p className="review-error" role="alert">
          {error.message}
          <button type="button" className="tool" onClick={expansion.regenerate}>
            重试
          </button>
        </p>
      )}
    </>
  );
}
