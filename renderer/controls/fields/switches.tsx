import type { ReactNode } from 'react';

interface MinimalCheckProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  label: ReactNode;
  /** The accessible name where the label is not plain text. */
  ariaLabel?: string;
  className?: string;
}

export const MinimalCheck = ({ label, className = '', ...props }: MinimalCheckProps) => (
  <label className={`check ${className}`}>
    <input
      type="checkbox"
      checked={props.checked}
      disabled={props.disabled}
      aria-label={props.ariaLabel}
      onChange={(event) => props.onChange(event.target.checked)}
    />
    {label}
  </label>
);

interface SwitchToggleProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  label?: string;
  description?: string;
  size?: 'md' | 'sm';
}

/** With a label and a description the switch fills a row; with a label alone, that stands before it. */
export function SwitchToggle({ label, description, size = 'md', checked, onChange }: SwitchToggleProps) {
  const control = (
    <input
      type="checkbox"
      role="switch"
      aria-checked={checked}
      className={`switch ${size === 'sm' ? 'is-small' : ''}`}
      checked={checked}
      onChange={(event) => onChange(event.target.checked)}
    />
  );
  if (!label) return control;
  return description ? (
    <label className="setting">
      <span>
        <b>{label}</b>
        {description}
      </span>
      {control}
    </label>
  ) : (
    <label className="switch-line">
      {label}
      {control}
    </label>
  );
}
