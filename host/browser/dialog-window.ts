import type { HostWindow } from '../index';

/** A small window of the host's own, for questions that the system has no dialog for. */
export interface DialogPage {
  title: string;
  width: number;
  height: number;
  /**
   * A whole document with its own inline script and styles; nothing from outside is loaded.
   * Its script has two functions: `answer(value)` ends the dialog with that value, and
   * `ask(question)` resolves to what `onAsk` gives.
   */
  html: string;
  onAsk?(question: unknown): Promise<unknown>;
}

/** Resolves to the page's answer, or to null when the window goes away without one. Values cross as JSON. */
export type OpenDialogWindow = (page: DialogPage, parent?: HostWindow | null) => Promise<unknown>;
