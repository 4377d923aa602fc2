import './document-list.css';
import type { ReactNode } from 'react';
import { Warning } from '#icon/Warning';

interface DocumentListProps {
  label: string;
  documents: { key: string; title: ReactNode; note: ReactNode }[];
}

/** The documents that a dialog is about. */
export function DocumentList({ label, documents }: DocumentListProps) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is scrolled with the keyboard.
    <ul className="document-list" aria-label={label} tabIndex={0}>
      {documents.map(({ key, title, note }) => (
        <li key={key}>
          <Warning className="icon" />
          <span>
            <b>{title}</b>
            <small>{note}</small>
          </span>
        </li>
      ))}
    </ul>
  );
}
