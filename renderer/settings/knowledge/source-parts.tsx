import type { BookEnablement } from '#shared/records/knowledge';
import { SwitchToggle } from '../../controls/fields/switches';
import { ErrorNote, SuccessNote } from '../../controls/notes';
import { PathToken } from '../../controls/path-token';
import { BookChoice } from '../book-choice';
import type { Overview } from './overview';

/* What the rows and lists of connectors and folders have in common. */

export interface Book {
  /** The root folder. */
  key: string;
  title: string;
}

interface ScopeProps {
  source: BookEnablement & { name: string };
  book: Book | null;
  onDefaultChange(enabled: boolean): void;
  onBookChange(enabled: boolean | null): void;
}

/** Whether new books use the source, and whether the current one does. */
export function Scope({ source, book, onDefaultChange, onBookChange }: ScopeProps) {
  const { name, enabledByDefault, currentBookOverride } = source;
  const byDefault = enabledByDefault ? '自动挂载' : '不挂载';
  return (
    <div className="entry-row">
      <DefaultSwitch checked={enabledByDefault} onChange={onDefaultChange} />
      {book?.title && (
        <BookChoice
          name={name}
          bookTitle={book.title}
          labels={[`跟随新书默认（${byDefault}）`, '仅本书强制启用', '仅本书停用']}
          value={currentBookOverride}
          onChange={onBookChange}
        />
      )}
    </div>
  );
}

export const DefaultSwitch = (props: { checked: boolean; onChange(on: boolean): void }) => (
  <SwitchToggle size="sm" label="新书默认自动挂载（可选）" {...props} />
);

/** What came of the last request. An error comes into view, because what it is about may stand far below. */
export const Messages = ({ of: { status, error } }: { of: Pick<Overview<unknown>, 'status' | 'error'> }) => (
  <>
    <SuccessNote>{status}</SuccessNote>
    <ErrorNote key={error} ref={bringIntoView}>
      {error}
    </ErrorNote>
  </>
);

const bringIntoView = (note: HTMLParagraphElement | null) => note?.scrollIntoView({ block: 'nearest' });

interface ListHeadProps {
  title: string;
  count: number;
  of: Pick<Overview<unknown>, 'isRead' | 'isLoading' | 'load'>;
}

export const ListHead = ({ title, count, of: { isRead, isLoading, load } }: ListHeadProps) => (
  <header className="list-head">
    <h4>
      {title}（{count}）
    </h4>
    {isLoading && <span role="status">刷新中…</span>}
    {!isRead && !isLoading && (
      <button type="button" className="tool" onClick={() => void load()}>
        重试
      </button>
    )}
  </header>
);

/** Where the source of a row lies. */
export const Place = ({ path }: { path: string }) => (
  <p className="entry-note cut">
    <PathToken mono title={path}>
      {path}
    </PathToken>
  </p>
);

/** The note of a row that tells when something was done, and what went wrong. */
export const Facts = ({ facts, error }: { facts: readonly (string | false | undefined)[]; error?: string | null }) => (
  <p className="entry-note">
    {facts.filter(Boolean).join(' · ')}
    {error && (
      <>
        {' · '}
        <span className="is-danger">错误：{error}</span>
      </>
    )}
  </p>
);

export const localTime = (isoTime: string) => new Date(isoTime).toLocaleString('zh-CN');
