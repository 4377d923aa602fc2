import type { EditorView } from '@codemirror/view';
import type { ExpansionChunk } from '#shared/records/expansion';
import { announce } from '../../controls/announce';
import { formatShortcut } from '../../controls/shortcut';
import { api } from '../../state/bridge';
import { useEditorPrefsStore } from '../../state/editor-prefs';
import type { EditorPane } from '../feature-plugin';
import { revealRange } from '../jumps';
import { applyAtomicExpansion, isStillThere, PROMPT_CHANGED } from './commit';
import { type ExpansionChoices, invokeExpansionGeneration, resolveExpansionMaterials } from './generation';
import { dispatchInlinePreviewEffect, inlinePreviewField, revealEffect } from './preview';
import type { InlinePreviewCallbacks, PreviewStatus } from './preview-widget';
import { extractPromptPreview } from './prompt-preview';
import {
  type ExpansionBracketTarget,
  findExpansionTargetInView,
  findExplicitBracketTargetInView,
  findNextExpansionTargetInView,
  findTargetAgain,
  formatExpansionCursorHint,
} from './targets';

/** The passage that a pane is working on. Each change makes a new record. */
export interface ExpansionSession extends ExpansionChoices {
  /** As it was when last looked at; the preview knows where the prompt stands now. */
  target: ExpansionBracketTarget;
  /** In "error" there is no preview. */
  status: PreviewStatus | 'error';
  draftText: string;
  /** The texts that were generated, with the writer's changes. */
  versions: readonly string[];
  /** The version in view. While the next one is written, it is the one to go back to; -1 when there is none. */
  versionIdx: number;
  /** The next Escape throws the draft away. */
  escArmed: boolean;
  /** The request that is waited for. Answers to any other are too late. */
  requestId?: string;
  error?: { message: string; code?: string };
}

/** The dialog with the choices for an expansion. */
export interface ExpansionDialog {
  target: ExpansionBracketTarget;
  chapterText: string;
  /** The choices of the session that it changes. */
  initial?: ExpansionChoices;
}

interface ExpansionState {
  session: ExpansionSession | null;
  dialog: ExpansionDialog | null;
}

const ESC_PAUSE_MS = 1500;
/** So long after a failure the Tab key leaves the text, if it is the next key. */
const FAILURE_PAUSE_MS = 15_000;
/** Pieces of text come faster than anybody reads. Showing each would slow down whoever types beside them. */
const GROWTH_PAUSE_MS = 100;
const HOW_TO_FIND = '可在命令面板「复制上次未采纳的扩写」找回。';

/**
 * Writes a passage in the place of its prompt: asks for it, shows it as it comes, and lets the writer change it,
 * keep it or throw it away. Until it is kept, the document doesn't change. A pane has one of these.
 */
export class InlineExpansion implements InlinePreviewCallbacks {
  #state: ExpansionState = { session: null, dialog: null };
  readonly #listeners = new Set<() => void>();
  #escTimer?: ReturnType<typeof setTimeout>;
  #growing?: ReturnType<typeof setTimeout>;
  #arrived?: ExpansionChunk;
  /** Counts the triggers. Only the last one starts a session. */
  #triggered = 0;

  /** `pane` returns the pane as it is now. */
  constructor(readonly pane: () => EditorPane) {}

  subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  state = (): ExpansionState => this.#state;

  /* How it begins */

  /** With `forceDialog` the writer chooses first, whatever the preference says. */
  triggerAtCursor(forceDialog: boolean): void {
    const { view, expansion, notify } = this.pane();
    if (!view) return;
    const target = findExpansionTargetInView(view, expansion);
    const { session } = this.#state;
    if (target) void this.#trigger(view, target, forceDialog);
    // The caret was moved behind the prompt, where a passage was to grow.
    else if (session?.status === 'error' && view.state.selection.main.head === currentTarget(view, session).to) {
      if (forceDialog) this.reopenSettings();
      else this.regenerate();
    } else notify(formatExpansionCursorHint(expansion));
  }

  triggerForRange(from: number, to: number): void {
    const { view, expansion, notify } = this.pane();
    if (!view) return;
    const target = findExplicitBracketTargetInView(view, from, to, expansion);
    if (target) void this.#trigger(view, target, false);
    else notify('请选中完整括号指令后再触发 AI 扩写');
  }

