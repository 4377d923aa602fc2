/*
 * Draws a divider for a change of model, whose button unfolds a summary of the earlier talk. The
 * details come from the message's handoff record; without one only the text is shown and the
 * button is disabled.
 */
import { useState } from 'react';
import { CaretDown } from '#icon/CaretDown';
import { CaretUp } from '#icon/CaretUp';
import { Swap } from '#icon/Swap';
import type { AssistantMessage } from '#shared/records/assistant';

/** The place in a conversation where another model took over, with what it was told of the earlier talk. */
export function Handoff({ message: { text, handoffMeta: meta } }: { message: AssistantMessage }) {
  // Each divider keeps its own state and starts folded.
  const [isExpanded, setExpanded] = useState(false);
  const Caret = isExpanded ? CaretUp : CaretDown;
  // Undefined without the record, and then the tooltip falls back on the text. An omitted count of
  // 0 shows no tag, and an empty summary gives way to a fixed sentence.
  const route = meta && `${meta.fromLabel} → ${meta.toLabel}`;
  return (
    <>
      <div className="handoff">
        <button
          type="button"
          disabled={!meta}
          title={meta ? `${route}（点击查看交接摘要）` : text}
          aria-expanded={meta && isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        >
          <Swap className="icon" />
          <span className="cut">{text}</span>
          {meta && (
            <>
              {isExpanded ? '收起' : '查看摘要'}
              <Caret className="icon" weight="bold" />
            </>
          )}
        </button>
      </div>
      {meta && isExpanded && (
        <section className="handoff-drawer">
          <b>{route}</b>
          {meta.omittedCount > 0 && <span className="tag">归档 {meta.omittedCount} 条早期消息</span>}
          <p>{meta.handoffSummary || '已完整衔接前序对话脉络。'}</p>
        </section>
      )}
    </>
  );
}
