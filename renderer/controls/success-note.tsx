import type { ReactNode } from 'react';
import { CheckCircle } from '#icon/CheckCircle';

/** Says that something is done. Renders nothing without a message. */
export const SuccessNote = ({ children: message }: { children: ReactNode }) =>
  message && (
    <p className="banner is-success" role="status">
      <CheckCircle className="icon" />
      <span>{message}</span>
    </p>
  );
