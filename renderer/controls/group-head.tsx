import './group-head.css';
import type { ReactNode } from 'react';

interface GroupHeadProps {
  title: string;
  note: ReactNode;
  /** The buttons at its end. */
  children?: ReactNode;
}

/** Stands over a group of settings: what they are about, and what can be done to all of them. */
export const GroupHead = ({ title, note, children }: GroupHeadProps) => (
  <header className="group-head">
    <div>
      <h3>{title}</h3>
      <p className="section-note">{note}</p>
    </div>
    {children}
  </header>
);
