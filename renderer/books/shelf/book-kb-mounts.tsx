import './book-kb-mounts.css';
import { GearSix } from '#icon/GearSix';
import { PlugsConnected } from '#icon/PlugsConnected';
import { Stack } from '#icon/Stack';
import { X } from '#icon/X';
import { ModalShell } from '../../controls/dialogs/modal-shell';
import { MinimalCheck } from '../../controls/fields/switches';
import { Floating } from '../../controls/menus/floating';
import type { Placing } from '../../controls/menus/places';
import { FieldError } from '../../controls/notes';
import { useSettingsStore } from '../../state/settings-store';
import { countActive, type KnowledgeSummary, useBookKnowledge } from './book-knowledge';
import { connectorKindShortLabel } from './labels';

interface BookKbMountPopoverProps {
  open: boolean;
  /** The root folder of the book. */
  bookKey: string | null;
  bookTitle?: string | null;
  /** The button beside which it floats. Without one it is a dialog. */
  anchorEl?: HTMLElement | null;
  place?: Placing;
  onClose: () => void;
  /** Called after each saved change. */
  onChanged?: (summary: KnowledgeSummary) => void;
}

/** Which of the shared knowledge one book uses. Stays mounted while closed, to open with what it knew. */
export function BookKbMountPopover(props: BookKbMountPopoverProps) {
  const { open, bookKey, bookTitle, anchorEl, onClose } = props;
  const knowledge = useBookKnowledge(open, bookKey, props.onChanged);
  const active = countActive(knowledge.connectors) + countActive(knowledge.mounts);
  const total = knowledge.connectors.length + knowledge.mounts.length;
  if (!open) return null;

  const content = <KnowledgeList knowledge={knowledge} hasBook={bookKey !== null} />;
  const settings = (
    <button
      type="button"
      className="tool is-aside"
      onClick={() => {
        onClose();
        void useSettingsStore.getState().openModal('reference', bookKey);
      }}
    >
      <GearSix className="icon" />
      去设置中心管理资源池
    </button>
  );

  if (!anchorEl) {
    return (
      <ModalShell
        open
        onClose={onClose}
        size="sm"
        icon={<Stack className="icon" />}
        title="挂载知识库"
        subtitle={`${bookTitle ? `为《${bookTitle}》单独勾选启用的知识库与参考书架` : '选择本书启用的知识库与参考书架'}（已选 ${active} 项）`}
        footer={
          <>
            {settings}
            <button type="button" className="button is-primary" onClick={onClose}>
              完成
            </button>
          </>
        }
      >
        {content}
      </ModalShell>
    );
  }
  return (
    <Floating
      opener={anchorEl}
      place={props.place}
      onClose={onClose}
      className="popover knowledge-popover"
      role="dialog"
      aria-label="选择本书挂载的知识库"
    >
      <header className="knowledge-head">
        <Stack className="icon" />
        <b>本书挂载知识库</b>
        <span className="badge">
          {active}/{total}
        </span>
        <button type="button" className="tool is-aside" aria-label="关闭知识库挂载浮层" onClick={onClose}>
          <X className="icon" />
        </button>
        {bookTitle && (
          <p className="cut" title={bookTitle}>
            《{bookTitle}》独立勾选，不串味其他作品
          </p>
        )}
      </header>
      <div className="knowledge-body">{content}</div>
      <footer className="option-row">
        {settings}
        <button type="button" className="button" onClick={onClose}>
          完成
        </button>
      </footer>
    </Floating>
  );
}

interface Row {
  id: string;
  name: string;
  effectiveEnabled: boolean;
}

function KnowledgeList({ knowledge, hasBook }: { knowledge: ReturnType<typeof useBookKnowledge>; hasBook: boolean }) {
  const { connectors, mounts, loading, saving, error } = knowledge;

  if (connectors.length + mounts.length === 0) {
    if (error) {
      return (
        <div className="state">
          <PlugsConnected className="icon" />
          <b>知识库暂时读不到</b>
          <span role="alert">{error}</span>
          <div>
            <button type="button" className="button" onClick={knowledge.retry}>
              重试
            </button>
          </div>
        </div>
      );
    }
    return (
      <p className="state" role="status">
        {loading ? <i className="spinner" /> : <Stack className="icon" />}
        {loading ? '正在读取知识库资源池…' : '资源池暂无知识库或参考书架目录，可前往设置中心添加后按书勾选挂载。'}
      </p>
    );
  }

  function group<T extends Row>(
    name: string,
    rows: T[],
    meta: (row: T) => string,
    toggle: typeof knowledge.toggleMount,
  ) {
    if (rows.length === 0) return null;
    const title = `${name}（${countActive(rows)}/${rows.length}）`;
    return (
      // biome-ignore lint/a11y/useSemanticElements: a fieldset would draw its own frame.
      <div role="group" aria-label={title}>
        <h3>{title}</h3>
        {rows.map((row) => (
          <div key={row.id} className={`knowledge-row ${row.effectiveEnabled ? 'is-active' : ''}`}>
            <MinimalCheck
              checked={row.effectiveEnabled}
              disabled={saving || !hasBook}
              onChange={(enabled) => toggle(row.id, enabled)}
              ariaLabel={row.name}
              label={
                <span className="cut" title={row.name}>
                  {row.name}
                </span>
              }
            />
            <small>{meta(row)}</small>
          </div>
        ))}
      </div>
    );
  }
  return (
    <div className="knowledge-list">
      <FieldError>{error}</FieldError>
      {group('外部知识库直连', connectors, connectorKindShortLabel, knowledge.toggleConnector)}
      {group('本地参考书架', mounts, ({ docCount }) => `${docCount} 份`, knowledge.toggleMount)}
    </div>
  );
}
