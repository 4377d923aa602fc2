import type { ReactNode } from 'react';

interface ToggleProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  /** The accessible name where the label is not plain text. */
  ariaLabel?: string;
  className?: string;
}

export function MinimalCheck({ label, className = '', ...props }: ToggleProps & { label: ReactNode }) {
  return (
    <label className={`check ${className}`}>
      <input
        type="checkbox"
        checked={props.checked}
        disabled={props.disabled}
        aria-label={typeof label === 'string' ? undefined : props.ariaLabel}
        onChange={(event) => props.onChange(event.target.checked)}
      />
      {label}
    </label>
  );
}

interface SwitchToggleProps extends ToggleProps {
  label?: string;
  description?: string;
  size?: 'md' | 'sm';
  id?: string;
}

/** With a label and a description the switch fills a row; with a label alone, that stands before it. */
export function SwitchToggle({ label, description, size = 'md', className = '', ...props }: SwitchToggleProps) {
  const control = (
    <input
      type="checkbox"
      role="switch"
      aria-checked={props.checked}
      id={props.id}
      className={`switch ${size === 'sm' ? 'is-small' : ''} ${label ? '' : className}`}
      checked={props.checked}
      disabled={props.disabled}
      aria-label={label ? undefined : props.ariaLabel}
      onChange={(event) => props.onChange(event.target.checked)}
    />
  );
  if (!label) return control;
  return description ? (
    <label className={`setting ${className}`}>
      <span>
        <b>{label}</b>
        {description}
      </span>
      {control}
    </label>
  ) : (
    <label className={`switch-line ${className}`}>
      {label}
      {control}
    </label>
  );
}
