import type { Extension } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { ReactNode } from 'react';

/**
 * One feature of the editor pane, such as the marks of foreshadowing. The pane collects
 * `editorExtensions` when it makes a view and whenever a preference changes, so they read
 * what may change between from references.
 */
export interface EditorFeaturePlugin {
  id: string;
  editorExtensions?(): Extension;
  selectionToolbarItems?: SelectionToolbarItem[];
  /** Rendered after the pane's body. */
  overlaySlot?: ReactNode;
}

/** An action that a feature adds to the bar over selected text. The bar neither waits for it nor closes by itself. */
export interface SelectionToolbarItem {
  /** Unique over all features. */
  id: string;
  label: string | ((context: SelectionActionContext) => string);
  title: string | ((context: SelectionActionContext) => string);
  icon: ReactNode;
  variant?: 'primary';
  placement: 'primary-top' | 'actions';
  isVisible?(context: SelectionActionContext): boolean;
  onSelect(context: SelectionActionContext): unknown;
}

export interface SelectionActionContext {
  view: EditorView;
  relPath: string;
  /** The path inside the document's book. */
  bookRelPath: string;
  from: number;
  to: number;
  selectedText: string;
  /** Without the tags of coloured text. */
  cleanSelectedText: string;
  /** Of the selection, in the window. */
  anchorRect: AnchorRect;
  closeFloatingBar(): void;
  notify: EditorNotifier;
}

export interface AnchorRect {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

/** Tells the writer something in passing, where the pane's window has a place for it. */
export type EditorNotifier = (message: string) => void;
