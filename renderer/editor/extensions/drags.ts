import type { Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { FILE_DND_MIME } from '../../books/tree/file-drag';

/** What is dragged out of the text, within it, and into it. */
export const drags = (): Extension => [quickHand, staysWhenTaken, documentsPassBy, droppedFiles];

/** The distance (px) after which CodeMirror takes a press on marked words for a new selection. */
const SELECTING = 10;

/**
 * A quick hand is farther than that when the browser begins to drag the marked words, right after it has reported the
 * move. CodeMirror would select what the hand has passed, and only that would be dragged.
 */
const quickHand = EditorView.domEventObservers({
  mousedown({ clientX, clientY }, view) {
    const listening = new AbortController();
    const moved = (event: MouseEvent) => {
      if (Math.max(Math.abs(event.clientX - clientX), Math.abs(event.clientY - clientY)) < SELECTING) return;
      listening.abort();
      if (mayBecomeDrag(view)) event.stopPropagation();
    };
    document.addEventListener('mousemove', moved, { capture: true, signal: listening.signal });
  },
});

/** CodeMirror's types do not declare what it knows of the press. */
const mayBecomeDrag = (view: EditorView) =>
  (view as unknown as { inputState: { mouseSelection: { dragging: boolean | null } | null } }).inputState.mouseSelection
    ?.dragging === null;

/** What is dragged into a field elsewhere, such as into a question, also stays in the text. */
const staysWhenTaken = EditorView.domEventHandlers({
  beforeinput: ({ inputType }) => inputType === 'deleteByDrag',
});

/** Whoever drags a document from the tree to the board and drops it on the way wants no file name in the chapter. */
const documentsPassBy = EditorView.domEventHandlers({
  drop: ({ dataTransfer }) => dataTransfer?.types.includes(FILE_DND_MIME) ?? false,
});

/**
 * Puts the text of dropped files into the manuscript. CodeMirror would read all of them as UTF-8, which old Chinese
 * texts are not.
 */
const droppedFiles = EditorView.domEventHandlers({
  drop({ dataTransfer, clientX, clientY }, { contentDOM }) {
    const files = [...(dataTransfer?.files ?? [])];
    if (files.length === 0) return false;
    void Promise.all(files.map(readText)).then((texts) => {
      // CodeMirror itself finds the place for it.
      const dropped = new DataTransfer();
      dropped.setData('text/plain', texts.filter(Boolean).join('\n'));
      const place = { clientX, clientY, bubbles: true, cancelable: true };
      contentDOM.dispatchEvent(new DragEvent('drop', { dataTransfer: dropped, ...place }));
    });
    return true;
  },
});

/** Resolves to an empty text for pictures, Word documents and the like. */
async function readText(file: File): Promise<string> {
  const text = decode(await file.arrayBuffer());
  return text.includes('\0') ? '' : text;
}

function decode(bytes: ArrayBuffer): string {
  const isUtf16 = new Uint8Array(bytes)[0] === 0xff;
  try {
    return new TextDecoder(isUtf16 ? 'utf-16le' : 'utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gb18030').decode(bytes);
  }
}
