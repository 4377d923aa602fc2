import type { ReactNode } from 'react';

/** Stands where something will show in a moment. */
export const Loading = ({ children }: { children: ReactNode }) => (
  <p className="state" role="status">
    <i className="spinner" />
    {children}
  </p>
);
