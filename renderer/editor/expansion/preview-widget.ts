import { Facet } from '@codemirror/state';
import { type EditorView, type Rect, WidgetType } from '@codemirror/view';

export type PreviewStatus = 'generating' | 'ready' | 'editing';

/** How the preview reaches the session that it belongs to. */
export interface InlinePreviewCallbacks {
  getDraftText(): string;
  onDraftChange(text: string): void;
  /** The preview is gone because the text under it changed. */
  onExternalClear(): void;
}

export const previewCallbacks = Facet.define<InlinePreviewCallbacks, InlinePreviewCallbacks | undefined>({
  combine: ([callbacks]) => callbacks,
});

/** The bar says that it is written, and the whole draft is said at its end. Each piece would be said with all before it. */
const SILENT_STATUS = { role: 'status', 'aria-live': 'off' };

/** The draft in the text. While it grows, its element stays and only gets more words. */
export class InlineExpansionWidget extends WidgetType {
  constructor(
    readonly status: PreviewStatus,
    readonly draftText: string,
    readonly promptPreview: string,
  ) {
    super();
  }

  override eq({ status, draftText, promptPreview }: InlineExpansionWidget): boolean {
    return (
      status === this.status &&
      draftText === this.draftText &&
      (status !== 'generating' || promptPreview === this.promptPreview)
    );
  }

  override get lineBreaks(): number {
    return this.status === 'editing' ? 0 : this.draftText.split('\n').length - 1;
  }

  override ignoreEvent(): boolean {
    return true;
  }

  /** The caret beside a draft of several lines stands at its first or last one. */
  override coordsAt(dom: HTMLElement, pos: number): Rect | null {
    const rect = [...dom.getClientRects()].at(pos > 0 ? -1 : 0);
    if (!rect) return null;
    const x = pos > 0 ? rect.right : rect.left;
    return { left: x, right: x, top: rect.top, bottom: rect.bottom };
  }

  override toDOM(view: EditorView): HTMLElement {
    if (this.status === 'editing') return this.#editor(view);
    if (this.status === 'ready') {
      return element('span', 'qv-inline-preview-prose', { title: 'AI 扩写预览（待确认）' }, this.draftText);
    }
    const spinner = element('i', 'spinner');
    if (this.draftText) {
      return element('span', 'qv-inline-preview-prose is-streaming', SILENT_STATUS, this.draftText, spinner);
    }
    const label = this.promptPreview ? ` 正在扩写：「${this.promptPreview}」` : ' 正在生成扩写预览…';
    return element('span', 'qv-inline-generating', SILENT_STATUS, spinner, label);
  }

  override updateDOM(dom: HTMLElement, view: EditorView): boolean {
    if (this.status === 'editing' && dom instanceof HTMLTextAreaElement) {
      const draft = this.#draftOf(view);
      // Writing the same text would move the caret to its end.
      if (dom.value !== draft) dom.value = draft;
      autoSizeTextarea(dom);
      return true;
    }
    if (this.status !== 'generating' || !this.draftText || !dom.classList.contains('is-streaming')) return false;
    dom.firstChild!.nodeValue = this.draftText;
    return true;
  }

  #draftOf = (view: EditorView) => view.state.facet(previewCallbacks)?.getDraftText() ?? this.draftText;

  #editor(view: EditorView): HTMLElement {
    const callbacks = view.state.facet(previewCallbacks);
    const box = document.createElement('textarea');
    box.className = 'qv-inline-preview-editor';
    box.placeholder = '微调扩写正文…';
    box.ariaLabel = '微调 AI 扩写预览正文';
    box.value = this.#draftOf(view);
    box.addEventListener('input', () => {
      autoSizeTextarea(box);
      callbacks?.onDraftChange(box.value);
    });
    requestAnimationFrame(() => {
      if (!box.isConnected) return;
      autoSizeTextarea(box);
      box.focus();
      box.setSelectionRange(box.value.length, box.value.length);
    });
    return box;
  }
}

const LEAST_HEIGHT = 72;

function autoSizeTextarea(box: HTMLTextAreaElement): void {
  const scroller = box.closest('.cm-scroller');
  const top = scroller?.scrollTop;
  box.style.height = 'auto';
  box.style.height = `${Math.max(LEAST_HEIGHT, box.scrollHeight)}px`;
  // While the box was small, a view near its end may have had to scroll up.
  if (scroller) scroller.scrollTop = top!;
}

function element(
  tag: string,
  className: string,
  attributes: Record<string, string> = {},
  ...children: (Node | string)[]
): HTMLElement {
  const made = document.createElement(tag);
  made.className = className;
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value);
  made.append(...children);
  return made;
}
