/*
 * Reads a document in one of two ways and shows both in the same dialog. A long work comes as a
 * range around the target and is paged and selected through the paged reading. Anything else is
 * fetched whole and kept in `note`, which then takes precedence for the title, the excerpt and the
 * footer. Copying and quoting both start from what is shown, and closing sets the target in the
 * overlay store to null.
 */
import { useState } from 'react';
import { BookOpenText } from '#icon/BookOpenText';
import { Check } from '#icon/Check';
import { Quotes } from '#icon/Quotes';
import type { IpcResult } from '#shared/ipc';
import type { KbDocContent, KbDocRange } from '#shared/records/knowledge';
import { useCopied } from '../controls/clipboard';
import { formatCount } from '../controls/count';
import { ModalShell } from '../controls/dialogs/modal-shell';
import { api } from '../state/bridge';
import { type KbReaderTarget, useOverlayStore } from '../state/overlay-store';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { DocKindTag } from './doc-kind';
import { excerptOfNote, excerptOfParagraphs, flashCopied, quoteToAssistant } from './excerpt';
import { quotedParagraphs, usePagedReading } from './paged-reading';
import { PassageView } from './passage-view';

/**
 * Of nine headings the first six are shown, followed by an ellipsis. Six or fewer appear in full
 * without one.
 */
const SHOWN_HEADINGS = 6;

/** A document of a mounted folder: a note whole, a long work around the passage that was asked for. */
export function KbReaderModal() {
  const target = useOverlayStore((state) => state.kbReaderTarget);
  const bookKey = useWorkspaceStore((state) => activeBook(state)?.bookRoot ?? null);
  // The book is part of the key because every read is made on its behalf: another book starts the
  // reader afresh, just as another target does.
  return target && <Reader key={JSON.stringify([target, bookKey])} target={target} bookKey={bookKey} />;
}

function Reader({ target, bookKey }: { target: KbReaderTarget; bookKey: string | null }) {
  const close = () => useOverlayStore.setState({ kbReaderTarget: null });
  const { docId, paragraphStart: start, paragraphEnd: end } = target;
  const { copiedId, copy } = useCopied();
  // Stays null for a long work that is read by range. Once it is set, the selection of paragraphs
  // no longer matters for the excerpt.
  const [note, setNote] = useState<KbDocContent | null>(null);

  // Paging passes no counts and gets the bare range. For a target at 20 to 22 the first read asks
  // for 6 before and 12 after, thus 14 to 34.
  const read = (startIdx: number, endIdx: number, beforeCount = 0, afterCount = 0) =>
    api.kb.readRange({ docId, bookKey, startIdx, endIdx, beforeCount, afterCount });
  const readAroundTarget = () => read(start, end, 6, 12);
  async function open(): Promise<IpcResult<KbDocRange | null>> {
    // A target already known to be a long work skips `readDoc`, so its whole text is not fetched
    // for the sake of a few paragraphs.
    if (target.docKind === 'long_work') return readAroundTarget();
    const whole = await api.kb.readDoc(docId, bookKey);
    if (!whole.ok) return whole;
    // The target did not say that this is a long work, and only the document itself reveals it. If
    // the range cannot be read, the document that has just been fetched is shown whole instead of
    // an error.
    if (whole.data.docKind === 'long_work') {
      const range = await readAroundTarget();
      if (range.ok) return range;
    }
    setNote(whole.data);
    // A success without a range: there is nothing to page through, and the text is drawn from
    // `note` as the child of `PassageView`.
    return { ok: true, data: null };
  }
  const reading = usePagedReading({ open, read: (from, to) => read(from, to), pageSize: 18, startOrdinal: start });

  const { passage, selectedOrdinals } = reading;
  // The target comes last and fills the header while nothing has been read yet.
  const shown = note ?? passage ?? target;
  const { title, mountName, relPath, docKind } = shown;
  const quoted = quotedParagraphs(passage?.paragraphs ?? [], selectedOrdinals, { start, end, otherwise: 8 });
  const excerpt = note ? excerptOfNote(note) : excerptOfParagraphs(quoted);

  const source = `知识库/${mountName}/${relPath}`;
  async function copyExcerpt(): Promise<void> {
    // A note is copied in full, whereas its quoted excerpt is limited by `MAX_NOTE_CHARS`. For a
    // long work both use the same paragraphs.
    const text = note?.content ?? excerpt?.text;
    flashCopied(await copy(docId, `【来源：${source}（${title}）】\n${text}`), `已复制《${title}》摘录到剪贴板`);
  }
  function quote(): void {
    if (!excerpt) return;
    quoteToAssistant(source, excerpt, `已引用《${title}》到创作助手`);
    close();
  }

  return (
    <ModalShell
      open
      onClose={close}
      size="lg"
      className="reader"
      icon={<BookOpenText className="icon" />}
      title={title || '本地知识库精读'}
      subtitle={mountName ? `${mountName} / ${relPath}` : relPath}
      headerExtra={docKind && <DocKindTag kind={docKind} />}
      footer={
        <>
          <span className="is-aside">{footnote(note, passage, selectedOrdinals.size)}</span>
          <button type="button" className="button" onClick={close}>
            关闭
          </button>
          <button type="button" className="button" disabled={!excerpt} onClick={() => void copyExcerpt()}>
            {copiedId ? (
              <>
                <Check className="icon" />
                已复制
              </>
            ) : (
              '一键复制摘录'
            )}
          </button>
          <button type="button" className="button is-primary" data-autofocus disabled={!excerpt} onClick={quote}>
            <Quotes className="icon" />
            引用到助手
          </button>
        </>
      }
    >
      <PassageView reading={reading} found={{ start, end }} waiting="正在读取本地知识库文档…">
        {note && <Note {...note} />}
      </PassageView>
    </ModalShell>
  );
}

/**
 * The first case that fits wins. For a range of 12 to 40 out of 300 it names these three numbers,
 * but as soon as three paragraphs are selected it names the three instead.
 */
function footnote(note: KbDocContent | null, passage: KbDocRange | null, selected: number): string {
  if (note) return `只读精读 · 共 ${formatCount(note.charCount)} 字`;
  if (!passage) return '只读知识库';
  if (selected > 0) return `已选中 ${selected} 段（点击段落可增减选区）`;
  return `长篇分页精读（#${passage.startOrdinal}-${passage.endOrdinal} / 共 ${passage.totalParagraphs} 段）`;
}

/**
 * The line above the text is left out when there are neither tags nor headings. The text goes into
 * a `pre`, which keeps its line breaks and does not interpret its markup.
 */
const Note = ({ tags, headings, content }: KbDocContent) => (
  <>
    {tags.length + headings.length > 0 && (
      <p className="reader-meta">
        {tags.map((tag) => (
          <span key={tag} className="tag is-plain">
            #{tag}
          </span>
        ))}
        {headings.length > 0 && (
          <span>
            目录：{headings.slice(0, SHOWN_HEADINGS).join(' · ')}
            {headings.length > SHOWN_HEADINGS && ' …'}
          </span>
        )}
      </p>
    )}
    <pre className="plain">{content}</pre>
  </>
);
