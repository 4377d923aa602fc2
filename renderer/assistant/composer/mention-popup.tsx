import { type ReactNode, useEffect, useRef } from 'react';

export interface PopupRow {
  icon: ReactNode;
  name: string;
  detail: string;
  /** What is typed into the message when the row is picked. */
  text: string;
  /** The file that the row names. */
  relPath?: string;
}

interface ComposerMentionPopupProps {
  id: string;
  label: string;
  rows: readonly PopupRow[];
  highlighted: number;
  onHighlight(at: number): void;
  onPick(row: PopupRow): void;
}

/** Lies over the end of the conversation. The message keeps the focus and gets the keys. */
export function ComposerMentionPopup({ id, label, rows, highlighted, onHighlight, onPick }: ComposerMentionPopupProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.querySelector('.is-highlighted')?.scrollIntoView({ block: 'nearest' });
  }, [rows, highlighted]);
  return (
    <div
      ref={list}
      id={id}
      className="menu composer-popup"
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      onMouseDown={(event) => event.preventDefault()}
    >
      {rows.map((row, at) => (
        <button
          key={row.text}
          id={`${id}-${at}`}
          type="button"
          role="option"
          tabIndex={-1}
          aria-selected={at === highlighted}
          className={`menu-item ${at === highlighted ? 'is-highlighted' : ''}`}
          title={row.detail}
          onPointerMove={() => onHighlight(at)}
          onClick={() => onPick(row)}
        >
          {row.icon}
          <b>{row.name}</b>
          <span className="cut">{row.detail}</span>
        </button>
      ))}
    </div>
  );
}
