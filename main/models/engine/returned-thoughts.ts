/** Thoughts have a limit of their own. They are kept with the conversation, which is read and shown as a whole. */
export const MAX_THOUGHT_CHARS = 1_000_000;

type Detail = { type: string; text?: string; summary?: string; data?: string; signature?: string };

/**
 * Collects the thoughts that come in OpenRouter's own form. They belong to the next question: some of its models don't go
 * on after a tool without them. Texts come in pieces, and go back as one.
 */
export function collectThoughts() {
  const details: Detail[] = [];
  let charsLeft = MAX_THOUGHT_CHARS;
  return {
    processChunk(chunk: unknown): void {
      const { choices } = chunk as { choices?: { delta?: { reasoning_details?: Detail[] | null } | null }[] };
      for (const detail of choices?.[0]?.delta?.reasoning_details ?? []) {
        charsLeft -= JSON.stringify(detail).length;
        if (charsLeft < 0) throw new Error('回答过长，已停止');
        const last = details.at(-1);
        // What is encrypted is whole, and a signature is the end of what it signs.
        if (detail.data || last?.type !== detail.type || last.signature) {
          details.push({ ...detail });
          continue;
        }
        if (detail.text) last.text = (last.text ?? '') + detail.text;
        if (detail.summary) last.summary = (last.summary ?? '') + detail.summary;
        if (detail.signature) last.signature = detail.signature;
      }
    },
    buildMetadata: () => (details.length > 0 ? { openaiCompatible: { reasoning_details: details } } : undefined),
  };
}
