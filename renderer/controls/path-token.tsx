import './path-token.css';
import type { ReactNode } from 'react';

interface PathTokenProps {
  children: ReactNode;
  title?: string;
  mono?: boolean;
  className?: string;
}

/** A path or the name of a file within a sentence. */
export function PathToken({ children, title, mono = false, className = '' }: PathTokenProps) {
  return (
    <span className={`path-token ${mono ? 'is-mono' : ''} ${className}`} title={title}>
      {children}
    </span>
  );
}
