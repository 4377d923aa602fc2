import type { EditorNotifier } from './feature-plugin';

/** A document that its window keeps itself instead of the workspace store. */
export interface StandaloneBuffer {
  relPath: string;
  name: string;
  content: string;
  savedContent: string;
  lastSavedAt?: string;
  dirty: boolean;
  recoveredFromDraft: boolean;
  loading: boolean;
  saving: boolean;
  error?: string;
  onChange(text: string): void;
  /** Only an explicit false is a failure. */
  onSave(): Promise<boolean | void>;
  onRestored?(content: string, contentHash?: string): void;
  onNotify?: EditorNotifier;
}

export interface NovelEditorPaneProps {
  relPath: string;
  /** Its presence makes the pane one of a window of its own. */
  standaloneBuffer?: StandaloneBuffer;
  /** In a dialog or the right dock beside the document's tab: small bars, saved when it is left. */
  isSecondary?: boolean;
}

/** The editor of one Markdown document; every place that edits one mounts this. */
export function NovelEditorPane(_props: NovelEditorPaneProps) {
  return null;
}
