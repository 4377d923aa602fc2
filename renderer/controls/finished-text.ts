import { type ChangeEvent, type CompositionEvent, useState } from 'react';

/**
 * For a field whose text is looked for while it is typed: the letters that an input method has not made
 * words of yet stay in the field.
 */
export function useFinishedText(value: string, onChange: (text: string) => void) {
  const [unfinished, setUnfinished] = useState<string | null>(null);
  return {
    value: unfinished ?? value,
    onChange({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
      if ((nativeEvent as InputEvent).isComposing) setUnfinished(target.value);
      else onChange(target.value);
    },
    onCompositionEnd({ currentTarget }: CompositionEvent<HTMLInputElement>) {
      setUnfinished(null);
      onChange(currentTarget.value);
    },
  };
}
