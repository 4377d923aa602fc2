/*
 * Shows an uncontrolled input with the name selected and reports its text once, through `onBlur`.
 * Enter and Escape only blur the field, so that a key and a click elsewhere end in the same call.
 */
import { type ComponentProps, type KeyboardEvent, useEffect, useRef } from 'react';

interface NameFieldProps extends ComponentProps<'input'> {
  name: string;
  onClose: (written: string) => void;
}

/** Closes with the old name when Escape is pressed, otherwise with what was written. */
export function NameField({ name, onClose, ...props }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current!.select(), []);
  const pressed = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    // Must come before the blur, because `onBlur` reads the text from the element.
    if (event.key === 'Escape') field.current!.value = name;
    field.current!.blur();
  };
  return (
    <input
      ref={field}
      defaultValue={name}
      onKeyDown={pressed}
      onBlur={({ target }) => onClose(target.value)}
      {...props}
    />
  );
}
