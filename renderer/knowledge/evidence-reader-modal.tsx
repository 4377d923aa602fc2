/*
 * Shows a passage while the overlay store holds a target for it, and closes by setting that target
 * to null. The target's ordinals go to the paged reading, which supplies the loaded paragraphs and
 * the writer's selection. From these an excerpt is worked out on each render, and quoting hands it
 * to the assistant before the dialog closes.
 */
import { BookOpenText } from '#icon/BookOpenText';
import { Quotes } from '#icon/Quotes';
import type { ReferenceHit } from '#shared/records/reference';
import { ModalShell } from '../controls/dialogs/modal-shell';
import { api } from '../state/bridge';
import { useOverlayStore } from '../state/overlay-store';
import { excerptOfParagraphs, quoteToAssistant } from './excerpt';
import { quotedParagraphs, usePagedReading } from './paged-reading';
import { PassageView } from './passage-view';

/** A passage of an imported work, with what comes before and after it. */
export function EvidenceReaderModal() {
  const target = useOverlayStore((state) => state.evidenceReaderTarget);
  // The key is the content of the target, so another passage starts a new reader without the old
  // selection, while an equal target in a new object keeps the present one.
  return target && <Reader key={JSON.stringify(target)} {...target} />;
}

function Reader({ startOrdinal, endOrdinal, chapterTitle, ...target }: ReferenceHit) {
  const close = () => useOverlayStore.setState({ evidenceReaderTarget: null });
  const { workId, volumeId, source } = target;
  // Without the two counts it asks for just the given range, as paging does. The opening call adds
  // context: for a hit at 40 to 42 it asks for 8 before and 12 after, thus 32 to 54.
  const read = (startOrdinal: number, endOrdinal: number, beforeCount = 0, afterCount = 0) =>
    api.reference.readRange({ workId, volumeId, source, startOrdinal, endOrdinal, beforeCount, afterCount });
  const reading = usePagedReading({
    open: () => read(startOrdinal, endOrdinal, 8, 12),
    read: (from, to) => read(from, to),
    pageSize: 15,
    startOrdinal,
  });
  const { passage, selectedOrdinals } = reading;
  // The target's own title stands in until the passage has arrived. An empty title is passed over
  // as well.
  const workTitle = passage?.workTitle || target.workTitle || '参考书架';
  const found = { start: startOrdinal, end: endOrdinal };
  const excerpt = excerptOfParagraphs(
    quotedParagraphs(passage?.paragraphs ?? [], selectedOrdinals, { ...found, otherwise: 6 }),
  );

  function quote(): void {
    // Without an excerpt the button is disabled too. The titles below need the loaded passage, not
    // just the target.
    if (!passage || !excerpt) return;
    const place = `#L${excerpt.startLine}-${excerpt.endLine}`;
    quoteToAssistant(
      `参考书架/${passage.workTitle} · ${passage.volumeTitle}`,
      excerpt,
      `已引用《${passage.workTitle}》${place} 到创作助手`,
    );
    close();
  }

  return (
    <ModalShell
      open
      onClose={close}
      size="lg"
      className="reader is-work"
      icon={<BookOpenText className="icon" />}
      title={`《${workTitle}》${passage?.volumeTitle ? ` · ${passage.volumeTitle}` : ''}`}
      headerExtra={chapterTitle && <span className="tag is-plain">{chapterTitle}</span>}
      footer={
        <>
          <span className="is-aside">
            {selectedOrdinals.size > 0
              ? `已手动选中 ${selectedOrdinals.size} 段（点击段落可增减选区）`
              : `默认引用高亮命中段落（#${startOrdinal}-${endOrdinal}），点击段落可自由调整`}
          </span>
          <button type="button" className="button" onClick={close}>
            关闭
          </button>
          <button type="button" className="button is-primary" data-autofocus disabled={!excerpt} onClick={quote}>
            <Quotes className="icon" />
            引用到对话
          </button>
        </>
      }
    >
      <PassageView reading={reading} found={found} waiting="正在读取参考原文…" />
    </ModalShell>
  );
}