  jumpToNextExpansion(): void {
    const { view, expansion, notify } = this.pane();
    if (!view) return;
    const target = findNextExpansionTargetInView(view, expansion);
    if (target) revealRange(view, target);
    else notify('当前章节没有待扩写括号。');
  }

  async #trigger(view: EditorView, target: ExpansionBracketTarget, forceDialog: boolean): Promise<void> {
    const triggered = ++this.#triggered;
    const chapterText = view.state.doc.toString();
    const { expansionQuickMode, expansionDefaultLength, autoIncludeMaterials } = useEditorPrefsStore.getState();
    if (forceDialog || !expansionQuickMode) return this.#set({ dialog: { target, chapterText } });
    const { book } = this.pane();
    const materials = autoIncludeMaterials ? await resolveExpansionMaterials(book, target, chapterText) : [];
    if (triggered !== this.#triggered || view !== this.pane().view) return;
    this.#start(target, {
      useMaterials: autoIncludeMaterials && book !== null,
      materials,
      targetLength: expansionDefaultLength,
    });
  }

  closeDialog = (): void => this.#set({ dialog: null });

  /** Starts with what was chosen in the dialog. Earlier versions of the same passage are kept. */
  submitDialog = (choices: ExpansionChoices): void => {
    const { dialog } = this.#state;
    if (!dialog) return;
    this.closeDialog();
    this.#start(dialog.target, choices, dialog.initial && this.#state.session);
  };

  #start(chosen: ExpansionBracketTarget, choices: ExpansionChoices, previous?: ExpansionSession | null): void {
    const { view, notify } = this.pane();
    if (!view) return;
    // Another window may have written above it, which must not cost what was chosen in the dialog.
    const target = findTargetAgain(view, chosen);
    if (!target) {
      notify(PROMPT_CHANGED);
      return;
    }
    if (!previous) this.#putAway();
    this.#end({ removePreview: true });
    const session: ExpansionSession = {
      ...choices,
      target,
      status: 'generating',
      draftText: '',
      versions: previous?.versions ?? [],
      versionIdx: previous?.versionIdx ?? -1,
      escArmed: false,
    };
    this.#set({ session });
    void this.#generate(view, session);
  }

  async #generate(view: EditorView, session: ExpansionSession): Promise<void> {
    this.#disarm();
    const { book, relPath } = this.pane();
    const requestId = crypto.randomUUID();
    const target = currentTarget(view, session);
    this.#change({ target, requestId, status: 'generating', draftText: '', error: undefined });
    leaveRange(view, target);
    this.#show(view, true);
    const outcome = await invokeExpansionGeneration({
      ...session,
      requestId,
      target,
      book,
      relPath,
      chapterText: view.state.doc.toString(),
      stylePrompt: useEditorPrefsStore.getState().expansionStylePrompt,
    });

    const current = this.#state.session;
    if (current?.requestId !== requestId) return;
    this.#change({ requestId: undefined });
    if (outcome.ok) return this.#addVersion(view, outcome.data);
    if (outcome.code === 'CANCELLED') return;
    const error = { message: outcome.error, code: outcome.code };
    const arrived = this.#arrived?.requestId === requestId ? this.#arrived.accumulated.trim() : '';
    if (arrived && outcome.code !== 'EXPAND_EMPTY_RESPONSE') {
      // It broke off, but the writer has read it and may want it.
      this.#addVersion(view, arrived);
      this.#change({ error });
      return;
    }
    if (this.#showPreviousDraft(view, { error })) return;
    this.#change({ target: currentTarget(view, current), status: 'error', error });
    dispatchInlinePreviewEffect(view, null);
    // Escape closes the message, so the Tab key alone finds the buttons that help.
    view.setTabFocusMode(FAILURE_PAUSE_MS);
  }

  /** To be called for each piece of text that arrives, whoever asked for it. */
  receive(chunk: ExpansionChunk): void {
    if (chunk.requestId !== this.#state.session?.requestId) return;
    this.#arrived = chunk;
    this.#growing ??= setTimeout(() => this.#grow(), GROWTH_PAUSE_MS);
  }

  #grow(): void {
    this.#growing = undefined;
    const { view } = this.pane();
    const { session } = this.#state;
    const { requestId, accumulated } = this.#arrived!;
    if (!view || session?.requestId !== requestId) return;
    this.#change({ draftText: accumulated });
    this.#show(view);
  }

  /* What the writer does with the draft */

  commit = (): void => {
    const { view, notify } = this.pane();
    const { session } = this.#state;
    if (!view || !session) return;
    this.#disarm();
    const text = session.draftText.trim();
    const refused = text
      ? applyAtomicExpansion(view, currentTarget(view, session), text)
      : '扩写正文不能为空，请微调或重新生成。';
    if (refused) {
      this.#change({ error: { message: refused } });
      return;
    }
    this.#end();
    view.focus();
    notify(`已采纳扩写（${formatShortcut('Mod+Z')} 可单步撤回）`);
  };

  discard = (): void => {
    this.#saveLostDraft();
    this.#end({ removePreview: true, restoreSelection: true });
  };

  stopGenerating = (): void => {
    const { view, notify } = this.pane();
    if (!view || this.#state.session?.status !== 'generating') return;
    this.#cancelRequest();
    if (this.#showPreviousDraft(view, { error: undefined })) return;
    // The model may have stalled, and not the writer have disliked what there is.
    if (this.#saveLostDraft()) notify(`已停止扩写。写出的部分${HOW_TO_FIND}`);
    this.#end({ removePreview: true, restoreSelection: true });
  };

  toggleEditing = (): void => {
    const { view } = this.pane();
    const { session } = this.#state;
    if (!view || (session?.status !== 'ready' && session?.status !== 'editing')) return;
    this.#disarm();
    this.#change({ status: session.status === 'editing' ? 'ready' : 'editing' });
    this.#show(view);
  };

  regenerate = (): void => {
    const { view } = this.pane();
    const { session } = this.#state;
    if (!view || !session) return;
    if (!isStillThere(view, currentTarget(view, session))) {
      this.#change({ error: { message: PROMPT_CHANGED } });
      return;
    }
    this.#cancelRequest();
    // The pressed button disappears, and would take the focus with it.
    view.focus();
    void this.#generate(view, session);
  };

  switchVersion = (delta: -1 | 1): void => {
    const { view } = this.pane();
    const { session } = this.#state;
    if (!view || !session || session.versions[session.versionIdx + delta] === undefined) return;
    this.#disarm();
    this.#showVersion(view, session.versionIdx + delta);
  };

  scrollToPreview = (): void => {
    const { view } = this.pane();
    const { session } = this.#state;
    if (view && session) view.dispatch({ effects: revealEffect(currentTarget(view, session)) });
  };

  reopenSettings = (): void => {
    const { view } = this.pane();
    const { session } = this.#state;
    if (!view || !session) return;
    this.#disarm();
    const target = currentTarget(view, session);
    this.#set({ dialog: { target, chapterText: view.state.doc.toString(), initial: session } });
  };

  /** A draft is thrown away only by the second of two presses. */
  escape = (): void => {
    const { session } = this.#state;
    if (session?.status === 'generating') this.stopGenerating();
    else if (session?.status === 'editing') this.toggleEditing();
    else if (session?.status === 'error' || session?.escArmed) this.discard();
    else if (session) {
      this.#change({ escArmed: true });
      // After Escape the Tab key leaves the text, as it does without a draft. It finds the buttons for the draft.
      this.pane().view?.setTabFocusMode(ESC_PAUSE_MS);
      this.#escTimer = setTimeout(() => this.#disarm(), ESC_PAUSE_MS);
    }
  };

  /* What the preview reports */

  getDraftText = (): string => this.#state.session?.draftText ?? '';

  onDraftChange = (draftText: string): void => {
    const { session } = this.#state;
    if (!session) return;
    const versions = session.versions.map((text, index) => (index === session.versionIdx ? draftText : text));
    this.#change({ draftText, versions });
  };

  onExternalClear = (): void => {
    const isKept = this.#saveLostDraft();
    this.#end();
    if (isKept) this.pane().notify(`扩写预览已取消（正文被修改）。${HOW_TO_FIND}`);
  };

  /** To be called when the pane shows another document, or is closed. */
  leave(): void {
    this.#triggered++;
    this.#putAway();
    this.#end();
    this.closeDialog();
  }

  /* What all of these share */

  #set(changed: Partial<ExpansionState>): void {
    this.#state = { ...this.#state, ...changed };
    for (const listener of this.#listeners) listener();
  }

  #change(changed: Partial<ExpansionSession>): void {
    const { session } = this.#state;
    if (session) this.#set({ session: { ...session, ...changed } });
  }

  /** Puts the preview where the prompt stands now. */
  #show(view: EditorView, reveal = false): void {
    const { session } = this.#state;
    if (!session || session.status === 'error') return;
    const { status, draftText, promptOverride } = session;
    const { from, to, originalSlice } = currentTarget(view, session);
    const promptPreview = extractPromptPreview(originalSlice, promptOverride);
    dispatchInlinePreviewEffect(view, { from, to, originalSlice, status, draftText, promptPreview }, { reveal });
  }

  #addVersion(view: EditorView, text: string): void {
    const versions = [...this.#state.session!.versions, text];
    this.#change({ versions });
    this.#showVersion(view, versions.length - 1);
  }

  #showVersion(view: EditorView, versionIdx: number): void {
    const draftText = this.#state.session!.versions[versionIdx]!;
    this.#change({ versionIdx, draftText, status: 'ready' });
    this.#show(view, true);
    announce(`扩写预览：${draftText}`);
  }

  /** Returns false when there is none. */
  #showPreviousDraft(view: EditorView, changed: Pick<ExpansionSession, 'error'>): boolean {
    const draftText = shownVersion(this.#state.session!);
    if (draftText === undefined) return false;
    this.#change({ ...changed, draftText, status: 'ready' });
    this.#show(view);
    return true;
  }

  #disarm(): void {
    clearTimeout(this.#escTimer);
    if (this.#state.session?.escArmed) this.#change({ escArmed: false });
  }

  #cancelRequest(): void {
    const requestId = this.#state.session?.requestId;
    if (!requestId) return;
    // First, so that the answer to the cancelled request belongs to nobody.
    this.#change({ requestId: undefined });
    void api.expansion.cancel(requestId);
  }

  /** Keeps a draft that may hold the writer's own words, for the command palette. */
  #saveLostDraft(): boolean {
    const { session } = this.#state;
    // After a failure there is only what the model repeated of the text around it.
    const draft = session && (shownVersion(session) ?? (session.status === 'error' ? '' : session.draftText));
    if (!draft?.trim()) return false;
    useEditorPrefsStore.getState().setLastLostDraft(draft);
    return true;
  }

  /** For what the writer does without thinking of the draft. */
  #putAway(): void {
    if (this.#saveLostDraft()) this.pane().notify(`上一段扩写没有采纳，已收起。${HOW_TO_FIND}`);
  }

  #end({ removePreview = false, restoreSelection = false } = {}): void {
    const { session } = this.#state;
    if (!session) return;
    this.#disarm();
    this.#cancelRequest();
    this.#set({ session: null });
    const { view } = this.pane();
    if (!view) return;
    const target = restoreSelection && currentTarget(view, session);
    if (removePreview) dispatchInlinePreviewEffect(view, null);
    if (target && isStillThere(view, target)) revealRange(view, target);
  }
}

const shownVersion = ({ versions, versionIdx }: ExpansionSession) => versions[versionIdx];

function currentTarget(view: EditorView, { target }: ExpansionSession): ExpansionBracketTarget {
  const preview = view.state.field(inlinePreviewField, false);
  // After a failure there is no preview that would have followed the prompt.
  if (!preview) return findTargetAgain(view, target) ?? target;
  const { from, to, originalSlice } = preview;
  return { ...target, from, to, originalSlice };
}

/** Puts the caret behind the prompt: what is typed inside it would take the preview away. */
function leaveRange(view: EditorView, { from, to }: ExpansionBracketTarget): void {
  const { main } = view.state.selection;
  if (main.from < to && main.to > from) view.dispatch({ selection: { anchor: to } });
}
