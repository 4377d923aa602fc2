import type { ToolStep } from '#shared/records/assistant';

interface ThinkingBlockProps {
  thought?: string;
  steps?: readonly ToolStep[];
  /** What the assistant is doing now. */
  activity?: string;
  /** The answer is still being written. */
  streaming?: boolean;
}

/** What the assistant did besides writing, in one line. */
export function ThinkingBlock({ activity, streaming = false }: ThinkingBlockProps) {
  return streaming && <p>{activity}</p>;
}
