import './expansion.css';
import type { EditorView } from '@codemirror/view';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import { MagicWand } from '#icon/MagicWand';
import { isBracketedExpansionSelection } from '#shared/text/expansion-prompts';
import { load } from '../../controls/load';
import { api } from '../../state/bridge';
import { caretMargins } from '../editor-theme';
import type { EditorFeaturePlugin, EditorPane } from '../feature-plugin';
import { InlineExpansion } from './inline-expansion';
import { expansionHighlightExtension } from './pending-marks';
import { inlineExpansionPreviewExtension } from './preview';
import { InlineReviewBar } from './review-bar';
import { followReviewKeys } from './review-keys';

const ExpansionModal = load(async () => (await import('./expansion-dialog')).ExpansionModal);

/** The height (px) over which the review bar floats. The view scrolls no caret under it. */
const REVIEW_BAND_PX = 88;

/** Lets the assistant write a passage in the place of its prompt. */
export function useExpansionFeature(pane: EditorPane) {
  const { view, expansion: syntax } = pane;
  const latest = useRef(pane);
  latest.current = pane;
  const [expansion] = useState(() => new InlineExpansion(() => latest.current));
  const hasActiveSession = useSyncExternalStore(expansion.subscribe, () => expansion.state().session !== null);

  useEffect(() => api.onExpansionChunk((chunk) => expansion.receive(chunk)), [expansion]);
  // The pane gets a new view for each document.
  useEffect(() => {
    if (view) return () => expansion.leave();
  }, [expansion, view]);
  useEffect(() => followReviewKeys(expansion), [expansion]);

  const plugin: EditorFeaturePlugin = {
    editorExtensions: () => [
      expansionHighlightExtension(syntax),
      inlineExpansionPreviewExtension(expansion),
      caretMargins(() => (expansion.state().session ? { bottom: REVIEW_BAND_PX } : null)),
    ],
    selectionToolbarItems: [
      {
        id: 'expansion:trigger',
        label: () => 'AI 扩写',
        title: '基于所选括号指令原位扩写',
        icon: <MagicWand className="icon" />,
        isPrimary: true,
        isVisible: ({ cleanSelectedText }) => isBracketedExpansionSelection(cleanSelectedText),
        onSelect({ from, to, closeFloatingBar }) {
          closeFloatingBar();
          expansion.triggerForRange(from, to);
        },
      },
    ],
    overlaySlot: view && <ExpansionOverlay key="expansion" expansion={expansion} pane={pane} view={view} />,
  };
  return { plugin, hasActiveSession, expansion };
}

interface ExpansionOverlayProps {
  expansion: InlineExpansion;
  pane: EditorPane;
  view: EditorView;
}

/** Renders with each piece of text that arrives, which the pane itself does not. */
function ExpansionOverlay({ expansion, pane, view }: ExpansionOverlayProps) {
  const { session, dialog } = useSyncExternalStore(expansion.subscribe, expansion.state);
  return (
    <>
      {session && createPortal(<InlineReviewBar session={session} expansion={expansion} />, view.dom.parentElement!)}
      {dialog && (
        <ExpansionModal pane={pane} dialog={dialog} onClose={expansion.closeDialog} onSubmit={expansion.submitDialog} />
      )}
    </>
  );
}
