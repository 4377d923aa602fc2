import type { ComponentProps } from 'react';
import { MagnifyingGlass } from '#icon/MagnifyingGlass';
import { X } from '#icon/X';
import { useFinishedText } from './finished-text';
import { IconButton } from './icon-button';

interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  value: string;
  onChange: (text: string) => void;
  /** Names the button that empties the field. */
  clearLabel: string;
}

/** A field for words to look for. */
export function SearchField({ value, onChange, clearLabel, ...input }: SearchFieldProps) {
  return (
    <label className="search">
      <MagnifyingGlass className="icon" />
      <input {...input} {...useFinishedText(value, onChange)} />
      {value && (
        <IconButton
          icon={X}
          weight="bold"
          className="tab-close is-shown"
          title={clearLabel}
          onClick={() => onChange('')}
        />
      )}
    </label>
  );
}
