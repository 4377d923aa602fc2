import { EditorView } from '@codemirror/view';

/**
 * Puts the text of dropped files into the manuscript. CodeMirror would read all of them as UTF-8, which old Chinese
 * texts are not.
 */
export const droppedFiles = EditorView.domEventHandlers({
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
