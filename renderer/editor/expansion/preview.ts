import { Annotation, type Extension, StateEffect, StateField, type Transaction } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView } from '@codemirror/view';
import type { TextRange } from '#shared/text/cut';
import {
  InlineExpansionWidget,
  type InlinePreviewCallbacks,
  type PreviewStatus,
  previewCallbacks,
} from './preview-widget';
import { extractPromptPreview } from './prompt-preview';

/** A draft that is shown over its prompt. The text itself keeps the prompt until the writer accepts the draft. */
interface InlinePreviewState {
  from: number;
  to: number;
  originalSlice: string;
  status: PreviewStatus;
  draftText: string;
  /** What is shown while there is no text yet. */
  promptPreview?: string;
}

export const setInlinePreviewEffect = StateEffect.define<InlinePreviewState | null>();

/** Marks the transactions with which the session itself takes its preview away. */
export const programmaticPreviewAnnotation = Annotation.define<boolean>();

export const inlinePreviewField = StateField.define<InlinePreviewState | null>({
  create: () => null,
  update(shown, transaction) {
    let next = shown && transaction.docChanged ? moved(shown, transaction) : shown;
    for (const effect of transaction.effects) {
      if (!effect.is(setInlinePreviewEffect)) continue;
      const given = effect.value;
      next = given && given.from >= 0 && given.from < given.to && given.to <= transaction.newDoc.length ? given : null;
    }
    return next;
  },
  provide: (field) => [
    EditorView.decorations.from(field, buildInlinePreviewDecorations),
    // The caret jumps over the draft, because what is typed under it would take it away.
    EditorView.atomicRanges.of((view) => buildInlinePreviewDecorations(view.state.field(field, false))),
  ],
});

/** The preview after an edit elsewhere, or null when the edit touched what it covers. */
function moved(shown: InlinePreviewState, { changes, newDoc }: Transaction): InlinePreviewState | null {
  let isTouched = false;
  changes.iterChangedRanges((from, to) => {
    isTouched ||= from < shown.to && to > shown.from;
  });
  const from = changes.mapPos(shown.from, 1);
  const to = changes.mapPos(shown.to, -1);
  if (isTouched || from >= to || newDoc.sliceString(from, to) !== shown.originalSlice) return null;
  return { ...shown, from, to };
}

function buildInlinePreviewDecorations(preview: InlinePreviewState | null | undefined): DecorationSet {
  if (!preview) return Decoration.none;
  const { from, to, status, draftText, promptPreview = extractPromptPreview(preview.originalSlice) } = preview;
  const widget = new InlineExpansionWidget(status, draftText, promptPreview);
  return Decoration.set(Decoration.replace({ widget }).range(from, to));
}

export const inlineExpansionPreviewExtension = (callbacks: InlinePreviewCallbacks): Extension => [
  inlinePreviewField,
  previewCallbacks.of(callbacks),
  EditorView.updateListener.of(({ startState, state, transactions }) => {
    if (!startState.field(inlinePreviewField, false) || state.field(inlinePreviewField, false)) return;
    if (!transactions.some((transaction) => transaction.annotation(programmaticPreviewAnnotation))) {
      callbacks.onExternalClear();
    }
  }),
];

/** Shows a preview, or takes it away. With `reveal` the view scrolls to it. */
export function dispatchInlinePreviewEffect(
  view: EditorView,
  next: InlinePreviewState | null,
  { reveal = false } = {},
): void {
  view.dispatch({
    effects: [setInlinePreviewEffect.of(next), ...(next && reveal ? [revealEffect(next)] : [])],
    annotations: next ? [] : programmaticPreviewAnnotation.of(true),
  });
}

export const revealEffect = ({ from }: TextRange) => EditorView.scrollIntoView(from, { y: 'center' });
