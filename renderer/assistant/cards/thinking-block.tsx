import './cards.css';
import { useState } from 'react';
import { CaretDown } from '#icon/CaretDown';
import { CaretRight } from '#icon/CaretRight';
import type { ToolStep } from '#shared/records/assistant';
import { CalmSign } from '../../controls/calm-sign';
import { collapseToolSteps, ToolStepsTrace } from './tool-steps';

interface ThinkingBlockProps {
  thought?: string;
  steps?: readonly ToolStep[];
  /** What the assistant is doing now. */
  activity?: string;
  /** The answer is still being written. */
  streaming?: boolean;
}

/** What the assistant did besides writing: one line, which unfolds into its thoughts and its steps. */
export function ThinkingBlock({ thought = '', steps = [], activity = '', streaming = false }: ThinkingBlockProps) {
  /** Whether it was unfolded while the answer was written, or afterwards. What was unfolded then is folded now. */
  const [expandedWhile, setExpandedWhile] = useState<'streaming' | 'finished' | null>(null);
  const phase = streaming ? 'streaming' : 'finished';
  const expanded = expandedWhile === phase;
  const hasThought = thought.trim() !== '';
  const hasDetails = hasThought || steps.length > 0;
  if (!hasDetails && !streaming) return null;

  const summary = streaming ? runningSummary(hasThought, steps, activity) : finishedSummary(hasThought, steps);
  const line = (
    <>
      {streaming && <CalmSign className="pulse" />}
      <span className="cut">{summary}</span>
    </>
  );
  if (!hasDetails) return <p className="thinking">{line}</p>;
  const Caret = expanded ? CaretDown : CaretRight;
  return (
    <>
      <button
        type="button"
        className="thinking"
        aria-expanded={expanded}
        onClick={() => setExpandedWhile(expanded ? null : phase)}
      >
        {line}
        <Caret className="icon" weight="bold" />
      </button>
      {expanded && (
        <div className="thinking-body">
          {hasThought && (
            // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled with the keyboard.
            <p className="thought" tabIndex={0}>
              {thought}
            </p>
          )}
          <ToolStepsTrace steps={steps} />
        </div>
      )}
    </>
  );
}

function runningSummary(hasThought: boolean, steps: readonly ToolStep[], activity: string): string {
  const running = steps.find(({ status }) => status === 'running');
  if (running) return `正在${running.label}…${steps.length > 1 ? `（第 ${steps.length} 步）` : ''}`;
  // The last step stays the activity when it has ended, and the model may think for minutes about what it has read.
  const isOver = steps.some(({ label }) => label === activity);
  return (!isOver && activity.trim()) || (hasThought ? '正在思考…' : '正在思考与处理…');
}

function finishedSummary(hasThought: boolean, steps: readonly ToolStep[]): string {
  const failed = collapseToolSteps(steps).filter(({ status }) => status === 'error').length;
  const done = steps.length > 0 && `执行 ${steps.length} 步${failed > 0 ? `（${failed} 异常）` : ''}`;
  return [hasThought && '已思考', done].filter(Boolean).join(' · ');
}
