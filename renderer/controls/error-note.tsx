import type { ReactNode } from 'react';
import { WarningCircle } from '#icon/WarningCircle';

/** What went wrong, beside the thing that could not be done; nothing without a message. */
export const ErrorNote = ({ children: message }: { children: ReactNode }) =>
  message && (
    <p className="banner is-error" role="alert">
      <WarningCircle className="icon" />
      <span>{message}</span>
    </p>
  );

/** What is wrong with a form or one of its fields, below it; nothing without a message. */
export const FieldError = ({ children: message }: { children: ReactNode }) =>
  message && (
    <p className="field-error" role="alert">
      {message}
    </p>
  );
